import { newSession } from '../navigation/new-session'
import {
  addProject,
  nativeCodexHistory,
  nativeCodexSessions,
  remoteProjectManager,
} from '../navigation/pages'
import { closeForGood } from '../shell/frame/dialog'
import { $ } from '../shell/frame/elements'
import { toast } from '../shell/frame/notices'
import { setView, showSidebar } from '../shell/frame/views'
import { activeServerProfile, readText } from '../shell/host'
import { openSession } from '../shell/open-session'
import { store } from '../shell/store'
import type { AgentKind, NativeThread } from '../shell/types'
import { editServer, homeSessionProject, openServerWorkspace, pairProfile } from './pages'
import { isConnected, serverProfile } from './profiles'
import { activateServer, takeSidebarAction } from './switching'

// What the user begins on a server. On another than the active one it is a switch, and goes on after it.

/**
 * Opens a server's conversations, or one of them.
 * A server that is not ready leads to the step that it lacks.
 */
export async function openServerAgent(id: string, sessionId = ''): Promise<void> {
  const profile = serverProfile(id)
  if (!profile) return
  if (!profile.apiUrl) {
    if (profile.host) return openServerWorkspace(id, 'connection')
    toast('请先设置 Agent 服务地址')
    return editServer(id)
  }
  if (!profile.paired) return pairProfile(id)
  if (id !== activeServerProfile) return activateServer(id, 'chat', sessionId)
  closeForGood()
  if (sessionId) return openSession(sessionId)
  setView('chat')
  showSidebar(true)
}

/** Begins a session in a project, or adds a project where none is named. */
export async function createFromSidebar(serverId: string, projectId = '', agent?: AgentKind): Promise<void> {
  const profile = serverProfile(serverId)
  if (profile && !isConnected(profile)) return openServerAgent(serverId)
  if (serverId !== activeServerProfile) {
    const kind = projectId ? 'session' : 'project'
    return activateServer(serverId, 'chat', '', { serverId, kind, projectId, agent: agent ?? '' })
  }
  return projectId ? newSession(projectId, '', agent) : addProject('', agent)
}

export function openNativeThread(serverId: string, thread: NativeThread | null = null): Promise<void> {
  if (serverId !== activeServerProfile) {
    return activateServer(serverId, 'chat', '', { serverId, kind: 'native', thread })
  }
  return thread ? nativeCodexHistory(thread) : nativeCodexSessions()
}

/** The view with which this page has begun. */
const firstView = readText('view', 'home')

/** The lists may have been long in coming: the person has turned to something else, and keeps it. */
function hasGoneOn(): boolean {
  const field = document.activeElement as Partial<HTMLInputElement> | null
  const elsewhere = store.appView !== firstView || store.current !== null
  return elsewhere || $<HTMLDialogElement>('modal').open || Boolean(field?.value)
}

/** Does what the user had asked for before the switch, as soon as this server's lists are there. */
export function resumeSidebarAction(): void {
  if (!store.navigationReady) return
  const action = takeSidebarAction()
  if (action?.serverId !== activeServerProfile || !store.paired) return
  if (hasGoneOn()) {
    toast('已连接到该服务器。刚才的操作没有继续，如有需要请重新选择')
    return
  }
  const { serverId, kind, projectId, thread } = action
  const agent = action.agent === 'codex' || action.agent === 'claude' ? action.agent : undefined

  if (kind === 'home-projects' || kind === 'home-session') {
    setView('home')
    if (agent) void (kind === 'home-projects' ? remoteProjectManager : homeSessionProject)(agent)
    return
  }
  setView('chat')
  const listed = !projectId || store.projects.some(({ id }) => id === projectId)
  if (kind === 'native') void openNativeThread(serverId, thread)
  else if (kind === 'project') void addProject('', agent)
  else if (kind === 'session' && listed) newSession(projectId || undefined, '', agent)
  else toast('项目已不可用，请刷新侧栏')
}
