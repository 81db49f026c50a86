import { render } from 'lit-html'
import { errorText } from '../shell/errors'
import { closeForGood } from '../shell/frame/dialog'
import { $ } from '../shell/frame/elements'
import type { LateModule } from '../shell/frame/late'
import { failureBanner, loadingSheets } from '../shell/frame/parts'
import { setView } from '../shell/frame/views'
import { hooks } from '../shell/hooks'
import { store } from '../shell/store'
import { renderNavigationBadges } from '../shell/sync/read-marks'

/**
 * What the server view shows: the list, or the workspace of one server.
 * It stays while other views are shown.
 */
interface Screen {
  workspaceId?: string
  draw(content: HTMLElement): void
}

let screen: Screen | undefined
let life = new AbortController()

/** The server whose workspace is open, also behind another view. */
export function serverWorkspaceId(): string | undefined {
  return screen?.workspaceId
}

/** Puts a screen in place of the former one. The signal aborts when the next one comes. */
export function showScreen(next: Screen): AbortSignal {
  life.abort()
  life = new AbortController()
  const { signal } = life
  screen = next
  renderServerView()
  $('server-page').scrollTop = 0
  return signal
}

export function enterServerView(): void {
  closeForGood()
  setView('server')
  renderNavigationBadges() // the results of tasks count as read here
}

/** Shows the view at once, and a screen in it as soon as its code has come. */
export async function openLateScreen<M>(late: LateModule<M>, open: (module: M) => unknown): Promise<void> {
  enterServerView()
  if (!late.loaded) {
    const show = (view: unknown) => showScreen({ draw: content => render(view, content) })
    const waiting = show(loadingSheets())
    await late.load().catch(error => {
      if (!waiting.aborted) show(failureBanner(errorText(error), () => openLateScreen(late, open)))
    })
    if (waiting.aborted || store.appView !== 'server') return
  }
  await open(late.loaded!)
}

/** Draws the cards or the workspace, if the view is shown. */
export function renderServerView(): void {
  if (store.appView !== 'server' || !screen) return
  document.body.classList.toggle('server-workspace-open', Boolean(screen.workspaceId))
  screen.draw($('server-content'))
}

/** Draws all that tells of the servers' state. */
export function renderServers(): void {
  renderServerView()
  hooks.renderSshHome?.()
  hooks.renderServerHierarchy?.()
  renderNavigationBadges()
}
