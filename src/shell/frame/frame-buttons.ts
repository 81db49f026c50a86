/*
 * Connects the fixed buttons of the page with their work: some change the view here, others call
 * an entry of hooks, and a button whose hook is not set does nothing. The filters note their
 * choice in the store before they have a list drawn again, while the search only asks for the
 * redraw. All of it needs findElements to have run, since $ throws on an id that was not noted.
 */
import { errorText } from '../errors'
import { hooks } from '../hooks'
import { readText } from '../host'
import { afterPaint } from '../later'
import { requestDiagnostics } from '../request-log'
import { store } from '../store'
import { refreshSessions } from '../sync/sessions'
import type { ListFilter } from '../types'
import { $ } from './elements'
import { tabSkips } from './focus/tab-key'
import { toast } from './notices'
import { setView, showSidebar } from './views'

/** Gives the buttons of `index.html` their work. */
export function initFrameButtons(): void {
  // The result is awaited, so a promise that fails later ends in a toast just like an error thrown
  // at once.
  const on = (id: string, act: () => unknown) =>
    $(id).addEventListener('click', async () => {
      try {
        await act()
      } catch (error) {
        toast(errorText(error))
      }
    })

  on('menu', () => {
    // The drawer opens first and does not wait for the sessions; without a pairing nothing is
    // refreshed.
    showSidebar(true)
    return store.paired && refreshSessions()
  })
  on('close-sidebar', () => showSidebar(false))
  on('shade', () => showSidebar(false))
  // While the shade shows, Tab passes over the children of #app except the drawer, the shade and a
  // reader.
  tabSkips('#app > :not(#sidebar, #shade, .reader)', '#shade.visible')
  on('project-files', () => hooks.openProjectFiles?.())
  on('nav-home', () => setView('home'))
  for (const id of ['nav-server', 'home-server']) on(id, () => hooks.resumeServerPage?.())
  on('home-menu', () => showSidebar(true))
  on('home-settings', () => hooks.appSettings?.())
  on('home-new', () => hooks.homeNewSession?.())
  on('home-projects', () => hooks.homeNewSession?.('projects'))
  on('home-continue', () => hooks.continueSession?.())
  on('home-all', () => {
    // What the hook returns is kept for `on`, so the drawer opens at once and a later failure is
    // still told.
    const opened = hooks.continueSession?.()
    showSidebar(true)
    return opened
  })
  on('tool-prompts', () => {
    showSidebar(false)
    hooks.promptLibrary?.()
  })
  on('tool-background-tasks', () => {
    showSidebar(false)
    hooks.showBackgroundTasks?.()
  })
  on('tool-diagnostics', requestDiagnostics)
  on('tool-about', () => hooks.showAbout?.())
  for (const button of $('app-menu').querySelectorAll<HTMLElement>('[data-section]')) {
    button.addEventListener('click', () => hooks.appSettings?.(button.dataset.section))
  }
  const bridgeLight = globalThis.Native?.lightMode?.()
  // The native bridge decides even when it says false. The saved text counts only if the bridge is
  // absent or gives no value.
  $<HTMLInputElement>('light-mode-toggle').checked = Boolean(bridgeLight ?? readText('lightMode') === 'true')

  bindFilters('task-filters', filter => {
    store.homeFilter = filter
    hooks.renderHome?.()
  })
  bindFilters('session-filters', filter => {
    store.sessionFilter = filter
    hooks.renderSidebar?.()
  })
  $('session-search').addEventListener('input', searchTyped)
}

/**
 * True from a letter until the redraw it asked for, so letters typed in between share that one.
 */
let searchWaits = false

/** The letter shows first, and the tree follows it by a frame. */
function searchTyped(): void {
  if (searchWaits) return
  searchWaits = true
  afterPaint(() => {
    searchWaits = false
    hooks.renderSidebar?.()
    $('sidebar-history').scrollTop = 0
  })
}

/**
 * The buttons are gathered once, so one added later would get no handler. A press marks that
 * button alone as pressed before `choose` has anything drawn.
 */
function bindFilters(id: string, choose: (filter: ListFilter) => void): void {
  const buttons = [...$(id).querySelectorAll<HTMLElement>('[data-filter]')]
  for (const button of buttons) {
    button.addEventListener('click', () => {
      for (const other of buttons) other.ariaPressed = String(other === button)
      choose(button.dataset.filter as ListFilter)
    })
  }
}
