import { codexSideChat } from '../../shell/sync/sessions'
import type { AgentKind, ProjectRecord, SessionState } from '../../shell/types'

export interface WorkspaceFolder {
  project: ProjectRecord
  sessions: SessionState[]
}

export interface WorkspaceGroup {
  /** An agent, or the sessions that no agent holds any more. */
  kind: AgentKind | 'history'
  folders: WorkspaceFolder[]
}

const agents = ['codex', 'claude'] as const

/**
 * Sorts a server's projects under the agents that work in them: a project can stand under both. One that names
 * its agent always stands there, even without a session. Codex has a group also when only threads of its own
 * are to be shown.
 */
export function workspaceGroups(
  projects: ProjectRecord[],
  sessions: SessionState[],
  hasThreads = false,
): WorkspaceGroup[] {
  const listed = sessions.filter(session => !codexSideChat(session))
  const live = listed.filter(isLive)
  const used = new Set(listed.map(session => session.project_id))
  const homeOf = ({ id, agent }: ProjectRecord) => agent ?? (used.has(id) ? undefined : 'codex')
  const folders = (members: SessionState[], belongs: (project: ProjectRecord) => boolean) =>
    projects
      .map(project => ({ project, sessions: members.filter(({ project_id }) => project_id === project.id) }))
      .filter(folder => folder.sessions.length || belongs(folder.project))

  const groups: WorkspaceGroup[] = []
  for (const kind of agents) {
    const own = live.filter(({ agent = 'codex' }) => agent === kind)
    const group = { kind, folders: folders(own, project => homeOf(project) === kind) }
    if (own.length || group.folders.length || (kind === 'codex' && hasThreads)) groups.push(group)
  }
  const stopped = listed.filter(session => !isLive(session))
  if (stopped.length) groups.push({ kind: 'history', folders: folders(stopped, () => false) })
  return groups
}

function isLive({ tmux_alive, status }: SessionState): boolean {
  return tmux_alive !== false && status !== 'archived' && status !== 'deleting'
}
