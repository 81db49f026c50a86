import { route } from '../../shell/route'
import { changeLists } from '../../shell/sync/sessions'
import { api } from '../../shell/transport'
import type { AgentKind, ProjectRecord } from '../../shell/types'
import type { CursorPage } from '../cursor-list'
import type { ThreadFilter } from '../threads/host-threads'

/** A project that an agent knows by itself, or a folder that its threads ran in. */
export interface AgentProject {
  /** "cwd:<path>" for a bare folder. */
  id: string
  name: string
  roots?: string[]
  source?: string
  /** The agent's own id for it. */
  nativeId?: string
  /** The app's projects that are registered for it. */
  projectIds?: string[]
  threads?: { id: string }[]
}

export function readAgentProjects(agent: AgentKind, cursor?: string): Promise<CursorPage<AgentProject>> {
  return api(route`/agent-projects?agent=${agent}&cursor=${cursor}`)
}

/** Registers one of an entry's folders as a project of the app. `allowed`: even outside the host's roots. */
export async function connectAgentProject(
  entry: AgentProject,
  agent: AgentKind,
  root: string,
  allowed: boolean,
) {
  const project = await api<ProjectRecord>('/agent-projects/connect', {
    agent,
    project_id: entry.id,
    root,
    thread_id: entry.threads?.[0]?.id ?? '',
    confirmed_cwd: allowed ? root : '',
  })
  changeLists({ removedProjects: [project.id], projects: [project] })
  return project
}

/** How the host finds an entry's threads: by the agent's own id, else by the folder, else by its own grouping. */
export function threadFilter({ id, nativeId, roots }: AgentProject, agent: AgentKind): ThreadFilter {
  if (nativeId) return { projectId: nativeId }
  if (id.startsWith('cwd:')) return { cwd: roots?.[0] }
  return agent === 'codex' ? { scopeId: id } : {}
}
