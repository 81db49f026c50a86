import { listOf, withoutNulls } from '../shell/border'
import type { ServerTask } from '../shell/bridge'
import { isAppForeground, readText, writePreference } from '../shell/host'
import { store } from '../shell/store'
import { renderNavigationBadges } from '../shell/sync/read-marks'

// The runs of remote setup on all servers, as the native part keeps them, and
// which of their results are news.

const markKey = 'server-task-read-through'
const endings = ['completed', 'failed', 'interrupted', 'needsTrust']

/** The badges are drawn often, and the bridge is asked only when this is null. */
let badgeRows: ServerTask[] | null = null

/** Oldest first. Throws if the native part's answer can't be read. */
export function readServerTasks(): ServerTask[] {
  return listOf(withoutNulls(JSON.parse(globalThis.Native?.globalServerTasks?.() ?? '[]')))
}

/** The same for whoever has no place for a failure: then there are none. */
export function serverTasks(): ServerTask[] {
  try {
    return readServerTasks()
  } catch {
    return []
  }
}

export function refreshServerTaskBadges(rows: ServerTask[] | null = null): void {
  badgeRows = rows
  renderNavigationBadges()
}

/** What ends while the user looks at the servers has been seen. */
export function serverTaskUnreadCount(): number {
  if (store.appView === 'server' && isAppForeground()) markTasksRead(unreadResults())
  return unreadResults().length
}

export function serverTaskUnreadErrorCount(): number {
  return unreadResults().filter(({ status }) => status === 'failed').length
}

export function markTasksRead(rows: ServerTask[]): void {
  const latest = Math.max(0, ...rows.map(({ finished }) => Number(finished) || 0))
  if (latest > readMark()) writePreference(markKey, String(latest))
}

const readMark = () => Number(readText(markKey)) || 0

/** Only work that takes long enough for the user to go elsewhere. */
function unreadResults(): ServerTask[] {
  badgeRows ??= serverTasks()
  const mark = readMark()
  return badgeRows.filter(
    ({ action, status, finished = 0 }) =>
      finished > mark && endings.includes(status) && (action === 'install' || action === 'deploy'),
  )
}

/** The host has taken it over, and has not told its end. */
export function awaitsReceipt({ status, managementCommandId }: ServerTask): boolean {
  return Boolean(managementCommandId) && (status === 'remotePending' || status === 'unknown')
}
