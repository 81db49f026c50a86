/*
 * Builds the object through which a script acts during one turn. Most steps open an item with
 * start, may stream deltas into it, and close it with complete; tell sends each of these as an
 * event that carries the thread and turn ids. Pacing goes through wait, which also stops the
 * script once the signal is aborted. Steps that need the user go through request and resume with
 * the answer.
 */
import { pause } from '../../../src/shell/pause'
import type {
  Elicitation,
  MessageBody,
  PendingRequest,
  RequestQuestion,
  RequestResponse,
  TimelineItem,
} from '../../../src/shell/types'
import { emit, rewind, spendTokens } from '../events'
import { ask } from '../requests'
import { reportGoal } from '../runtime/goal'
import { type HostSession, projectPath, type World } from '../world'

/** What an agent does with one message. */
export type Script = (turn: Turn) => Promise<void>

/** The hands of a scripted agent. Each step takes its time, and ends the script when the user interrupts. */
export type Turn = ReturnType<typeof turnSteps>

/** The turn ends badly. */
export class AgentFailure extends Error {}

/** The connection to the agent is gone, and the turn with it. */
export class Disconnection extends Error {}

/**
 * Binds the steps to one session, turn and abort signal; work makes a new set for each turn. The
 * thread id, `agent` and `planning` are read once here, so a script does not see later changes to
 * them.
 */
