/*
 * Turns group messages into tasks for members and brings the results back. `dispatch` records a
 * task, `enqueue` offers it to the member's session, and `follow` copies the state of open tasks
 * from there, again at each change of the session. A finished turn has its answer posted to the
 * group, and a tool call can add an asset or hand the work to the next member, which dispatches
 * another task. In a task, `status` tells how the message fares in the queue and `work` how its
 * turn goes; `root` ties together the tasks of one round.
 */
import type { GroupMessage } from '../../../src/groups/types'
import type { TimelineItem } from '../../../src/shell/types'
import { groupTools } from '../agents/handing-on'
import { sendNext } from '../agents/work'
import { cancel, take } from '../queue'
import { type HostSession, Refusal, type World } from '../world'
import { addAsset } from './assets'
import { type HostGroup, type HostMember, type HostTask, post, sessionOfMember } from './records'

// Tasks go into the queues of the members' sessions, and the group follows what becomes of them there.

export const isWaiting = ({ status }: HostTask) => ['queued', 'editing', 'failed'].includes(status)
/**
 * Once a task is `sent`, `work` alone decides: when its turn has ended, the task is neither
 * waiting nor at work, and so no longer open.
 */
export const isAtWork = ({ status, work }: HostTask) =>
  status === 'sending' || work === 'working' || work === 'approval'
export const isOpen = (task: HostTask) => isWaiting(task) || isAtWork(task)

/**
 * By default the message starts a round of its own at depth 0. `handOn` passes the root of the
 * earlier task and a depth one greater.
 */
export function dispatch(
  world: World,
  group: HostGroup,
  message: GroupMessage,
  member: HostMember,
  root = message.id,
  depth = 0,
): HostTask {
  const task: HostTask = { message, member, root, depth, status: 'queued' }
  group.tasks.push(task)
  enqueue(world, group, task)
  return task
}

/** A task that its session refuses is kept, and can be recovered. */
export function enqueue(world: World, group: HostGroup, task: HostTask): void {
  const { id, text, attachments, sender_name = '用户' } = task.message
  // As JSON the header stays on one line, even if a name contains a line break.
  const header = JSON.stringify({
    group_id: group.id,
    message_id: id,
    group: group.settings.name,
    sender: sender_name,
  })
  // An attachment without a kind counts as an image.
  const names = (kind: string) =>
    attachments.filter(item => (item.kind ?? 'image') === kind).map(({ name }) => name)
  const body = {
    text: `[Vantle Agent 群聊任务 v2]\n${header}\n群消息内容：\n${text}`,
    images: names('image'),
    files: names('file'),
  }
  try {
    const session = sessionOfMember(world, task.member)
    if (!session) throw new Refusal(404, '成员的会话已不存在')
    // Marked before the session takes the message, so that it doesn't enter the queue without its
    // hold.
    if (isHeld(group, task)) session.heldBack.add(id)
    take(world, session, id, body, { channel: 'group-inbox' })
    // Clears the error of an earlier attempt, which lets the same task be queued again after a
    // failure.
    Object.assign(task, { status: 'queued', error: undefined })
  } catch (error) {
    // Only a refusal becomes a failed task; other errors go on to the caller.
    if (!(error instanceof Refusal)) throw error
    Object.assign(task, { status: 'failed', error: error.message })
  }
  follow(world, group)
}

/**
 * A task is held by the pause of the whole group or of the goal bound to its round, so ending one
 * of them isn't enough while the other lasts.
 */
function isHeld(group: HostGroup, { root }: HostTask): boolean {
  return group.settings.paused || group.goals.some(goal => goal.root_id === root && goal.state === 'paused')
}

/** After the group or a goal has been paused or resumed. */
export function holdQueues(world: World, group: HostGroup): void {
  for (const task of group.tasks.filter(isWaiting)) {
    const session = sessionOfMember(world, task.member)
    if (!session) continue
    // `delete` returns true only if the message was held, so a session is set going just when
    // something was released.
    if (isHeld(group, task)) session.heldBack.add(task.message.id)
    else if (session.heldBack.delete(task.message.id)) sendNext(world, session)
  }
}

/** Of these tasks, those that no agent has begun. */
export function cancelWaiting(world: World, tasks: HostTask[]): void {
  for (const task of tasks.filter(isWaiting)) {
    const session = sessionOfMember(world, task.member)
    if (session && task.status !== 'failed') cancel(world, session, task.message.id)
    // Dropping `wake` also ends a pending wait, so no reminder follows for a cancelled task.
    Object.assign(task, { status: 'cancelled', wake: undefined })
  }
}

/**
 * The sessions that already carry a callback for a group. Without it, each pass of `follow` would
 * add another.
 */
const watched = new WeakMap<HostGroup, Set<HostSession>>()

/** Brings the open tasks up to date, now and at each change of their sessions. */
function follow(world: World, group: HostGroup): void {
  // Ends the following of a dissolved group: callbacks left in the sessions still fire, but do
  // nothing and aren't renewed.
  if (world.groups.get(group.id) !== group) return
  const sessions = watched.get(group) ?? new Set()
  watched.set(group, sessions)
  // Tool calls can push new tasks while this loop runs, and the loop reaches those as well.
  for (const task of group.tasks) {
    if (!isOpen(task) || task.status === 'failed') continue
    const session = sessionOfMember(world, task.member)
    if (!session) continue
    catchUp(world, group, task, session)
    if (sessions.has(session)) continue
    sessions.add(session)
    session.waiting.add(() => {
      // Unmarked first, so that the next pass registers again; otherwise the session would be
      // followed for one change only.
      sessions.delete(session)
      queueMicrotask(() => follow(world, group)) // the session is in the middle of its change
    })
  }
  // Runs after the loop above, so that it sees the fresh states. A failed task still counts as
  // open, since it can be recovered, and the one waiting for it goes on waiting.
  for (const task of group.tasks) {
    if (task.wake?.state === 'pending' && task.awaits && !isOpen(task.awaits)) remind(world, group, task)
  }
}

