import { listOf } from '../../shell/border'
import { route } from '../../shell/route'
import { isNamed } from '../../shell/sync/replies'
import { api } from '../../shell/transport'
import type { AgentKind, ConfigSubmitResult, SettingsBody } from '../../shell/types'

// The members of a group, as the host keeps them.

/** A session that could join. */
export interface GroupCandidate {
  id: string
  title?: string
  agent?: AgentKind
  eligible?: boolean
  reason?: string
}

export interface GroupCandidatePage {
  sessions: GroupCandidate[]
  /** Where a new session may start. One with an `agent` takes only that kind. */
  projects: { id: string; name: string; agent?: AgentKind }[]
  hasMore?: boolean
  nextOffset?: number
}

export async function readCandidates(
  gid: string,
  search?: string,
  offset?: number,
): Promise<GroupCandidatePage> {
  const page = await api<GroupCandidatePage>(
    route`/agent-group-candidates?gid=${gid}&search=${search}&offset=${offset}`,
  )
  return {
    ...page,
    sessions: listOf(page.sessions).filter(isNamed),
    projects: listOf(page.projects).filter(isNamed),
  }
}

/** Of `session_id` and `project_id` one is empty: a session joins, or one is started in the project. */
export type NewMember = Record<'session_id' | 'project_id' | 'agent' | 'name' | 'role', string>

export function addMember(gid: string, member: NewMember): Promise<{ id: string }> {
  return api(route`/agent-groups/${gid}/members`, member)
}

/** The calls about one member. */
export function memberHost(gid: string, id: string) {
  const path = route`/agent-groups/${gid}/members/${id}`
  const job = async (asked: Promise<{ job?: GroupToolJob }>) => (await asked).job
  return {
    saveIdentity: (body: Record<'name' | 'role' | 'color', string>) => api(path, body, 'PATCH'),
    saveSettings: (body: SettingsBody) => api<ConfigSubmitResult>(`${path}/config`, body),
    remove: () => api(path, undefined, 'DELETE'),
    readTools: () => api<GroupToolCatalog>(`${path}/tools`),
    readToolJob: () => job(api(`${path}/tools-load`)),
    /** Safe to repeat: the job takes the id of the request. */
    startToolJob: (request_id: string) => job(api(`${path}/tools-load`, { request_id })),
    cancelToolJob: (jobId: string) => job(api(path + route`/tools-load/${jobId}`, undefined, 'DELETE')),
  }
}

export type MemberHost = ReturnType<typeof memberHost>

/** Loads the group's tools into a member's session. */
export interface GroupToolJob {
  id: string
  /** "pending", "loading", "ready", or another end. */
  status: string
  message?: string
}

/** What a member's session has really loaded. */
interface GroupToolCatalog {
  ready?: boolean
  /** Anything but 1 comes from a connector that can't tell. */
  catalogProtocol?: number
  toolCount?: number
  message?: string
}

export async function runsToolJobs(): Promise<boolean> {
  return (await api<{ groupToolJobs?: boolean }>('/health')).groupToolJobs === true
}