export function turnSteps(
  world: World,
  session: HostSession,
  turnId: string,
  message: MessageBody,
  signal: AbortSignal,
) {
  const { thread_id: threadId } = session.state
  // The payload is spread last, so a threadId or turnId of its own would win.
  const tell = (method: string, payload: object = {}) =>
    emit(world, session, method, { threadId, turnId, ...payload })

  async function wait(ms: number): Promise<void> {
    // Needed before the branch below: while `ago` is used up nothing pauses on the signal, and an
    // interrupted script would run on.
    signal.throwIfAborted()
    // `ago` counts seconds that the session lies in the past, and a wait uses them up instead of
    // real time. With ago = 10, a wait of 2,500 ms leaves 7.5 and returns at once; with ago = 1 it
    // leaves 0, and the remainder is not waited for.
    if (session.ago > 0) session.ago = Math.max(0, session.ago - ms / 1_000)
    else await pause(ms / world.speed, signal)
  }

  function start(type: TimelineItem['type'], fields: Partial<TimelineItem> = {}): TimelineItem {
    const item = { id: world.id('item'), type, ...fields }
    tell('item/started', { item })
    return item
  }

  // The item from start is not changed: a merged copy goes out, so a command keeps its `command`
  // and gains its `exitCode`.
  function complete(item: TimelineItem, fields: Partial<TimelineItem> = {}): void {
    tell('item/completed', { item: { ...item, ...fields } })
  }

  /** Lets a text grow as an agent writes it. */
  async function stream(item: TimelineItem, method: string, text: string): Promise<void> {
    // The u flag counts whole code points, so no surrogate pair is split between deltas. 20
    // characters go out as 9, 9 and 2; an empty text matches nothing and sends no delta.
    for (const delta of text.match(/[\s\S]{1,9}/gu) ?? []) {
      tell(method, { itemId: item.id, delta })
      await wait(35)
    }
  }

  async function request(method: string, payload: Omit<PendingRequest['payload'], 'requestId'>) {
    // The user answers in the present, so whatever is left of the past is dropped and later waits
    // take real time.
    session.ago = 0
    return ask(world, session, method, payload, signal)
  }

  return {
    world,
    session,
    message,
    agent: session.state.agent,
    planning: session.state.collaboration_mode === 'plan',
    disk: world.disk,
    projectPath: projectPath(world, session.state.id),
    tell,
    start,
    complete,
    pause: wait,

    // An interruption while the text streams throws before complete is reached; endTurn then
    // closes the open item as failed.
    async say(text: string, phase?: 'commentary'): Promise<void> {
      const item = start('agentMessage', { text: '', phase })
      await stream(item, 'item/agentMessage/delta', text)
      complete(item, { text })
      spendTokens(world, session, text.length * 2)
    },

    async think(text: string): Promise<void> {
      const item = start('reasoning', { summary: [] })
      await stream(item, 'item/reasoning/summaryTextDelta', text)
      complete(item, { summary: [text] })
      spendTokens(world, session, text.length * 3)
    },

    /** Proposes a plan, which the user can have carried out. */
    async propose(text: string): Promise<void> {
      const item = start('plan', { text: '' })
      await stream(item, 'item/plan/delta', text)
      complete(item, { text })
    },

    /** Runs a command whose output comes line by line. */
    async run(command: string, lines: string[], { exitCode = 0, each = 220 } = {}): Promise<void> {
      const item = start('commandExecution', { command, status: 'inProgress' })
      await wait(500)
      for (const line of lines) {
        tell('item/commandExecution/outputDelta', { itemId: item.id, delta: `${line}\n` })
        await wait(each)
      }
      // A failed command does not throw: exit code 134 only marks the item, and the script must
      // throw by itself if the turn is to fail.
      const status = exitCode ? 'failed' : 'completed'
      complete(item, { aggregatedOutput: `${lines.join('\n')}\n`, exitCode, status })
      spendTokens(world, session, 600)
    },

    // Only reports the changes; nothing is written to `disk` here.
    async edit(changes: { path: string; diff: string }[]): Promise<void> {
      const item = start('fileChange', { changes, status: 'inProgress' })
      await wait(700)
      complete(item, { status: 'completed' })
    },

    async search(query: string): Promise<void> {
      const item = start('webSearch', { query })
      await wait(1_600)
      complete(item, { action: { type: 'search', query } })
      spendTokens(world, session, 1_800)
    },

    async useTool(server: string, tool: string, input: unknown, result: unknown): Promise<void> {
      const item = start('mcpToolCall', { server, tool, arguments: input, status: 'inProgress' })
      await wait(900)
      complete(item, { result, status: 'completed' })
    },

    /** Steps that are done, then one at work, then the others. */
    steps(names: string[], done: number, explanation?: string): void {
      // With five names and done = 1, the first is completed, the second in progress and three
      // pending. When done equals the number of names, all are completed.
      const status = (index: number) =>
        index < done ? 'completed' : index === done ? 'in_progress' : 'pending'
      const plan = names.map((step, index) => ({ step, status: status(index) }))
      tell('turn/plan/updated', { explanation, plan })
    },

    setGoal(objective: string): void {
      reportGoal(world, session, { objective, status: 'active', timeUsedSeconds: 0 })
    },

    /** Asks for leave. A refusal that also interrupts ends the turn. */
    async approve(reason: string, subject: { command: string } | { changes: unknown }): Promise<boolean> {
      const kind = 'command' in subject ? 'commandExecution' : 'fileChange'
      const { decision } = await request(`item/${kind}/requestApproval`, { reason, ...subject })
      if (decision === 'cancel') session.run?.stop.abort()
      // Without this check a cancel would return true, because only 'decline' counts as a refusal
      // below.
      signal.throwIfAborted()
      return decision !== 'decline'
    },

    async question(questions: RequestQuestion[], description?: string): Promise<Record<string, string>> {
      const { answers = {} } = await request('item/tool/requestUserInput', { questions, description })
      // Only the first answer to each question is kept, and a question left unanswered yields an
      // empty string.
      return Object.fromEntries(questions.map(({ id }) => [id, answers[id]?.answers[0] ?? '']))
    },

    form(elicitation: Elicitation): Promise<RequestResponse> {
      return request('mcpServer/elicitation/request', { elicitation })
    },

    /** Takes the latest earlier message back, with everything that came after it. */
    takeBack(): void {
      // Messages of the current turn are left out, or the script would take back the very message
      // that started it.
      const earlier = [...session.items.values()].filter(
        item => item.type === 'userMessage' && item.turnId !== turnId,
      )
      const latest = earlier.at(-1)
      if (latest) rewind(world, session, latest.id)
    },
  }
}
