/*
 * Connects the server features to the rest of the app and keeps their state fresh. `initServers`
 * registers the functions that other parts reach through hooks, draws the server tree and loads
 * the profiles. After that a timer, and the app's return to view, lead to `lookAround`, which
 * refreshes the badges and previews. The pages for tasks and for the server list are loaded only
 * when they are opened.
 */
import { $ } from '../shell/frame/elements'
import { lateDoor, lateModule } from '../shell/frame/late'
import { provide } from '../shell/hooks'
import { activeServerProfile, isAppForeground } from '../shell/host'
import { serverSettings as oneServerPage } from '../shell/server-page'
import { store } from '../shell/store'
import { onReachChange } from '../shell/sync/reach'
import { openNativeThread, resumeSidebarAction } from './cross-server'
import { homeNewSession, openServerWorkspace } from './pages'
import { probeInterval, probeServer, refreshServerPreviews } from './probes'
import { loadProfiles, serverProfile } from './profiles'
import { refreshServerTaskBadges, serverTaskUnreadCount, serverTaskUnreadErrorCount } from './server-tasks'
import { renderServerHierarchy, revealActiveServerProjects } from './server-tree'
import { enterServerView, openLateScreen, renderServerView, serverWorkspaceId } from './server-view'
import { activateServer } from './switching'
import { hasComposeDrafts } from './workspace/state'

const serverList = lateModule(() => import('./list/server-list'))

/** The user's servers: their state, the way from one to another, and the care of their hosts. */
export function initServers(): void {
  // Where this global is set, nothing is registered and no timer or listener starts.
  if (globalThis.VantleShare) return
  provide({
    readServers,
    serverSettings,
    resumeServerPage,
    activateServer,
    refreshServerPreviews,
    renderServerHierarchy,
    revealActiveServerProjects,
    resumeSidebarAction,
    homeNewSession,
    openNativeThread,
    serverTaskUnreadCount,
    serverTaskUnreadErrorCount,
    showBackgroundTasks: lateDoor(() => import('./tasks-page'), 'showBackgroundTasks'),
    openConnectorSetup: id => openServerWorkspace(id, 'connection'),
    nativeWindowsHost: () => serverProfile(activeServerProfile)?.remoteSystem === 'windows',
    remoteUnreadSessionSources: () => [...store.serverSnapshots].map(([id, { sessions }]) => [id, sessions]),
  })
  $('projects').remove() // the tree puts it into its server's group
  // Drawn once before the profiles are read, so the tree does not wait for them.
  renderServerHierarchy()

  void readServers()
  setInterval(lookAround, probeInterval)
  // Cancelling this event makes the browser ask before it leaves the page while unsent drafts
  // exist.
  addEventListener('beforeunload', event => hasComposeDrafts() && event.preventDefault())
  onReachChange(() => probeServer(activeServerProfile))
  for (const event of ['visibilitychange', 'appforegroundchange'])
    document.addEventListener(event, lookAround)
}

/** Without the list the sidebar shows the one server, and the server page asks again. */
function readServers(): Promise<void> {
  // The first look waits for the profiles. A failed load is swallowed here, so the caller's `void`
  // leaves no unhandled rejection.
  return loadProfiles().then(lookAround, () => {})
}

function lookAround(): void {
  // Timer ticks do nothing while the app is out of sight. The listeners above make up for it by
  // looking as soon as it returns.
  if (!globalThis.Native || !isAppForeground()) return
  refreshServerTaskBadges()
  void refreshServerPreviews()
}

function serverSettings(): Promise<void> {
  // Without native profiles there is no list to manage, so the page for a single server opens
  // instead.
  if (!globalThis.Native?.profiles) return oneServerPage()
  return openLateScreen(serverList, ({ showServerList }) => showServerList())
}

function resumeServerPage(): void {
  // The workspace's server may be gone, or none may have been open. Both find no profile and lead
  // to the server settings.
  if (serverProfile(serverWorkspaceId() ?? '')) {
    enterServerView()
    renderServerView()
  } else void serverSettings()
}
