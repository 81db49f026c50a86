/*
 * Draws the settings of one group member in four tabs: role, model, permission and actions. Field
 * values live in `edited`, while `saved` holds the member as the host last gave it. A save
 * resolves the picked model, sends the name, role and color, and then sends the session only those
 * settings that differ from `saved`, together with a new gateway binding if there is one. Removing
 * the member and loading its tools are requests of their own that leave the typed values unsaved.
 */
import { html, nothing } from 'lit-html'
import { effectiveSessionSettings, settingsSubmissionNotice } from '../../agent-config/effective-settings'
import {
  releasePendingSettingsView,
  showPendingSettingsNotice,
} from '../../agent-config/session/pending-settings'
import { changesBinding, type GatewayBinding, readBinding, saveBinding } from '../../gateway/binding'
import { readCatalog } from '../../gateway/gateway-host'
import { mountSupplierModelPicker, type NativeModelList } from '../../gateway/model-picker'
import { listOf } from '../../shell/border'
import { closeForGood, closeModal, leaveBy, openPage } from '../../shell/frame/dialog'
import { choiceField, optionsOf, tabs, textField } from '../../shell/frame/fields'
import { pageLoad } from '../../shell/frame/loads'
import { toast } from '../../shell/frame/notices'
import { commandButton, inlineConfirm, note } from '../../shell/frame/parts'
import { openSession } from '../../shell/open-session'
import { route } from '../../shell/route'
import { agentName } from '../../shell/store'
import { editedForm } from '../../shell/sync/edited-form'
import { api } from '../../shell/transport'
import { readGroup } from '../group-host'
import { type Return, statusLine, writingField } from '../page-parts'
import { agentGlyph, groupRoleColor } from '../roles'
import type { GroupMember } from '../types'
import {
  changedSettings,
  colorLabels,
  effortLabels,
  type MemberForm,
  memberForm,
  permissionLabels,
} from './member-form'
import { memberHost } from './member-host'
import { memberTools } from './member-tools'

/**
 * The keys are also the values of `tab`, which `draw` compares to choose the active panel.
 * "actions" is the one tab without a save button.
 */
const tabLabels = { role: '角色', model: '模型', permission: '权限', actions: '操作' }

