/*
 * Shows a dialog for a service's address and opens that address either directly or through a
 * temporary forward to the server. The inner functions share the state in the closure of
 * `showLocalServiceLink`, and the whole dialog is rendered from it by `draw`. A press on the
 * forward row reads and checks the target, waits in `forwardTemporarily` for a port and puts that
 * into `address`. Then `opensWindow` decides whether the dialog closes or stays with the new link
 * for another press.
 */
import './files.css'
import { html, nothing } from 'lit-html'
import type { ServiceLinkTarget } from '../conversation/markdown/service-links'
import { showPortForwards } from '../servers/access/pages'
import { errorText } from '../shell/errors'
import { closeForGood, openPage } from '../shell/frame/dialog'
import { switchField } from '../shell/frame/fields'
import { actionRow } from '../shell/frame/parts'
import { desktopClient } from '../shell/host'
import { openOutside } from '../shell/links'
import { store } from '../shell/store'
import { type ForwardTarget, forwardTemporarily, isValidTarget } from './temporary-forward'

/** Opens a service's address as it is, or through the server. With `custom` the target can be changed. */
export function showLocalServiceLink(link: ServiceLinkTarget, profileId: string, custom = false): void {
  const page = openPage('service-link', custom ? '通过服务器转发' : '打开本机服务链接')
  // Looked up once, at opening. An unknown id and an empty name both give the general words.
  const server = store.serverProfiles.find(({ id }) => id === profileId)?.name || '当前服务器'
  /** A dialog makes one forward at most: after a failure it leads to the list, where that one stands. */
  let stage: 'ready' | 'forwarding' | 'open' | 'failed' = 'ready'
  let samePort = false
  let status = ''
  /** With the port of the forward, once that listens. */
  let address = link.url

  // Opens what `address` holds at the time of the press: the link itself, or the forwarded address
  // once there is one.
  function leave(): void {
    closeForGood()
    openOutside(address.href)
  }

  // The inputs are in the dialog only with `custom`; otherwise host and port must come from the
  // link. An emptied number field counts as 0, which is refused as a remote port but means
  // automatic choice as a local one. With remote port 5173, `samePort` gives 5173 on this device,
  // whatever the other field says.
  function wantedTarget(): ForwardTarget {
    const remoteHost = custom ? page.part('forward-host').value.trim() : link.host
    const remotePort = custom ? Number(page.part('forward-port').value) : link.port
    const chosenPort = custom ? Number(page.part('forward-local-port').value) : 0
    const https = link.url.protocol === 'https:'
    return { remoteHost, remotePort, localPort: samePort ? remotePort : chosenPort, https }
  }

  async function forward(): Promise<void> {
    const target = wantedTarget()
    // Back to 'ready' and not to 'failed': nothing has been created yet, so the fields stay open
    // for a correction.
    if (!isValidTarget(target)) return enter('ready', '请填写有效的目标地址和端口；地址不含协议或路径。')
    enter('forwarding', '正在建立临时转发…')
    try {
      const port = await forwardTemporarily(profileId, target, page.signal)
      address = Object.assign(new URL(link.url), { hostname: '127.0.0.1', port: String(port) })
      if (opensWindow(address)) closeForGood()
      else enter('open', '临时转发已开启。浏览器没有打开新窗口时，请点上面的链接。')
    } catch (error) {
      enter('failed', errorText(error))
    }
  }

  function enter(next: typeof stage, text: string): void {
    stage = next
    status = text
    draw()
    // A forward may settle after the signal has been aborted; the status line isn't looked for
    // then.
    if (!page.signal.aborted) page.part('forward-status').scrollIntoView({ block: 'nearest' })
  }

  function switchPort(on: boolean): void {
    samePort = on
    // What was typed survives this: lit-html writes a bound attribute again only when its value
    // changes, and the link's host and port don't.
    draw()
  }

  function draw(): void {
    // Narrower than the lock on the fields, which are open in 'ready' alone: after a failure the
    // link can still be opened directly.
    const disabled = stage === 'forwarding'
    const showForwards = () => showPortForwards(profileId)
    page.draw(html`<div class="facts">
        <p class="note">${server} · 远端端口 ${link.port}</p>
        <p class="file-address">${link.url.href}</p>
      </div>
      <fieldset class="forward-fields ${custom ? 'custom-link-forward' : ''}" ?disabled=${stage !== 'ready'}>
        ${custom ? targetFields(link, samePort) : nothing}
        <div>
          ${switchField({ label: '使用远端端口号', value: samePort, change: switchPort })}
          <p class="field-note">${samePortNote}</p>
        </div>
      </fieldset>
      <div class="sheet file-options">
        ${actionRow({
          icon: 'external-link',
          text: stage === 'open' ? '打开转发的链接' : '直接打开链接',
          disabled,
          click: leave,
        })}
        ${
          stage === 'failed' || stage === 'open'
            ? actionRow({ icon: 'network', text: '查看端口转发', click: showForwards })
            : actionRow({
                icon: 'network',
                text: '临时转发并打开',
                note: '10 分钟后自动停止',
                disabled,
                click: forward,
              })
        }
      </div>
      <p id="forward-status" class="file-status ${disabled || stage === 'open' ? 'note' : 'bad'}" role="status">${status}</p>`)
  }
  draw()
}

/** Whether it has surely opened. Safari lets no window open so long after the press, and doesn't tell the page. */
function opensWindow({ href }: URL): boolean {
  const { userActivation } = navigator
  // Has to be read before the window is asked for. If the press has already lapsed during the wait
  // for the forward, nothing can be told from it afterwards, and the dialog stays.
  const pressed = userActivation.isActive
  openOutside(href)
  return !desktopClient || (pressed && !userActivation.isActive) // a window that opens uses up the press
}

const samePortNote =
  '本机与远端使用相同端口，可解决部分服务的跳转或 WebSocket 写死端口导致的访问异常。' +
  '端口被占用时需先释放；不改变主机名和 HTTPS，1024 以下端口可能受系统限制。'

function targetFields({ host, port }: ServiceLinkTarget, samePort: boolean) {
  return html`<p class="field-note">${customNote}</p>
    <label class="field">目标地址
      <input id="forward-host" class="mono" aria-label="转发目标地址" value=${host} autocomplete="off"
        autocapitalize="off" spellcheck="false" @focus=${bringIntoView}>
    </label>
    <div class="field-pair">
      <label class="field">目标端口
        <input id="forward-port" class="mono" type="number" inputmode="numeric" aria-label="转发目标端口"
          min="1" max="65535" value=${port} @focus=${bringIntoView}>
      </label>
      <label class="field">手机端口
        <input id="forward-local-port" class="mono" type="number" inputmode="numeric" aria-label="手机本地端口"
          min="0" max="65535" value="0" ?disabled=${samePort} @focus=${bringIntoView}>
      </label>
    </div>
    <p class="field-note">手机端口填 0 自动分配。链接的路径、查询参数和协议保持不变。</p>`
}

const customNote =
  '由上述服务器访问目标地址，通过安卓端 SSH 转发打开。10 分钟后自动停止，可在高级 → 端口转发中管理。'

/** The keyboard is about to take half of the dialog. */
function bringIntoView({ target }: Event): void {
  const field = target as HTMLElement
  // By the next frame the focus may have moved on. Only the field that still has it is scrolled,
  // so two fields don't pull against each other.
  requestAnimationFrame(() => field === document.activeElement && field.scrollIntoView({ block: 'center' }))
}
