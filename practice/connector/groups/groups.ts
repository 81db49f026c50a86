/*
 * Answers the routes that list, create, read, change and dissolve groups. Reading one puts
 * together its settings, the present state of members and tasks, worked out anew by `standing`,
 * and at most one batch of messages. Messages are found by position: `seq` n stands at index n -
 * 1, so `before` pages backwards and `since` forwards by plain slicing. Outdated groups get a
 * smaller reply, without cursor or rounds.
 */
import type { GroupSettings, GroupState, GroupSummary } from '../../../src/groups/types'
import { openRequests } from '../requests'
import { type Answers, Refusal, type World } from '../world'
import { cancelWaiting, holdQueues, isAtWork, isOpen, rounds, roundUse } from './dispatch'
import { addGroup, groupOf, type HostGroup, type HostTask, isOutdated, sessionOfMember } from './records'

// The groups themselves: listed, read, changed and dissolved.

/** Messages in one reply. */
const batch = 50
/** Whoever is further behind begins anew. */
const longestBacklog = 300
/** Deliveries and read links come for so many of the latest messages. */
const recent = 200

export const groupAnswers: Answers = {
  'GET /agent-groups': world =>
    [...world.groups.values()].map(summary).sort((one, other) => other.updated! - one.updated!),

  'POST /agent-groups': (world, { body }) => ({ id: addGroup(world, checkedName(body.name)).id }),

  'GET /agent-groups/:gid': (world, { params, query }) => {
    const group = groupOf(world, params.gid)
    // Paging back needs the older messages only, so the rest is left out.
    if (query.has('before')) return before(group, Number(query.get('before')))
    const latest = before(group, Number.POSITIVE_INFINITY)
    if (isOutdated(world, group)) return { ...standing(world, group), ...settingsOf(world, group), ...latest }
    // The order of the spreads matters. `since` comes after `latest` and `cursor` and replaces
    // both when it has an increment; when it gives just `reset`, the latest batch and the full
    // cursor remain for a new start.
    return {
      ...standing(world, group),
      ...group.settings,
      ...latest,
      cursor: group.messages.length,
      ...(query.has('after') && since(group, Number(query.get('after')))),
      sync_version: 1,
      group_goals_supported: true,
      pause_preserves_queue: true,
      rounds: rounds(group)
        .slice(-10)
        .reverse()
        .map(({ id, text }) => ({ id, text, ...roundUse(group, id) })),
    }
  },

  'PATCH /agent-groups/:gid': (world, { params, body }) => {
    const group = groupOf(world, params.gid)
    // Fields that aren't settings of this group are dropped; an outdated group takes just the
    // three that it shows.
    const known = Object.entries(body).filter(([field]) => field in settingsOf(world, group))
    // The name is checked in each change, so it must be sent along even when something else is
    // altered. If it is refused, the old settings stay.
    group.settings = { ...group.settings, ...Object.fromEntries(known), name: checkedName(body.name) }
    if (isOutdated(world, group)) {
      // For an outdated group a pause cancels the waiting tasks; in others they are held in their
      // queues and can go on later.
      if (group.settings.paused) cancelWaiting(world, group.tasks)
      return {}
    }
    // Follows the new settings, since the holds depend on `paused`.
    holdQueues(world, group)
    return { settings: group.settings }
  },

  'DELETE /agent-groups/:gid': (world, { params }) => {
    const group = groupOf(world, params.gid)
    // Tasks at work aren't stopped, but once the group is out of the map, `follow` no longer
    // brings their answers back.
    cancelWaiting(world, group.tasks)
    world.groups.delete(group.id)
    return {}
  },
}

function checkedName(name: unknown): string {
  if (typeof name !== 'string' || !name.trim()) throw new Refusal(400, '群名称不能为空')
  return name.trim()
}

function settingsOf(world: World, group: HostGroup): GroupSettings {
  const { name, paused, muted } = group.settings
  return isOutdated(world, group) ? { name, paused, muted } : group.settings
}