/** A member's place in the group, and the settings of its session. */
export function editGroupMember(gid: string, listed: GroupMember, back: Return): void {
  const member = effectiveSessionSettings(listed)
  const { session_id: sid = '', pending_config: pending } = member
  const host = memberHost(gid, member.id)
  const page = openPage('group-edit', '成员设置', { back: back.unchanged, asks: true })
  // The picker lists models read through the session, so it needs a session id as well as the
  // right agent. Other members get a plain text field.
  const hasPicker = member.agent === 'codex' && sid !== ''
  /** Its settings as the host has them. */
  let saved = member
  // The second argument reads the member afresh and moves `saved` forward with it, so that `send`
  // compares against the host's present state and not against the list entry the page was opened
  // with.
  const edited = editedForm(memberForm(member), async () => {
    const now = (await readGroup(gid)).members.find(({ id }) => id === member.id)
    // A member that was removed elsewhere ends the read here, before there is anything to compare
    // with.
    if (!now) throw new Error('此成员已不在群聊中')
    saved = effectiveSessionSettings(now)
    return memberForm(saved)
  })
  let tab: keyof typeof tabLabels = 'role'
  // Undefined shows the plain actions, "asked" the question, and "running" the question with its
  // cancel button disabled.
  let removal: 'asked' | 'running' | undefined

  const modelChoice = pageLoad(page.signal, mountPicker, draw)
  const tools = memberTools(page, host, member.name, draw)
  const bound = (field: keyof MemberForm) => ({ id: `group-edit-${field}`, ...edited.bind(field, draw) })

  // Must precede the steps below: the notice and the picker are put into elements that this first
  // drawing creates.
  draw()
  if (hasPicker) void modelChoice.reload()
  if (sid)
    showPendingSettingsNotice(page.part('pending-settings'), page, {
      sid,
      pending,
      // `member` was taken before the cancel and keeps the cancelled settings, so the page is left
      // and not drawn again.
      onCancelled: () => leaveBy(back.changed),
    })

  async function mountPicker() {
    const nativeList = api<NativeModelList>(route`/sessions/${sid}/models`, {})
    // The three reads run side by side, and one failure fails the whole mounting. The save button
    // then stays disabled, as `modelChoice` has no value.
    const [catalog, binding, native] = await page.reply(
      Promise.all([readCatalog(), readBinding(sid, pending), nativeList]),
    )
    // The prefix gives the picker's fields ids such as `group-edit-source`. An enabled binding
    // decides the model shown first; otherwise it is the member's own.
    return mountSupplierModelPicker(page.part('group-edit-picker'), 'group-edit', catalog, {
      model: binding.enabled ? binding.model : member.model,
      enabled: binding.enabled,
      nativeModels: listOf(native.data),
    })
  }

  /** Goes to its end also when the dialog is left: settings that wait for the session's CLI would wait for good. */
  async function save(): Promise<void> {
    if (!edited.values.name.trim()) throw new Error('请输入成员名称')
    const picker = modelChoice.value
    // Comes before the form is saved, because resolving a typed model first adds it to its
    // supplier, and the binding then names the result.
    const model = await picker?.resolve()
    // Stays undefined when there is no picker or its choice is untouched, so a save of other
    // fields doesn't rebind the session.
    const rebound = picker?.changed() ? { enabled: picker.enabled(), model: model! } : undefined
    // Puts the resolved model into the form, where `send` finds it when it looks for changed
    // settings.
    if (rebound) edited.enter({ model })
    await edited.save(form => send(form, rebound))
  }

  async function send(form: MemberForm, rebound?: GatewayBinding): Promise<void> {
    const { name, role, color, model } = form
    // Worked out before the first request, against the `saved` of this moment. The model is
    // trimmed so that added spaces alone don't count as a change.
    const settings = changedSettings(saved, { ...form, model: model.trim() })
    // Sent with each save, whether or not these three fields have changed.
    await host.saveIdentity({ name: name.trim(), role, color })
    // The binding is read again, since a picker that was touched may still have ended on what the
    // host already has.
    const rebinds = rebound && changesBinding(await readBinding(sid, saved.pending_config), rebound)
    // A new color alone ends here: `settings` is empty, nothing rebinds, and the session gets no
    // request.
    if (!rebinds && !Object.keys(settings).length) return
    // A rebinding carries the changed settings with it, so the session gets one request and not
    // two.
    const result = await (rebinds ? saveBinding(sid, rebound, settings) : host.saveSettings(settings))
    releasePendingSettingsView(result.pendingConfig, sid)
    toast(settingsSubmissionNotice(result))
  }

  function setRemoval(next: typeof removal): void {
    removal = next
    draw()
  }

  async function remove(event: Event): Promise<void> {
    setRemoval('running')
    await page.change(event, host.remove, back.changed)
    // Goes back to the question once the request is over, so that a failed removal can be tried
    // again or cancelled.
    setRemoval('asked')
  }

  function openWorkingSession(): void {
    closeForGood()
    void openSession(sid)
  }

  function actionsView() {
    if (removal) {
      return inlineConfirm(
        html`<b>确定将「${member.name}」移出群聊？</b><br>
          将移除成员关系并取消尚未派发的群任务。已开始的任务不会被强制中断，独立会话和项目会保留。`,
        { title: '取消', disabled: removal === 'running', click: () => setRemoval(undefined) },
        { title: '确认移出', click: remove },
        { worded: true },
      )
    }
    return html`
      ${commandButton({ text: '打开工作会话', icon: 'message-square', disabled: !sid, click: () => leaveBy(openWorkingSession) })}
      ${commandButton({ id: 'group-tools', text: tools.label(), icon: 'plug', click: tools.press })}
      ${commandButton({ text: '移出群聊', icon: 'log-out', danger: true, click: () => setRemoval('asked') })}`
  }

  function showTab(next: typeof tab): void {
    tab = next
    draw()
  }

  // All panels stay in the page, one over the other: the picker keeps its state, and the tabs their place.
  function draw(): void {
    const form = edited.values
    const saves = tab !== 'actions'
    // The picker's element is drawn empty, because `mountPicker` fills it from outside this
    // template. It stays hidden until the picker is there.
    const modelField = hasPicker
      ? html`${note(modelChoice.loading && '正在读取供应商…')}
          <div id="group-edit-picker" ?hidden=${!modelChoice.value}></div>`
      : textField({ ...bound('model'), label: '模型名称', maxLength: 256, placeholder: '沿用工作会话模型' })
    // Panels other than the chosen one are `inert`, so they take neither clicks nor focus. On
    // "role", for example, `saves` is true, which makes the actions panel inert as well.
    page.draw(html`<form novalidate @submit=${(event: Event) => page.save(event, save, back.changed)}>
      <div class="group-identity">
        <span class="group-mark" style="--role: ${groupRoleColor({ id: member.id, color: form.color })}">
          ${agentGlyph(member.agent)}
        </span>
        <span class="words"><b class="cut">${member.name}</b><small>${agentName(member)}</small></span>
      </div>
      <div id="pending-settings" hidden></div>
      ${modelChoice.view(() => nothing, nothing)}
      ${tabs(tabLabels, tab, showTab, false, '成员设置分类')}
      <div class="group-panels">
        <div class="group-fields" ?inert=${tab !== 'role'}>
          ${writingField({ ...bound('name'), label: '成员名称', maxLength: 100 })}
          ${writingField({ ...bound('role'), label: '角色职责', rows: 5, maxLength: 4_000 })}
          ${choiceField({ ...bound('color'), label: '角色颜色', options: optionsOf(colorLabels) })}
        </div>
        <div class="group-fields" ?inert=${tab !== 'model'}>
          ${modelField}
          ${choiceField({
            ...bound('effort'),
            label: '推理强度',
            options: optionsOf(effortLabels),
            prompt: form.effort,
          })}
        </div>
        <div class="group-fields" ?inert=${tab !== 'permission'}>
          ${choiceField({
            ...bound('sandbox'),
            label: '权限',
            options: optionsOf(permissionLabels),
            prompt: form.sandbox,
          })}
        </div>
        <div class="group-fields" ?inert=${saves}>
          ${note(`排队 ${Number(member.queued) || 0} · ${member.agent || 'Agent'}`)}${actionsView()}
        </div>
      </div>
      <p class="note" ?inert=${!saves}>角色用于此后的群任务。推理强度同步到成员工作会话。</p>
      ${statusLine(tools.status())}
      <div class="dialog-actions">
        ${commandButton({ text: '返回', click: closeModal })}
        ${
          saves
            ? commandButton({
                id: 'group-edit-save',
                text: '保存',
                primary: true,
                disabled: hasPicker && !modelChoice.value,
              })
            : nothing
        }
      </div>
    </form>`)
  }
}
