/*
 * Shows the about dialog with the version, a download address to copy and, on the desktop, the
 * running processes and file paths. It is drawn once, from the `appInfo` read at opening. Parts
 * that depend on the client are left out where they don't apply: the update button needs the
 * native `appUpdateState`, the desktop part a desktop client whose info has a `desktop` entry.
 */
import './app.css'
import { html, nothing } from 'lit-html'
import { listOf } from '../shell/border'
import type { AppInfo } from '../shell/bridge'
import { whileBusy } from '../shell/frame/busy'
import { openPage } from '../shell/frame/dialog'
import { toast } from '../shell/frame/notices'
import { commandButton } from '../shell/frame/parts'
import { showSidebar } from '../shell/frame/views'
import { hooks } from '../shell/hooks'
import { bridgeRecord, desktopClient } from '../shell/host'
import { copyText } from '../shell/text'
import { nativeCall } from '../shell/transport'
import { attempt } from './section'

export function showAbout(): void {
  showSidebar(false)
  const info = bridgeRecord('appInfo')
  // Without a configured page the app's own address serves, less its query and fragment.
  const downloadPage = import.meta.env.VITE_DOWNLOAD_PAGE || location.origin + location.pathname
  const update = commandButton({ text: '应用更新', icon: 'download', click: () => hooks.showAppUpdate?.() })
  openPage('about', '关于 Vantle Agent').draw(html`
    <div class="about">
      <img src=${logo()} width="64" height="64" alt="">
      <div>
        <h3>Vantle Agent</h3>
        <p id="about-version"><span class="mono">${versionText(info)}</span> · Tessaly</p>
        <p class="note">JetBrains Mono · SIL Open Font License</p>
      </div>
    </div>
    ${desktopClient && info.desktop ? desktopView(info.desktop) : nothing}
    <div class="dialog-actions">
      ${commandButton({ text: '复制下载地址', icon: 'copy', click: () => copyText(downloadPage, '下载地址已复制') })}
      ${globalThis.Native?.appUpdateState ? update : nothing}
    </div>`)
}

/** The page's own icon, wherever the build has put it. */
const logo = () => document.querySelector<HTMLLinkElement>('head > link[rel="icon"]')?.href

/**
 * Without a version, the native bridge decides between "unavailable" and the web edition. Version
 * 1.2 with code 34 reads "1.2 (34)"; a code of 0 is left out.
 */
function versionText({ version, versionCode }: Partial<AppInfo>): string {
  if (!version) return globalThis.Native ? '版本信息不可用' : '网页版'
  return versionCode ? `${version} (${versionCode})` : version
}

function desktopView({ pid, processes, executable, logFile }: NonNullable<AppInfo['desktop']>) {
  // A process without a type is called "process". An empty list joins to an empty string, so the
  // view shows its fallback.
  const running = listOf(processes).map(process => `${process.type || 'process'} ${process.pid}`)
  return html`
    <dl id="about-desktop" class="sheet about-desktop">
      <dt>主进程 PID</dt><dd>${pid}</dd>
      <dt>Electron 进程</dt><dd>${running.join(' · ') || '不可用'}</dd>
      <dt>可执行文件</dt><dd><code>${executable}</code></dd>
      <dt>日志文件</dt><dd><code>${logFile}</code></dd>
    </dl>
    <div class="about-actions">
      ${commandButton({ text: '打开数据目录', icon: 'folder-open', click: () => attempt(openDataFolder) })}
      ${commandButton({ text: '退出应用', icon: 'log-out', danger: true, click: quit })}
    </div>`
}

/**
 * If the native call throws, the toast is skipped and the error goes to `attempt`, so success is
 * told only once the call has returned.
 */
function openDataFolder(): void {
  if (!globalThis.Native?.openDesktopData) return
  globalThis.Native.openDesktopData()
  toast('已打开数据目录')
}

/**
 * `currentTarget` is taken out at once, since the browser clears it when the event has been
 * dispatched.
 */
function quit({ currentTarget }: Event): Promise<void> {
  return attempt(() => whileBusy(currentTarget, () => nativeCall('quitDesktop')))
}
