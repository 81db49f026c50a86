/*
 * Builds the settings page of one group and offers its fields by what the host supports. `group`
 * holds the state last read and `edited` the values of the form, and `draw` shows both, so it runs
 * again after a load, an edit or a change of the saving status. A save checks the values, sends
 * them, and succeeds only if the host's answer agrees. The page also leads to dissolving the group
 * and to taking up an earlier round.
 */
import { html, nothing } from 'lit-html'
import { errorText } from '../../shell/errors'
import { openPage } from '../../shell/frame/dialog'
import { choiceField, optionsOf, textField } from '../../shell/frame/fields'
import { pageLoad } from '../../shell/frame/loads'
import { toast } from '../../shell/frame/notices'
import { commandButton, loadingState, note } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { editedForm } from '../../shell/sync/edited-form'
import { changeDraft, groupDraft } from '../drafts'
import { readGroup, saveGroupSettings } from '../group-host'
import { backToChat, statusLine, writingField } from '../page-parts'
import { groups } from '../state'
import type { GroupRound, GroupState } from '../types'
import { confirmDissolveGroup } from './dissolve'
import {
  isEchoed,
  maxima,
  relayLimits,
  roundUse,
  type SettingsForm,
  settingsBody,
  settingsForm,
  supportOf,
} from './settings-form'

const delays = { 0: '关闭', 60: '1 分钟', 120: '2 分钟', 300: '5 分钟', 600: '10 分钟' }

/**
 * Some of these are alternatives, such as `pauseKeeps` and `pauseCancels`, or `unlimited` and
 * `noUnlimited`. The state read from the host picks the one that is true of it.
 */
const notes = {
  delay:
    '超时未领取任务或未报告继续时合并提醒一次，不重复派发。暂停和群免打扰期间不提醒；恢复后会检查已超时任务。',
  muted:
    '免打扰只关闭普通群任务完成与阶段通知，消息和未读提示仍保留。Agent 主动提醒、问题、审批和失败仍可通知；遵循系统通知权限和夜间勿扰设置。',
  shared: '群聊仅共享协作消息和主动提交的公共产物。',
  pauseKeeps: '暂停后保留尚未派发的群任务，恢复后按原顺序继续；已经开始的工作不受影响。',
  pauseCancels: '当前连接服务暂停时会取消尚未派发的群任务，恢复不会重发；更新连接服务后可保留队列。',
  relays:
    '自动转派限制只约束 Agent 继续派任务，不阻止结果回复、提醒或提交公共资产。一次转派可包含多个成员，计为一次；用户在群里发送新任务会开启新一轮，成员独立会话里的“继续”不会重置计数。',
  unlimited: '无限制模式不限制转派层数和次数；仍可暂停群任务，模型调用按实际使用计费。',
  noUnlimited: '更新此服务器的连接服务后可开启无限制模式。',
  noLimits:
    '当前主机连接服务尚不支持协作限额设置。请在服务器页更新该主机的连接服务，再重新打开此页。群名称、暂停和免打扰仍可保存。',
}