/**
 * The user's own messages don't count as news. Without one from a member the number is 0.
 */
const lastMemberSeq = ({ messages }: HostGroup) =>
  messages.findLast(({ sender }) => sender !== 'user')?.seq ?? 0

/**
 * `working_count` counts members, so one with two tasks at work counts once. A group without
 * messages is sorted by its creation time.
 */
function summary(group: HostGroup): GroupSummary {
  const { id, settings, created, messages, links, tasks } = group
  return {
    id,
    name: settings.name,
    paused: settings.paused,
    latest_seq: messages.at(-1)?.seq,
    read_links: links.slice(-recent),
    working_count: new Set(tasks.filter(isAtWork).map(({ member }) => member)).size,
    created,
    updated: messages.at(-1)?.created ?? created,
  }
}

function before({ messages }: HostGroup, seq: number) {
  // Before 121 there are 120 messages: 71 to 120 are returned and `has_more` is true. The lower
  // bound of 0 matters because a negative end would make `slice` count from the back.
  const earlier = messages.slice(0, Math.max(0, seq - 1))
  return { messages: earlier.slice(-batch), has_more: earlier.length > batch }
}

/** A message never changes here, so the cursor is the `seq` of the last one that was given out. */
function since({ messages, oldestCursor }: HostGroup, after: number): Partial<GroupState> {
  // With 1,000 messages, a cursor of 700 is still served and 699 is told to start anew. So is one
  // beyond the end, which can't have come from this list.
  if (after < Math.max(oldestCursor, messages.length - longestBacklog) || after > messages.length)
    return { reset: true }
  // Of 1,000 messages, a cursor of 720 gets 721 to 770, and `has_newer` tells the caller to ask
  // again from 770.
  const cursor = Math.min(after + batch, messages.length)
  return {
    incremental: true,
    messages: messages.slice(after, cursor),
    cursor,
    has_newer: cursor < messages.length,
  }
}

/** What every reply carries whole. */
function standing(world: World, group: HostGroup) {
  // Failed tasks and those of members who have left are kept out of the counts, the work and the
  // alerts; `deliveries` below still shows them.
  const open = group.tasks.filter(
    task => isOpen(task) && task.status !== 'failed' && group.members.includes(task.member),
  )
  const from = ({ member }: HostTask) => ({ member_id: member.id, name: member.name })
  return {
    members: group.members.map(member => {
      const { id, session_id, name, role, color } = member
      // A member whose session has gone is still listed, with these fields undefined.
      const { agent, status, model, effort, sandbox, pending_config } =
        sessionOfMember(world, member)?.state ?? {}
      // Tasks at work are left out, so this is the number still waiting for the member.
      const queued = open.filter(task => task.member === member && !isAtWork(task)).length
      return {
        id,
        session_id,
        name,
        role,
        color,
        agent,
        status,
        model,
        effort,
        sandbox,
        pending_config,
        queued,
      }
    }),
    deliveries: group.tasks
      .filter(({ message }) => message.seq > group.messages.length - recent)
      .map(task => {
        const { message, status, work, wake, replied, error } = task
        return {
          ...from(task),
          message_id: message.id,
          status,
          task_status: work,
          wake,
          replied,
          error,
          recoverable: status === 'failed',
        }
      }),
    work: open.map(task => ({ ...from(task), status: task.work ?? 'queued', turn_id: task.turnId })),
    alerts: open.filter(isAtWork).flatMap(task => {
      // Requests belong to the session, so the task's own turn id is written over the payload to
      // tie each alert to its task. Without a session there are no alerts.
      const session = sessionOfMember(world, task.member)
      return (session ? openRequests(session) : []).map(({ method, payload }) => ({
        ...from(task),
        approval: !payload.questions && !payload.elicitation,
        method,
        payload: { ...payload, turnId: task.turnId },
      }))
    }),
    read_links: group.links.slice(-recent),
    notification_seq: lastMemberSeq(group),
  }
}
