/*
 * Shows the page on which the app updates itself. `refresh` reads the native state and draws it;
 * it runs at opening, then every second, and before and after a command. The functions share the
 * variables of `showAppUpdate`, so whoever changes one has to see that a drawing follows. A
 * command only sends its action and the channel; its progress shows in later readings.
 */
import './app.css'
import { html, nothing } from 'lit-html'
import { withoutNulls } from '../shell/border'
import type { AppInfo, AppUpdateState, Calls, UpdateChannel } from '../shell/bridge'
import { errorText } from '../shell/errors'
import { openPage } from '../shell/frame/dialog'
import { choiceField } from '../shell/frame/fields'
import { repeatLoad } from '../shell/frame/loads'
import { toast } from '../shell/frame/notices'
import { commandButton, errorLine } from '../shell/frame/parts'
import { showSidebar } from '../shell/frame/views'
import { nativeCall } from '../shell/transport'
import { type UpdateDisplay, updateDisplay } from './update-state'

const channels = [
  { value: 'server', text: 'Vantle 下载服务器' },
  { value: 'github', text: 'GitHub Releases' },
]

/** The native part does the work, also while the page is closed. The page commands, and looks every second. */
export function showAppUpdate(): void {
  if (!globalThis.Native?.appUpdateState) {
    toast('此客户端暂不支持应用内更新')
    return
  }
  showSidebar(false)
  const page = openPage('app-update', '应用更新')
  let state: Partial<AppUpdateState> = {}
  let version: string | undefined
  let chosen: UpdateChannel | undefined
  let pending = false
  // The two errors are kept apart because they end differently: a good reading clears this one,
  // while a command's error stays until the next command.
  let readError = ''
  let commandError = ''
  const channel = () => chosen ?? 'server'

  function refresh(): void {
    // A command may end after the page has been closed, and then calls this once more.
    if (page.signal.aborted) return
    try {
      // `record` throws before the assignment, so after a bad reading the last good state stays on
      // show beside the error.
      state = record<AppUpdateState>(globalThis.Native?.appUpdateState?.())
      // Only the first good reading sets the channel. Later ones, a second apart, can't overwrite
      // what the user has chosen.
      chosen ??= state.channel === 'github' ? 'github' : 'server'
      version = record<AppInfo>(globalThis.Native?.appInfo?.()).version
      readError = ''
    } catch (error) {
      readError = `读取更新状态失败：${errorText(error)}`
    }
    draw()
  }

  async function command(action: Parameters<Calls['appUpdate']>[0]): Promise<void> {
    // Keeps a second command from starting while the first is still awaited.
    if (pending) return
    pending = true
    commandError = ''
    // Draws at once, so that the buttons and the channel are locked during the call.
    refresh()
    // A failure is kept as text, so `pending` is cleared in either case and the page can be used
    // again.
    await nativeCall('appUpdate', action, channel()).catch(error => (commandError = errorText(error)))
    pending = false
    refresh()
  }

  function chooseChannel(value: string): void {
    chosen = value as UpdateChannel
    refresh()
  }

  function buttons({ busy, step }: UpdateDisplay) {
    // At most one button stands out: the next step if it can be taken, otherwise the check, and
    // neither while the update is busy.
    const goesOn = Boolean(step?.possible) && !busy
    return html`<div class="update-actions">
      ${commandButton({
        id: 'update-check',
        text: '检查更新',
        primary: !busy && !goesOn,
        disabled: busy || pending,
        click: () => command('check'),
      })}
      ${
        step
          ? commandButton({
              id: `update-${step.action}`,
              text: step.text,
              primary: goesOn,
              disabled: pending || !step.possible,
              click: () => command(step.action),
            })
          : nothing
      }
    </div>`
  }

  function draw(): void {
    const display = updateDisplay(state, channel())
    const { busy, detail, progress, size } = display
    const error = [commandError, readError].filter(Boolean).join('；')
    page.draw(html`
      <p id="update-version" class="update-version">当前版本 <span class="mono">${version || '未知'}</span></p>
      ${choiceField({
        id: 'update-channel',
        label: '下载渠道',
        value: channel(),
        options: channels,
        disabled: busy || pending,
        change: chooseChannel,
      })}
      <p class="field-note">优先增量下载。切换服务器或离开本页不会终止后台更新；安装前会验证发行签名和安装包。</p>
      <div class="sheet update-state">
        <strong id="update-release" ?hidden=${!state.release}>
          Vantle Agent <span class="mono">${state.release?.version}</span>
        </strong>
        <p id="update-detail" role="status" aria-live="polite">${detail}</p>
        <progress id="update-progress" max="100" value=${progress?.percent ?? nothing}
          ?hidden=${!progress}></progress>
        <p id="update-size" class="note mono" ?hidden=${!size}>${size}</p>
        ${errorLine(error, 'update-error')}
        ${buttons(display)}
      </div>
      <p class="field-note">首次安装更新可能需要允许本应用安装软件，授权后返回本页点击安装。GitHub 渠道仅在对应制品发布后可用。</p>`)
  }

  refresh() // also behind a locked screen, where the repetition rests
  repeatLoad(page.signal, refresh, { every: 1_000 })
}

/** Unlike `bridgeRecord`, it doesn't hide a damaged answer: here the user is told. */
function record<T>(json = '{}'): Partial<T> {
  // A missing native method gives undefined, which the default turns into an empty record.
  // Malformed text throws here; null or a bare number parses and is refused on the next line.
  const value = JSON.parse(json)
  if (!value || typeof value !== 'object') throw new Error('响应数据不完整')
  return withoutNulls(value)
}
