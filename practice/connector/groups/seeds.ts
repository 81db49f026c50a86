import type { GroupSettings } from '../../../src/groups/types'
import type { World } from '../world'
import { addGroup, type HostGroup, type HostMember, memberOf, post } from './records'

/** A group of a small world. */
export interface GroupSeed extends Partial<GroupSettings> {
  /** 32 hex digits, if the members' sessions are to know a task for one of a group. */
  id: string
  outdated?: boolean
  /** Each works in the session with its own id, unless it names another. */
  members?: (Partial<HostMember> & { id: string })[]
  /** What the first member has said, oldest first. */
  messages?: string[]
}

export function seedGroup(
  world: World,
  { id, outdated = false, members = [], messages = [], ...settings }: GroupSeed,
): HostGroup {
  const group = addGroup(world, id, id)
  group.outdated = outdated
  Object.assign(group.settings, settings)
  group.members = members.map(member => ({
    session_id: member.id,
    name: member.id,
    role: '',
    color: '',
    hasTools: false,
    ...member,
  }))
  for (const text of messages) post(world, group, memberOf(group, members[0]?.id), { text })
  return group
}
