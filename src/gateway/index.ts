import { html, render } from 'lit-html'
import { errorText } from '../shell/errors'
import { $ } from '../shell/frame/elements'
import { lateDoor, lateModule } from '../shell/frame/late'
import { failureBanner } from '../shell/frame/parts'
import { provide, publish } from '../shell/hooks'

const configurationPage = lateModule(() => import('./configuration-page'))

/** The model gateway of a server. No screen leads to two of its pages: other programs call them by name. */
export function initGateway(): void {
  if (globalThis.VantleShare) return
  provide({ loadGatewayConfiguration })
  publish({
    showModelGateway: lateDoor(() => import('./access-page'), 'showModelGateway', { onDemand: true }),
    showSessionGateway: lateDoor(() => import('./session-page'), 'showSessionGateway', { onDemand: true }),
  })
}

/** Fills the element that a server's workspace leaves empty for it. */
async function loadGatewayConfiguration(profile: string): Promise<void> {
  const root = $('server-page').querySelector<HTMLElement>('#gateway-config-root')
  if (!root) return
  render(html`<p class="note" role="status">正在检测原生配置…</p>`, root)
  try {
    const { showConfiguration } = await configurationPage.load()
    if (root.isConnected) showConfiguration(root, profile)
  } catch (error) {
    render(
      failureBanner(errorText(error), () => loadGatewayConfiguration(profile)),
      root,
    )
  }
}
