/*
 * Lets the user create a goal for a group, bound to one round of tasks, or edit, pause, resume,
 * cancel or complete an existing one. Both dialogs build on `goalForm`, which holds the typed
 * texts, the id of the request and whether it is being sent. Each gives it a `draw` function,
 * which it calls after every change, and `draw` in turn hands content, buttons and the sending
 * function to `form.draw`. Submitting passes the current id to that function within `page.change`.
 */
import { html, nothing } from 'lit-html'
import { closeModal, openPage, type Page } from '../../shell/frame/dialog'
import { pageLoad } from '../../shell/frame/loads'
import { commandButton, note } from '../../shell/frame/parts'
import { messageId } from '../../shell/text'
import { loadedView, writingField } from '../page-parts'
import type { GroupGoal, GroupGoalRound } from '../types'
import { cursorPager, type Trail } from './pager'
import { changeGoal, createGoal, type GoalAction, type ListPage, readGoalRounds } from './work-host'
import { dateAndTime } from './work-labels'

export function showGroupGoalCreate(gid: string, back: () => void, created: (id: string) => void): void {
  const page = openPage('group-goal-create', '新建群目标', { back, top: true, asks: true })
  // `goalForm` only keeps `draw` here. A call at this point would throw, because `draw` reads
  // `trail`, `chosen` and `rounds`, which are declared further down.
  const form = goalForm(page, { title: '', criteria: '' }, draw)
  let trail: Trail = []
  // Holds the round itself, not just its id, so the choice and its preview survive turning to a
  // page that doesn't list it.
  let chosen: GroupGoalRound | undefined
  // The trail belongs to the rounds that it has brought: a page that fails to come leaves both as they were.
  const rounds = pageLoad(
    page.signal,
    (at = trail) => readGoalRounds(gid, at.at(-1)).then(list => ({ list, at })),
    draw,
  )
  const preview = (round: GroupGoalRound) => round.preview || '附件任务'

  function choose(round: GroupGoalRound): void {
    chosen = round
    // The round is part of the request, though the form doesn't hold it. Without this call,
    // another round could be sent under the id of an earlier attempt.
    form.changed()
  }

  function turnTo(next: Trail): void {
    // Set before the reload, because the reader above falls back on `trail` at the moment it runs.
    trail = next
    void rounds.reload()
  }

  function roundView(round: GroupGoalRound) {
    // Compared by id, since reading a page again brings new objects for the same rounds.
    const pressed = round.id === chosen?.id
    return html`<article class="sheet card">
      ${note(`${dateAndTime(round.created)} · #${round.seq || '—'}`)}
      <p class="group-prose">${preview(round)}</p>
      <footer><button class="command small" type="button" aria-pressed=${pressed}
        @click=${() => choose(round)}>${pressed ? '已选择' : '选择这一轮'}</button></footer>
    </article>`
  }

  const roundsView = ({ list, at }: { list: ListPage<GroupGoalRound>; at: Trail }) => html`
    ${list.items.length ? list.items.map(roundView) : note('没有可绑定的任务轮次；已绑定目标的轮次不再重复列出。')}
    ${cursorPager(at, list, turnTo)}`

  function draw(): void {
    const content = html`${form.goalFields(4)}
      <section class="section">
        <header><h2>选择已有任务轮次</h2></header>
        <p class="note cut" role="status">${chosen ? `已选择 #${chosen.seq || '—'}：${preview(chosen)}` : '尚未选择'}</p>
        ${loadedView(rounds, roundsView, '无法读取任务轮次')}
      </section>`
    const button = commandButton({
      id: 'group-goal-save',
      text: '创建目标',
      primary: true,
      disabled: !chosen,
    })
    // `chosen!` relies on the button above staying disabled until a round is chosen. `form.goal()`
    // runs only at sending and throws if a text is blank, so `createGoal` isn't called then.
    form.draw(content, button, id => createGoal(gid, { id, root_id: chosen!.id, ...form.goal() }), created)
  }

  void rounds.reload()
}

/**
 * The label serves both as the dialog's title and as the text of the button that sends; the remark
 * stands above the fields.
 */
const actions: Record<GoalAction, [label: string, remark: string]> = {
  edit: ['保存目标', '修改验收条件不会替换成员的私有目标。'],
  pause: ['暂停本轮派发', '保留本轮排队消息，暂停新派发；已运行的成员不会被中断。'],
  resume: ['恢复本轮派发', '恢复这一轮的派发和恢复提醒。若整个群已暂停，仍需在群设置恢复派发。'],
  cancel: ['确认取消目标', '取消本轮尚未派发的任务；保留结果和发送凭据，不会中断成员已运行的工作。'],
  complete: ['确认验收并完成目标', '请核对结果与验收条件。确认后此群目标结束，不会再接受新的任务要求。'],
}

/** Acts on the goal as the user has seen it: the host refuses if it has changed since. */
export function showGroupGoalAction(
  gid: string,
  goal: GroupGoal,
  action: GoalAction,
  back: () => void,
): void {
  const [label, remark] = actions[action]
  const page = openPage('group-goal-action', label, { back, top: true, asks: true })
  const form = goalForm(page, goal, draw)
  const completes = action === 'complete'

  function act(id: string): Promise<unknown> {
    const resolution = form.resolution()
    if (completes && !resolution) throw new Error('请填写验收结论')
    // Spreading `false` adds nothing, so each action sends only what it needs. A pause has id,
    // revision, action and a resolution that stays empty, because its field isn't shown. An edit
    // adds title and criteria, and a completion adds the `work_version` that the user has seen.
    return changeGoal(gid, goal.id, {
      id,
      revision: goal.revision,
      action,
      ...(action === 'edit' && form.goal()),
      ...(completes && { work_version: goal.work_version }),
      resolution,
    })
  }

  function draw(): void {
    const summary = html`<article class="sheet card">
      <header><h2>${goal.title}</h2></header><p class="group-prose">${goal.criteria}</p>
    </article>`
    const content = html`${note(remark)}${action === 'edit' ? form.goalFields(5) : summary}
      ${
        completes || action === 'cancel'
          ? form.resolutionField(completes ? '验收结论（必填）' : '取消原因（选填）', completes)
          : nothing
      }`
    const buttons = html`${commandButton({ text: '返回查看', click: closeModal })}
      ${commandButton({ id: 'group-goal-save', text: label, primary: true, danger: action === 'cancel' })}`
    // The result of the change isn't used: success leads back the same way as leaving.
    form.draw(content, buttons, act, back)
  }

  // The goal is already at hand, so the dialog is drawn without waiting for a read.
  draw()
}

/** A form whose filled-in state has one id: sent again unchanged, it counts once. */
function goalForm(
  page: Page,
  { title, criteria }: Pick<GroupGoal, 'title' | 'criteria'>,
  redraw: () => void,
) {
  // A copy, so typing leaves the caller's goal untouched.
  const texts = { title, criteria, resolution: '' }
  let id = messageId()
  let busy = false

  function changed(): void {
    // A failed request sent again keeps its id, but one letter typed in between makes it a new
    // request with a new id.
    id = messageId()
    redraw()
  }

  // Reads the text when called, so the fields must be bound anew at each draw and not once for the
  // form.
  const bound = (field: keyof typeof texts) => ({
    id: `group-goal-${field}`,
    value: texts[field],
    change(value: string) {
      texts[field] = value
      changed()
    },
  })

  return {
    changed,
    resolution: () => texts.resolution.trim(),
    goal() {
      const goal = { title: texts.title.trim(), criteria: texts.criteria.trim() }
      // Checked here as well because `required` accepts a text of spaces only, which trimming
      // leaves empty.
      if (!goal.title || !goal.criteria) throw new Error('请填写目标名称和验收条件')
      return goal
    },
    goalFields: (rows: number) => html`
      ${writingField({ ...bound('title'), label: '目标名称', maxLength: 200, required: true })}
      ${writingField({ ...bound('criteria'), label: '验收条件', rows, maxLength: 4_000, required: true })}`,
    resolutionField: (label: string, required: boolean) =>
      writingField({ ...bound('resolution'), label, rows: 4, maxLength: 2_000, required }),

    draw<T>(
      content: unknown,
      buttons: unknown,
      send: (id: string) => Promise<T>,
      sent: (result: T) => void,
    ): void {
      async function submit(event: Event): Promise<void> {
        // Drawn as busy before the wait, so the form can't be sent twice and its texts can't
        // change under a running request. `submit` is made anew at each draw, which is why `busy`
        // and `id` live outside it.
        busy = true
        redraw()
        await page.change(event, () => send(id), sent)
        busy = false
        redraw()
      }
      // The buttons stand inside the fieldset so that disabling it covers them along with the
      // fields.
      page.draw(html`<form @submit=${submit}>
        <fieldset class="group-fields" ?disabled=${busy}>
          ${content}
          <div class="dialog-actions">${buttons}</div>
        </fieldset>
      </form>`)
    },
  }
}
