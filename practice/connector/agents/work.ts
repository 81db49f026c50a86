import { isHeld } from '../../../src/agent-config/effective-settings'
import { groupTaskDisplay } from '../../../src/conversation/messages/message-text'
import { pause } from '../../../src/shell/pause'
import type { ContentPart, MessageBody, QueueEntry } from '../../../src/shell/types'
import { emit, sessionTime } from '../events'
import { reportGoal } from '../runtime/goal'
import { type HostSession, update, type World } from '../world'
import { chooseScript } from './scripts'
import { AgentFailure, Disconnection, type Script, turnSteps } from './turn'

// An agent at work: it takes a message, plays its script, and takes the next.

export function isFree({ run, state }: HostSession): boolean {
  const busy = state.status === 'running' || state.status === 'approval'
  return (
    !run && !busy && !state.manually_stopped && state.status !== 'archived' && state.status !== 'deleting'
  )
}

/** No turn begins with settings that the user has replaced. */
export const awaitsSettings = ({ state }: HostSession) => isHeld(state.pending_config)

export const isCutOff = ({ state }: HostSession) =>
  state.status === 'disconnected' || state.status === 'starting'

/** Hands the first waiting message to an agent that has nothing to do. One that is being edited lets others pass. */
export function sendNext(world: World, session: HostSession): void {
  const row = session.queue.find(row => row.status === 'queued' && !session.heldBack.has(row.id))
  if (!row || !isFree(session)) return
  if (isCutOff(session)) {
    void reconnect(world, session)
    return
  }
  if (awaitsSettings(session)) return
  session.queue = session.queue.map(other => (other === row ? { ...row, status: 'sending' } : other))
  session.messages.set(row.id, { ...session.messages.get(row.id)!, status: 'sending' })
  startTurn(world, session, row)
}

const connecting = new WeakSet<HostSession>()

async function reconnect(world: World, session: HostSession): Promise<void> {
  if (connecting.has(session)) return
  connecting.add(session)
  update(session, { lifecycle_busy: true })
  await pause(2_500 / world.speed)
  connecting.delete(session)
  update(session, { lifecycle_busy: false })
  emit(world, session, 'session/ready')
  sendNext(world, session)
}

/** Gives a message to the session's agent, which works on it until its script ends. */
export function startTurn(world: World, session: HostSession, row: QueueEntry): void {
  // The header of a group's task is no part of what the agent is asked.
  const body = { ...row.body, text: groupTaskDisplay(row.body.text)?.text ?? row.body.text }
  void work(world, session, body, turn => {
    deliver(world, session, row)
    if (turn.agent !== 'claude') searchSettings(world, session, body)
    if (body.goal) turn.setGoal(body.text)
    return chooseScript(body)(turn)
  })
}

/** Lets an agent that has nothing to do go to work without a message. */
export function startOwnTurn(world: World, session: HostSession, script: Script): void {
  if (isFree(session)) void work(world, session, { text: '', images: [] }, script)
}

async function work(world: World, session: HostSession, message: MessageBody, script: Script) {
  session.run = { turnId: world.id('turn'), stop: new AbortController(), added: [] }
  const { turnId, stop, added } = session.run
  const turn = turnSteps(world, session, turnId, message, stop.signal)
  const ending = { status: 'completed', error: undefined as { message: string } | undefined }
  let started: number | undefined
  try {
    await turn.pause(250)
    started = sessionTime(world, session)
    const { thread_id: threadId } = session.state
    emit(world, session, 'turn/started', { threadId, turn: { id: turnId, startedAt: started } })
    if (session.goal?.status === 'active') reportGoal(world, session)
    await script(turn)
    if (added.length)
      await turn.say(`补充的要求也收到了：${added.map(text => `「${text}」`).join('、')}，已一并处理。`)
  } catch (error) {
    if (error instanceof Disconnection) {
      session.run = null
      emit(world, session, 'connection/closed', { message: error.message, turnId })
      return
    }
    ending.status = stop.signal.aborted ? 'interrupted' : 'failed'
    if (!stop.signal.aborted) ending.error = { message: (error as Error).message }
    if (!stop.signal.aborted && !(error instanceof AgentFailure)) console.error(error) // a slip in the script itself
  }
  session.run = null
  endTurn(world, session, turnId, { ...ending, startedAt: started })
}

/** Ends a turn, and everything that was still under way in it. */
export function endTurn(world: World, session: HostSession, turnId: string | undefined, turn: object): void {
  for (const item of session.items.values()) {
    if (item.turnId !== turnId || item.completed) continue
    emit(world, session, 'item/completed', { item: { ...item, status: 'failed' }, turnId })
  }
  const { thread_id: threadId } = session.state
  emit(world, session, 'turn/completed', {
    threadId,
    turn: { id: turnId, completedAt: sessionTime(world, session), ...turn },
  })
  if (session.goal?.status === 'active') reportGoal(world, session)
  sendNext(world, session)
}

function searchSettings(world: World, session: HostSession, { web_search_mode }: MessageBody): void {
  const catalog = web_search_mode === 'off' ? 'disabled' : 'live'
  const reason = catalog === 'live' ? 'Agent 可以搜索网页' : '本轮不使用网页搜索'
  const { thread_id: threadId } = session.state
  emit(world, session, 'session/search-settings', { protocol: 1, threadId, catalog, reason })
}

/** The agent has the message: it leaves the queue and stands in the conversation. */
export function deliver(world: World, session: HostSession, { id, body }: QueueEntry): void {
  session.queue = session.queue.filter(row => row.id !== id)
  session.messages.set(id, { ...session.messages.get(id)!, status: 'sent', shown: true })
  emit(world, session, 'queue/sent', { id })
  const item = {
    id: `user-${id}`,
    type: 'userMessage',
    clientId: id,
    content: content(world, body),
    goal: body.goal,
    sharedAuthor: session.messages.get(id)?.guest?.name,
  }
  emit(world, session, 'item/completed', { item, turnId: session.state.turn_id })
}

function content(world: World, body: MessageBody): ContentPart[] {
  const { text, images, files = [], skills = [], links = [] } = body
  const ownName = (path: string) => world.uploads.get(path)?.name ?? path
  return [
    { type: 'text', text },
    ...images.map(path => ({ type: 'localImage' as const, path })),
    ...files.map(path => ({ type: 'mention' as const, path, name: ownName(path) })),
    ...skills.map(skill => ({ type: 'skill' as const, ...skill })),
    ...links.map(text => ({ type: 'text' as const, text })),
  ]
}
