import type { GroupToolJob } from '../../../src/groups/members/member-host'
import type {
  GroupAsset,
  GroupGoal,
  GroupMessage,
  GroupReadLink,
  GroupSettings,
  GroupWake,
} from '../../../src/groups/types'
import { type HostSession, Refusal, type World } from '../world'

// What the host keeps of a group. Members are sessions like any other.

export interface HostGroup {
  id: string
  settings: Required<GroupSettings>
  /** It is served on an older connector's terms: full reads, and no goals, limits, quotas or tool jobs. */
  outdated: boolean
  created: number
  members: HostMember[]
  /** Oldest first; the `seq` of each is its place, from 1. */
  messages: GroupMessage[]
  links: GroupReadLink[]
  /** A cursor below this one can't be continued. */
  oldestCursor: number
  tasks: HostTask[]
  goals: HostGoal[]
  assets: HostAsset[]
  /** Ids of the goal actions and of the agents' tool calls that have been carried out. */
  done: Set<string>
}

export interface HostMember {
  id: string
  session_id: string
  name: string
  role: string
  color: string
  hasTools: boolean
  job?: GroupToolJob
}

/** One message for one member. In the member's queue it has the message's id. */
export interface HostTask {
  message: GroupMessage
  member: HostMember
  /** The user's message with which the round began, and how often the work has been handed on since. */
  root: string
  depth: number
  /** In the queue; "failed" is a task that never got there. */
  status: string
  /** Once the agent has it: "working", "approval", or how its turn has ended. */
  work?: string
  turnId?: string
  replied?: boolean
  error?: string
  wake?: GroupWake
  /** The task that it has handed on. */
  awaits?: HostTask
}

export type HostGoal = Required<
  Pick<GroupGoal, 'id' | 'root_id' | 'title' | 'criteria' | 'state' | 'revision' | 'resolution'>
>

export interface HostAsset extends GroupAsset {
  bytes(): Promise<Uint8Array>
}

export const nowOf = (world: World) => Math.floor(world.now() / 1_000)

export function addGroup(
  world: World,
  name: string,
  id = crypto.randomUUID().replaceAll('-', ''),
): HostGroup {
  const group: HostGroup = {
    id,
    settings: {
      name,
      paused: false,
      muted: false,
      wake_attention_seconds: 120,
      unlimited: false,
      max_depth: 4,
      max_dispatches: 32,
      asset_count_limit: 500,
      asset_total_mb: 1_024,
      asset_file_mb: 64,
    },
    outdated: false,
    created: nowOf(world),
    members: [],
    messages: [],
    links: [],
    oldestCursor: 0,
    tasks: [],
    goals: [],
    assets: [],
    done: new Set(),
  }
  world.groups.set(id, group)
  return group
}

export function groupOf(world: World, gid: string | null | undefined): HostGroup {
  const group = world.groups.get(gid ?? '')
  if (!group) throw new Refusal(404, '群聊不存在或已解散')
  return group
}

export function memberOf(group: HostGroup, id: string | undefined): HostMember {
  const member = group.members.find(member => member.id === id)
  if (!member) throw new Refusal(404, '成员已不在群中')
  return member
}

/** It may have been deleted. */
export const sessionOfMember = (world: World, member: HostMember): HostSession | undefined =>
  world.sessions.get(member.session_id)

export const isOutdated = (world: World, group: HostGroup) => world.outdated || group.outdated

/** Writes a message into the group: of a member, or else of the user. */
export function post(
  world: World,
  group: HostGroup,
  from: HostMember | undefined,
  fields: Partial<GroupMessage>,
): GroupMessage {
  const { agent, model } = (from && sessionOfMember(world, from)?.state) ?? {}
  const message = {
    id: crypto.randomUUID(),
    sender: from?.id ?? 'user',
    sender_name: from?.name,
    agent,
    model,
    text: '',
    attachments: [],
    created: nowOf(world),
    ...fields,
    seq: group.messages.length + 1,
  }
  group.messages.push(message)
  return message
}

/** A page of a list that is kept oldest first. The cursor is a place in it. */
export function pageBefore<T>(rows: T[], before: string | null, size: number) {
  const end = before ? Number(before) : rows.length
  const start = Math.max(0, end - size)
  return { items: rows.slice(start, end).reverse(), next_before: start || null }
}