function catchUp(world: World, group: HostGroup, task: HostTask, session: HostSession): void {
  const { id } = task.message
  // If the session doesn't know the message, the last known status stays. Before `sent` there is
  // no turn to read.
  task.status = session.messages.get(id)?.status ?? task.status
  if (task.status !== 'sent') return
  task.turnId ??= session.items.get(`user-${id}`)?.turnId
  const items = [...session.items.values()].filter(item => item.turnId === task.turnId && item.completed)
  // Tools are handled before the end of the turn is looked for, so a hand-on takes effect while
  // the agent is still working. Calls that aren't complete wait for a later pass.
  for (const item of items) if (item.server === groupTools) useTool(world, group, task, item)

  // The two events carry the turn's id in different places, hence both are tried.
  const end = session.events.findLast(
    ({ method, payload }) =>
      (method === 'turn/completed' || method === 'connection/closed') &&
      (payload.turn?.id ?? payload.turnId) === task.turnId,
  )
  if (!end) {
    task.work = session.requests.length ? 'approval' : 'working'
    return
  }
  // A closed connection brings no turn, so the work counts as failed and the error comes from the
  // event's own message.
  task.work = end.payload.turn?.status ?? 'failed'
  task.error = end.payload.turn?.error?.message ?? end.payload.message
  const answer = items.findLast(({ type, phase }) => type === 'agentMessage' && phase !== 'commentary')
  // Only a completed turn with an answer is posted, and only while the member still belongs to the
  // group.
  if (task.work !== 'completed' || !answer || !group.members.includes(task.member)) return
  const { seq } = post(world, group, task.member, { text: answer.text, reply_to: id })
  // Pairs the posted message with the session event that ended the turn.
  group.links.push({ seq, session_id: session.state.id, event_seq: end.seq })
  task.replied = true
}

function useTool(world: World, group: HostGroup, task: HostTask, call: TimelineItem): void {
  if (group.done.has(call.id)) return
  // Noted before the call is carried out, because handing on leads back into `follow`, which would
  // otherwise carry it out again.
  group.done.add(call.id)
  const { title = '', text } = call.arguments as { title?: string; text: string }
  try {
    if (call.tool === 'hand_on') handOn(world, group, task, text)
    else addAsset(world, group, { id: crypto.randomUUID(), title, text }, task.member)
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    // The refusal is shown to the group as a notification, and the following of other tasks goes
    // on.
    post(world, group, task.member, { kind: 'notification', text: error.message, reply_to: task.message.id })
  }
}

/** To the next member in the list. */
function handOn(world: World, group: HostGroup, task: HostTask, text: string): void {
  const { members, settings } = group
  // Wraps round: of three members, the last at index 2 hands on to index 0. A member who has left
  // gives -1 and so also the first. In an empty group the result is undefined, which is refused
  // below.
  const next = members[(members.indexOf(task.member) + 1) % members.length]
  if (!next || next === task.member) throw new Refusal(409, '群里没有其他成员可以接手')
  // Both limits refuse on being reached: with `max_dispatches` 5, five tasks may be handed on in a
  // round and the sixth is refused. `unlimited` lifts both.
  const tooMany =
    roundUse(group, task.root).used >= settings.max_dispatches || task.depth >= settings.max_depth
  if (tooMany && !settings.unlimited) throw new Refusal(409, '本轮自动转派已达上限，请发起新一轮')
  const message = post(world, group, task.member, {
    text: `@${next.name} ${text}`,
    reply_to: task.message.id,
  })
  task.wake = { kind: 'resume', state: 'pending', reason: 'children_running' }
  task.awaits = dispatch(world, group, message, next, task.root, task.depth + 1)
}

function remind(world: World, group: HostGroup, task: HostTask): void {
  const { member, work } = task.awaits!
  // Either state ends `pending`, so the reminder is given once. Work that failed or was cancelled
  // makes the wait obsolete, without a message.
  task.wake = { kind: 'resume', state: work === 'completed' ? 'sent' : 'obsolete' }
  if (work !== 'completed') return
  post(world, group, member, { kind: 'notification', text: `@${task.member.name} 你等待的任务已经完成。` })
}

export function roundUse({ tasks }: HostGroup, root: string) {
  // Depth 0 is what the round began with and doesn't use up the limit.
  const handedOn = tasks.filter(task => task.root === root && task.depth > 0)
  return { used: handedOn.length, depth: Math.max(0, ...handedOn.map(({ depth }) => depth)) }
}

/** The messages with which the user has begun a round, oldest first. */
export function rounds({ tasks }: HostGroup): GroupMessage[] {
  // A message sent to three members makes three tasks that share one message object, which the set
  // reduces to one round.
  return [...new Set(tasks.filter(({ message, root }) => message.id === root).map(({ message }) => message))]
}
