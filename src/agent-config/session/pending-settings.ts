import { releaseSessionSettingsView } from '../../terminal/work-view'
import '../agent-config.css'
import { html, nothing, render } from 'lit-html'
import { errorText } from '../../shell/errors'
import type { Page } from '../../shell/frame/dialog'
import { icon } from '../../shell/frame/icons'
import { repeatLoad } from '../../shell/frame/loads'
import { iconButton } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { activeServerProfile } from '../../shell/host'
import { route } from '../../shell/route'
import { store } from '../../shell/store'
import { unlessDead } from '../../shell/sync/dead-request'
import { refreshSessions } from '../../shell/sync/sessions'
import { api } from '../../shell/transport'
import type { PendingConfig } from '../../shell/types'

interface NoticeOptions {
  sid: string
  /** What is known of the session's held settings before the host has been asked. */
  pending?: PendingConfig | null
  /** For a page that doesn't follow the session's settings: it shows values that are gone now. */
  onCancelled?(): void
}

/**
 * Tells in an empty element of a page what the host holds for a session and why, and offers to cancel it.
 * It keeps reading while nothing is held: another device may save something.
 */
export function showPendingSettingsNotice(root: HTMLElement, page: Page, options: NoticeOptions): void {
  const { sid, onCancelled } = options
  let record: PendingConfig | undefined
  let cancelling = false
  let cancelError = ''
  /** What was to be cancelled: without a reply, the next reading tells whether it has been. */
  let unwanted: string | undefined
  root.role = 'status'
  root.hidden = true
  show(options.pending ?? undefined)
  const readNow = repeatLoad(page.signal, read, { every: 3_000, background: () => document.hidden })

  async function read(): Promise<void> {
    const asked = unlessDead(api<{ pendingConfig?: PendingConfig }>(route`/sessions/${sid}/pending-config`))
    const reply = await page.reply(asked).catch(() => undefined) // the next pass tries again
    if (!reply || cancelling) return
    const cancelled = !reply.pendingConfig && unwanted && unwanted === record?.revision
    const applied = record && record.status !== 'applied' && reply.pendingConfig?.status === 'applied'
    keepPendingSettings(sid, reply.pendingConfig)
    show(reply.pendingConfig)
    if (applied) refreshSessions().catch(() => {})
    if (cancelled) await leaveCancelled()
  }

  async function leaveCancelled(): Promise<void> {
    await refreshSessions().catch(() => {}) // the cancel holds all the same
    if (!page.signal.aborted) onCancelled?.()
  }

  function show(next: PendingConfig | undefined): void {
    if (signature(next) === signature(record)) return
    record = next
    cancelError = ''
    releasePendingSettingsView(record, sid)
    draw()
  }

  async function cancel(): Promise<void> {
    const revision = record?.revision
    unwanted = revision
    cancelling = true
    draw()
    try {
      if (!revision) throw new Error('设置版本尚未同步，请刷新后重试。')
      const path = route`/sessions/${sid}/pending-config?expected_revision=${revision}`
      await unlessDead(api(path, undefined, 'DELETE'))
      keepPendingSettings(sid, undefined)
      show(undefined)
      await leaveCancelled()
    } catch (error) {
      cancelError = errorText(error)
    }
    cancelling = false
    draw()
    if (cancelError) readNow()
  }

  function draw(): void {
    const text = cancelError || (record ? pendingText(record) : '')
    const bad = record?.status === 'failed' || cancelError !== ''
    const open = record?.status === 'pending' || record?.status === 'failed'
    const title = '取消待生效设置'
    const button = { icon: 'x', title, ends: true, spinning: cancelling, click: cancel } as const
    root.hidden = !text
    render(
      html`<div class="banner pending-settings ${bad ? 'bad' : ''}">
        ${icon(bad ? 'circle-alert' : 'clock')}<div>${text}</div>${open ? iconButton(button) : nothing}
      </div>`,
      root,
    )
  }
}

/** Settings that wait for the session's work view get it closed. */
export function releasePendingSettingsView(pending: PendingConfig | undefined, sid: string): void {
  if (pending?.session_id !== sid || pending.status !== 'pending' || pending.waitingFor !== 'cli-view') return
  const release = async () => releaseSessionSettingsView(activeServerProfile, sid)
  release().catch(() => {}) // the notice goes on saying what the settings wait for
}

/** For every save, also one whose page has been left: what waits for the session's CLI would wait for good. */
export function keepSavedSettings(sid: string, pending: PendingConfig | undefined): void {
  if (pending) keepPendingSettings(sid, pending)
  releasePendingSettingsView(pending, sid)
}

/** Notes the host's word on a session's held settings, if that session is the open one. */
function keepPendingSettings(sid: string, pending: PendingConfig | undefined): void {
  if (store.current?.id !== sid) return
  store.current = { ...store.current, pending_config: pending }
  hooks.renderHeader?.()
}

function signature(record: PendingConfig | undefined): string {
  return JSON.stringify([record?.status, record?.error, record?.revision, record?.result, record?.waitingFor])
}

const waits = new Map([
  ['cli-view', '已保存，关闭 CLI 工作视图后自动应用'],
  ['gateway-ready', '已保存，等待新模型连接确认就绪'],
  ['connection', '已保存，等待恢复会话连接并确认原生状态'],
])

function pendingText({ status, error, waitingFor = '', result }: PendingConfig): string {
  switch (status) {
    case 'failed':
      return `设置未生效：${error || '应用失败'}`
    case 'applying':
      return '正在应用，下轮生效'
    case 'pending':
      return waits.get(waitingFor) ?? '已保存，下一轮生效'
    case 'applied':
      return ''
    default:
      return result?.reloadRequired ? '设置已保存，输入建议等选项需重新连接会话后生效。' : ''
  }
}
