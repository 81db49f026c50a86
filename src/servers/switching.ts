import { errorText } from '../shell/errors'
import { connection, toast } from '../shell/frame/notices'
import { leaveUnasked } from '../shell/frame/unsaved'
import { hooks } from '../shell/hooks'
import { profileKey, readTabText, writePreference, writeTabText } from '../shell/host'
import { handOver } from '../shell/startup'
import { isSending, store } from '../shell/store'
import type { AgentKind, NativeThread, View } from '../shell/types'
import { profileAction } from './profiles'
import { hasComposeDrafts } from './workspace/state'

// A page serves one server for its whole life. A switch notes where the user is heading, and loads it anew.

/** What the user has asked for on another server. The next page does it, once. */
export interface SidebarCreateAction {
  serverId: string
  kind: 'project' | 'session' | 'native' | 'home-projects' | 'home-session'
  agent?: AgentKind | ''
  projectId?: string
  /** Null for the list of all. */
  thread?: NativeThread | null
}

const actionKey = 'sidebar-create'
let target = ''

/** The server that is being switched to, if any. */
export function pendingServer(): string {
  return target
}

/** Settles only if the page stays: the switch was refused or has failed, and the user has been told. */
export async function activateServer(
  id: string,
  view: View = 'server',
  sessionId = '',
  action?: SidebarCreateAction,
): Promise<void> {
  if (target || holdsBackReload('切换服务器')) return
  const leave = () => activateServer(id, view, sessionId, action)
  if (!(hooks.leaveReaders?.(leave) ?? true)) return
  const shown = store.appView
  const mark = (server: string) => {
    target = server
    connection(server && '正在切换服务器…', { view: shown })
    hooks.renderServerHierarchy?.()
  }
  mark(id)
  try {
    await profileAction('activate', { id })
  } catch (error) {
    mark('')
    return toast(errorText(error))
  }
  handOver({ profileId: id, sessionId, sidebar: view === 'chat' && !sessionId && !action })
  // Without one, an action that an earlier page never got to is forgotten.
  writeTabText(actionKey, action ? JSON.stringify(action) : null)
  return reloadServerView(view, sessionId)
}

/**
 * Asked before the native part goes on to what this page can't follow without a reload: whoever refused that
 * then would be stranded. Tells the user what has to be finished first.
 */
export function holdsBackReload(what: string): boolean {
  const obstacle = isSending()
    ? `请等待当前发送完成后${what}`
    : hasComposeDrafts() && '请先保存或关闭 Compose 草稿'
  if (obstacle) toast(obstacle)
  return Boolean(obstacle)
}

/** Never settles: nothing more is to happen on this page. */
export function reloadServerView(view: View = 'server', sessionId = ''): Promise<never> {
  writePreference('view', view)
  if (sessionId) writePreference(profileKey('session', store.activeProfileId), sessionId)
  leaveUnasked()
  location.reload()
  return new Promise(() => {})
}

/** The action that the former page has left. Whoever takes it is the only one to get it. */
export function takeSidebarAction(): SidebarCreateAction | null {
  const text = readTabText(actionKey)
  writeTabText(actionKey, null)
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