export function showGroupSettings(gid: string): void {
  const page = openPage('group-settings', '群设置')
  const group = pageLoad(page.signal, read, draw)
  // Fetches the host's values when the form asks for them. It also stores the state in `group`, so
  // the body that `send` builds is measured against that same read.
  const readForm = async () => {
    group.set(await readGroup(gid))
    return settingsForm(group.value!)
  }
  // Nothing has been read yet, so the form starts from an almost empty group, and `read` supplies
  // the real values through `hear`. `relayLimits` names the fields that belong together: the
  // unlimited mode with each of the two numbers.
  const edited = editedForm(settingsForm({ name: '' }), readForm, relayLimits)
  let saving = false

  async function read(): Promise<GroupState> {
    // The words about a failed read are added here and not in `readForm`, so an error during a
    // save isn't announced as a failure to load.
    const state = await readGroup(gid).catch(error => {
      throw new Error(`读取设置失败：${errorText(error)}`)
    })
    edited.hear(settingsForm(state))
    return state
  }

  /** Success is what the host reports afterwards, not that it has answered. */
  async function save(): Promise<void> {
    // Called for its errors alone; the result is dropped. A bad number is thus refused before a
    // request goes out or the saving status appears. `group.value!` counts on the save button
    // being disabled until a group has been read.
    settingsBody(edited.values, group.value!) // what can't be sent is said at once
    saving = true
    draw()
    // `finally` takes the saving status away after a failure too; otherwise it would stay beside
    // the error.
    await edited.save(send).finally(() => {
      saving = false
      draw()
    })
    toast('群设置已保存并核验。已运行的旧群工具需在任务结束后重新连接会话。')
  }

  async function send(form: SettingsForm): Promise<void> {
    // Built anew from the form that is passed in, which can differ from what was checked in
    // `save`, for example after another device has renamed the group.
    const body = settingsBody(form, group.value!)
    if (!isEchoed(body, await saveGroupSettings(gid, body)))
      throw new Error('服务端返回的设置与提交值不一致，未确认保存成功。请更新主机连接服务后重试。')
  }

  // Handing `draw` to the binding redraws the page after an edit. Choosing the unlimited mode
  // hides the two number fields that way.
  const bound = (field: keyof SettingsForm) => ({ id: `group-${field}`, ...edited.bind(field, draw) })

  // The keys of `labels` are the form's own strings, so a yes or no uses `false` and `true`, just
  // as `settingsForm` writes them.
  const pick = (
    field: keyof SettingsForm,
    label: string,
    labels: Record<string, string>,
    remark = '',
    disabled = false,
  ) => choiceField({ ...bound(field), label, options: optionsOf(labels), disabled }, note(remark))

  // The upper bound comes from `maxima`, which `settingsBody` also checks against, so field and
  // save agree.
  const number = (field: keyof typeof maxima, label: string, remark = '', disabled = false) =>
    html`<div class="field">
      ${textField({ ...bound(field), label, range: { min: 1, max: maxima[field], step: 1 }, disabled })}
      ${note(remark)}
    </div>`

  function fieldsView(state: GroupState) {
    const support = supportOf(state)
    const seconds = state.wake_attention_seconds
    // With 45 seconds the list gains `45 秒`, placed between 0 and 60 because integer keys are
    // ordered by size. With 60 the later spread wins, and the choice reads `1 分钟`.
    const waits = { [`${seconds}`]: `${seconds} 秒`, ...delays } // the host's value is a choice, whatever it is
    const pauseRule = state.pause_preserves_queue ? notes.pauseKeeps : notes.pauseCancels
    const modeNote = support.unlimited ? notes.unlimited : notes.noUnlimited
    return html`
      ${writingField({ ...bound('name'), label: '群名称', maxLength: 100 })}
      ${pick('paused', '任务派发', { false: '正常派发', true: '暂停派发' })}
      ${support.delay ? pick('wake_attention_seconds', '提醒送达后等待时限', waits, notes.delay) : nothing}
      ${pick('muted', '群免打扰', { false: '关闭 · 接收群通知', true: '开启 · 仅重要提醒' }, notes.muted)}
      ${note(notes.shared + pauseRule + notes.relays)}
      ${pick('unlimited', '自动协作模式', { false: '自定义上限', true: '无限制' }, modeNote, !support.unlimited)}
      <div class="field-pair group-numbers" ?hidden=${edited.values.unlimited === 'true'}>
        ${number('max_depth', '最多转派层数', '1–32 层，默认 4；限制 Agent 接力转派的深度。', !support.limits)}
        ${number('max_dispatches', '每轮最多转派次数', '1–512 次，默认 32；仅统计 Agent 自动派发，结果回复不计入。', !support.limits)}
      </div>
      <section class="section" ?hidden=${!support.quotas}>
        <header><h2>公共资产容量</h2></header>
        <div class="group-numbers">
          ${number('asset_count_limit', '最多文件数')}
          ${number('asset_total_mb', '总容量（MB）')}
          ${number('asset_file_mb', '单文件（MB）')}
        </div>
        ${note('随时保存，对后续提交生效；调低限制不会删除现有文件。')}
      </section>
      <section class="section">
        <header><h2>最近协作用量</h2></header>
        ${support.limits ? roundsView(gid, state) : note('当前连接服务未提供协作用量，更新后可查看')}
        ${note('继续会将原任务填入群输入框，请选择成员并发送；不会自动补发之前被拒绝的消息。')}
      </section>`
  }

  function draw(): void {
    const { value } = group
    // A running save goes before the remark about missing limits, and that remark waits until a
    // group has been read.
    const status = saving ? '正在保存并核验…' : value && !supportOf(value).limits ? notes.noLimits : ''
    // Going back builds the settings page anew, with a read of its own.
    const dissolve = () => confirmDissolveGroup(gid, value?.name ?? '', () => showGroupSettings(gid))
    page.draw(html`<form novalidate @submit=${(event: Event) => page.save(event, save, backToChat(gid))}>
      ${group.view(fieldsView, loadingState('正在读取暂停规则…'))}
      ${commandButton({ text: '解散群聊', icon: 'trash-2', danger: true, click: dissolve })}
      <div class="dialog-actions group-actions">
        ${statusLine(status)}
        ${commandButton({ text: '返回', click: backToChat(gid) })}
        ${commandButton({ id: 'group-settings-save', text: '保存', primary: true, disabled: !value })}
      </div>
    </form>`)
  }

  // The first read starts last, once the form and the views that `draw` uses exist.
  void group.reload()
}

function roundsView(gid: string, state: GroupState) {
  if (!state.rounds.length) return note('暂无已派发的群任务')
  const one = (round: GroupRound) =>
    html`<li>
      <span class="words">
        <b class="cut">${round.text || '群任务'}</b><small>${roundUse(round, state)}</small>
      </span>
      ${commandButton({ text: '新一轮继续', small: true, click: () => continueRound(gid, round) })}
    </li>`
  return html`<ul class="sheet group-rounds">${state.rounds.map(one)}</ul>`
}

/** Nothing is sent: the user chooses who goes on with it. */
async function continueRound(gid: string, { id, text = '' }: GroupRound): Promise<void> {
  await hooks.showAgentGroup?.(gid)
  // Opening the group takes time and may end elsewhere. The draft is filled only if this group is
  // the one now open.
  if (groups.chat?.gid !== gid) return
  // A draft with words in it is never overwritten; one of nothing but blanks counts as empty.
  if (groupDraft(gid).text.trim()) {
    toast('已有未发送草稿，请先处理草稿，再发起新一轮')
    return
  }
  changeDraft(gid, {
    text: `继续群任务（原消息 ${id}）：${text}\n请先查看群记录和已提交产物，接着未完成部分执行。`,
  })
  toast('已填入群输入框，请选择成员并发送新一轮任务')
}
