/*
 * Shows the lasting goal in a dialog and sends the change that the person picks. Both pages keep
 * the goal and the thread as they were on opening. A click first goes through `isCurrent`, which
 * compares these with the store; then `changeGoal` asks the host and puts its answer into the
 * store. An open page doesn't follow later changes of the goal, so a click on an outdated one ends
 * in a message instead of a request.
 */
import './plan.css'
import { html, nothing } from 'lit-html'
import { closeModal, openPage, type Page } from '../../shell/frame/dialog'
import { commandButton } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { route } from '../../shell/route'
import { isClaude, store } from '../../shell/store'
import { saveHistory } from '../../shell/sync/history'
import { api } from '../../shell/transport'
import type { SessionGoal } from '../../shell/types'

/** Claude Code's goal can be stopped; that of Codex paused, resumed and finished. */
export function showGoal(sid: string): void {
  if (!store.goal) return
  if (isClaude()) showClaudeGoal(sid, store.goal)
  else showCodexGoal(sid, store.goal)
}

/**
 * Says whether the session still has this goal, and as far as it was seen, or as it is `wished`. The host changes
 * whatever goal there is now, and would take up again what has been completed.
 */
function isCurrent(
  { objective, status }: SessionGoal,
  thread: string | undefined,
  page: Page,
  wished = status,
): boolean {
  const { current: session, goal } = store
  // The wished status passes too, as asking for it again changes nothing: a goal seen as active
  // may be paused if it is active or already paused, but not once it is complete.
  const isKnown = goal?.objective === objective && [status, wished].includes(goal.status)
  const current = session?.thread_id === thread && isKnown
  if (!current) page.fail('目标已经变化，请关闭后重新打开')
  return current
}

function showClaudeGoal(sid: string, goal: SessionGoal): void {
  const { objective, reason } = goal
  const page = openPage('native-goal', '持续目标', { session: sid })
  // Taken on opening and not on the click, or a change of thread in between would go unnoticed.
  const thread = store.current?.thread_id
  const stop = (event: Event) =>
    isCurrent(goal, thread, page) && page.change(event, () => changeGoal(sid, 'goal-clear', {}), closeModal)
  page.draw(html`
    <p class="goal-objective">${objective}</p>
    ${reason ? html`<p class="plan-explanation">${reason}</p>` : nothing}
    <div class="dialog-actions native-goal-actions">
      ${commandButton({ text: '停止目标', title: '停止目标', icon: 'square', danger: true, click: stop })}
    </div>`)
}

function showCodexGoal(sid: string, goal: SessionGoal): void {
  const page = openPage('goal', '持续目标', { session: sid })
  const thread = store.current?.thread_id
  const active = goal.status === 'active'

  async function request(event: Event, status: SessionGoal['status']): Promise<void> {
    if (!isCurrent(goal, thread, page, status)) return
    // The host refuses to resume in another thread than the one that the person has seen.
    const body = { status, ...(status === 'active' && { expected_thread_id: thread }) }
    // Drawn before the request goes out, so that both buttons are disabled while it runs and a
    // second tap can't send another.
    draw(status === 'active' ? '正在恢复连接并继续目标…' : '正在更新目标…')
    await page.change(event, () => changeGoal(sid, 'goal-set', body), closeModal)
    // A refused change leaves the page open, so the buttons must come back for another try.
    draw()
  }

  // An empty `progress` means that nothing is under way: the note is hidden and the buttons work.
  function draw(progress = ''): void {
    const disabled = progress !== ''
    page.draw(html`
      <p class="goal-objective">${goal.objective}</p>
      <p class="field-note">标记已完成会结束此持续目标，不代表已验证目标达成，也不会中断当前回复。</p>
      <p class="note" role="status" ?hidden=${!progress}>${progress}</p>
      <div class="dialog-actions goal-actions">
        ${commandButton({
          id: 'pause-goal',
          text: active ? '暂停目标' : '继续目标',
          icon: active ? 'pause' : 'play',
          primary: !active,
          disabled,
          click: event => request(event, active ? 'paused' : 'active'),
        })}
        ${commandButton({
          id: 'finish-goal',
          text: '标记目标已完成',
          icon: 'circle-check',
          ends: true,
          disabled,
          click: event => request(event, 'complete'),
        })}
      </div>`)
  }
  draw()
}

async function changeGoal(sid: string, action: 'goal-set' | 'goal-clear', body: object): Promise<void> {
  // Remembered before the wait, to be compared with the store after it.
  const thread = store.current?.thread_id
  const { goal } = await api<{ goal?: SessionGoal }>(route`/sessions/${sid}/${action}`, body)
  // The person may have moved to another session or thread meanwhile; the store then belongs to
  // that one, and this answer must not overwrite its goal.
  if (store.current?.id !== sid || store.current.thread_id !== thread) return
  // An answer without a goal clears the one held here.
  store.goal = goal ?? null
  saveHistory()
  hooks.renderQuickTools?.()
}
