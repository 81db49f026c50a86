/*
 * Reads and changes the address at which a host offers its shared sessions, where an empty address
 * means the host alone. The form is the last reply with the draft laid over it, and both reading
 * and saving go through loadHostSharingConfig. That function keeps a busy mark and an error of its
 * own, apart from those of the remote runs. A save names the address it was based on, so that the
 * host can refuse it if the setting has since changed.
 */
import { html, nothing } from 'lit-html'
import type { HostSharingChange } from '../../../shell/bridge'
import { errorText } from '../../../shell/errors'
import { tabs, textField } from '../../../shell/frame/fields'
import { toast } from '../../../shell/frame/notices'
import { commandButton, errorLine } from '../../../shell/frame/parts'
import { unlessDead } from '../../../shell/sync/dead-request'
import { repeatableSave } from '../../../shell/sync/repeatable'
import { nativeCall } from '../../../shell/transport'
import { factsView } from '../../host-values'
import { renderServerView } from '../../server-view'
import { draftFields, isShown, refreshButton, section, submitted } from '../parts'
import type { ServerWorkspace } from '../state'

const scopes = { local: '仅本机', public: '公网入口' }

/** Whether the pages of shared sessions are reached on the host alone, or at a public address. */
export function hostSharingView(state: ServerWorkspace) {
  const { sharing, sharingBusy: busy, sharingError = '' } = state
  const form = formOf(state)
  const field = draftFields(state, 'sharingDraft', form)
  const disabled = busy || !sharing
  // Only the scope is written to the draft, so an address already typed is still there after
  // switching to the host alone and back.
  const choose = (scope: string) => field('enabled').change(scope === 'public')
  const address = textField({
    id: 'sharing-public-url',
    label: '公网访问地址',
    type: 'url',
    maxLength: 2_048,
    placeholder: 'https://agent.example.com',
    disabled,
    ...field('public_url'),
  })
  const service =
    sharing &&
    factsView([
      ['本地服务', sharing.localUrl, 'wide'],
      ['服务端口', sharing.servicePort],
    ])
  const content = html`<form class="workspace-form" novalidate @submit=${submitted(() => save(state))}>
    ${tabs(scopes, form.enabled ? 'public' : 'local', choose, disabled, '共享访问范围')}
    ${form.enabled ? address : nothing}
    ${service ?? (busy ? html`<p class="note">正在读取共享配置…</p>` : nothing)}
    <p class="field-note">
      ${form.enabled ? '请填写已指向此主机连接服务的访问地址，可包含端口和路径前缀。' : '共享页面仅在会话所在主机本地访问。'}
    </p>
    ${errorLine(sharingError, 'sharing-error')}
    ${commandButton({ text: '保存共享配置', icon: 'check', primary: true, disabled })}
  </form>`
  return section(
    '共享访问',
    content,
    refreshButton('重新读取共享配置', busy, () => loadHostSharingConfig(state)),
  )
}

/**
 * The scope is not stored by itself: a non-empty address means public. A draft holding only
 * enabled: false turns the form to local while the address that was read stays in it, and
 * addressOf then yields an empty string.
 */
function formOf({ sharing, sharingDraft }: ServerWorkspace) {
  const publicUrl = sharing?.publicUrl ?? ''
  return { public_url: publicUrl, enabled: publicUrl !== '', ...sharingDraft }
}

/** What a save sends: empty for sharing on the host alone. */
function addressOf(state: ServerWorkspace): string {
  const { enabled, public_url } = formOf(state)
  return enabled ? public_url.trim() : ''
}

async function save(state: ServerWorkspace): Promise<void> {
  if (formOf(state).enabled && !addressOf(state)) {
    state.sharingError = '请输入公网访问地址'
    renderServerView()
    return
  }
  // This is a function because the read below replaces state.sharing, and the answer must be
  // worked out again. An address that differs goes straight to the PUT; one that matches is
  // checked by a GET first. If that GET fails, the error keeps the draft and prevents the notice
  // of no change.
  const isThere = () => addressOf(state) === state.sharing?.publicUrl
  // That is how it was when it was read: another device, or a save without an answer, may have changed it.
  if (isThere()) await loadHostSharingConfig(state)
  if (!isThere()) await loadHostSharingConfig(state, addressOf(state))
  else if (!state.sharingError) {
    state.sharingDraft = undefined
    toast('配置未修改')
  }
}

/** Reads the host's setting, after a change if an address is given. It runs beside the workspace's other work. */
export async function loadHostSharingConfig(state: ServerWorkspace, address?: string): Promise<void> {
  // A call during another one returns at once and does nothing; it does not wait for the first to
  // end.
  if (state.sharingBusy) return
  Object.assign(state, { sharingBusy: true, sharingError: '' })
  renderServerView()
  try {
    state.saveSharing ??= sharingSave(state)
    state.sharing =
      address === undefined
        ? await unlessDead(askSharing(state, 'GET'))
        : await state.saveSharing(address, state.sharing?.publicUrl ?? '')
    // The draft is dropped only after a save that worked. A plain read or a refused save leaves
    // the typed address for another try.
    if (address !== undefined) {
      state.sharingDraft = undefined
      if (isShown(state, 'sharing')) toast('共享配置已生效')
    }
  } catch (error) {
    state.sharingError = errorText(error)
  }
  state.sharingBusy = false
  renderServerView()
}

function sharingSave(state: ServerWorkspace): NonNullable<ServerWorkspace['saveSharing']> {
  return repeatableSave(
    (public_url, expected) => {
      // Only hosts that report protocol 1 are sent the expected address. For others it is
      // undefined, and JSON.stringify leaves such a field out.
      const expected_public_url = state.sharing?.configProtocol === 1 ? expected : undefined
      return askSharing(state, 'PUT', { public_url, expected_public_url })
    },
    async () => {
      // Asks the host what is in force, for judging whether an address has already arrived.
      // Slashes at the end of the address are ignored, so one sent with a final slash matches a
      // host that reports it without.
      const now = await askSharing(state, 'GET')
      return [
        { is: address => address.replace(/\/+$/, '') === now.publicUrl, base: now.publicUrl, reply: now },
      ]
    },
  )
}

async function askSharing(
  { id }: ServerWorkspace,
  method: 'GET' | 'PUT',
  change: Partial<HostSharingChange> = {},
) {
  if (!globalThis.Native?.sharingConfig) throw new Error('请更新 App 后使用共享主机配置')
  const reply = await nativeCall('sharingConfig', id, method, JSON.stringify(change))
  return { ...reply, publicUrl: reply.publicUrl ?? '' }
}
