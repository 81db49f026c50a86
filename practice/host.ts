import { pause } from '../src/shell/pause'
import { endTurn, sendNext } from './connector/agents/work'
import {
  type ConnectorOptions,
  createConnector,
  type HostReply,
  type HostRequest,
  unreachable,
} from './connector/connector'
import { emit, rewind } from './connector/events'
import { type HostSession, sessionOf, update, type World } from './connector/world'

/** The connector as a test meets it: every fault can be made on purpose. A call reads 'POST /sessions/s1/queue'. */
export interface PracticeHost {
  handle(request: HostRequest): Promise<HostReply>
  /** All requests that arrived. */
  requests: SeenRequest[]
  /** While true, no request arrives and none is answered. */
  offline: boolean
  /** While true, a train's network answers in the host's place, with the page on which it asks for consent. */
  portal: boolean
  /** Does what the calls ask (or the next `times` of them), but keeps the replies until the returned function is called. */
  hold(call: string, times?: number): () => void
  /** Whether the replies to a call are kept at the moment. */
  holds(call: string): boolean
  /** Answers the next such call later. */
  delay(call: string, ms: number): void
  /** Refuses the next such call (or the next `times`) and does nothing of it. Bytes are a website's page. */
  fail(call: string, status: number, detail?: string | Uint8Array, times?: number): void
  /** Answers the next such call with this, and does nothing of it. */
  answer(call: string, body: object): void
  /** Does what the next such call asks; the reply gets lost on the way. */
  loseReply(call: string): void
  /** Waits until so many such calls have arrived since the start. */
  received(call: string, count?: number): Promise<void>
  /** Lets an event happen in a session. */
  push(sid: string, method: string, payload?: object): void
  /** Ends the turn of a session that runs without a script. The next message in its queue begins another. */
  endTurn(sid: string, status?: 'completed' | 'interrupted' | 'failed'): void
  /** Takes an item and all later ones back, which begins a new revision of the history. */
  rewind(sid: string, itemId: string): void
  /** Forgets a session's events: whoever wants to read on must read the history again. */
  forgetEvents(sid: string): void
  /** What the session's agent got and will get, in this order. */
  queuedTexts(sid: string): string[]
  /** The record itself, for whatever else a test wants to see or change. */
  session(sid: string): HostSession
  /** Changes fields of a session's record, as any event may. */
  change(sid: string, fields: Partial<HostSession['state']>): void
  world: World
}

export interface SeenRequest {
  call: string
  query: URLSearchParams
  // biome-ignore lint/suspicious/noExplicitAny: a test knows the body it looks at
  body: any
}

interface Fault {
  call: string
  times: number
  /** Comes before the host does anything. */
  refusal?: HostReply
  /** Comes after it: settles when the reply may go. */
  reply?(signal?: AbortSignal): Promise<void>
}

/** A host of a test's own. Its agents work a hundred times faster than life, and its ids count up. */
export function startHost(options: ConnectorOptions = {}): PracticeHost {
  const counts = new Map<string, number>()
  const id = (kind: string) => {
    counts.set(kind, (counts.get(kind) ?? 0) + 1)
    return `${kind}-${counts.get(kind)}`
  }
  const connector = createConnector({ speed: 100, id, ...options })
  const { world } = connector
  const faults: Fault[] = []
  const requests: SeenRequest[] = []
  const arrivals = new Set<() => void>()
  const session = (sid: string) => sessionOf(world, sid)

  function nextFault(call: string): Fault | undefined {
    const fault = faults.find(fault => fault.call === call && fault.times > 0)
    if (fault) fault.times--
    return fault
  }

  const host: PracticeHost = {
    world,
    requests,
    offline: false,
    portal: false,
    session,

    async handle(request) {
      if (host.offline) throw unreachable()
      if (host.portal) return { status: 200, body: new TextEncoder().encode('<h1>WLAN</h1>') }
      const [path, query] = request.path.split('?')
      const call = `${request.method} ${path}`
      const fault = nextFault(call)
      requests.push({ call, query: new URLSearchParams(query), body: request.body })
      for (const arrived of arrivals) arrived()
      if (fault?.refusal) return fault.refusal
      const reply = await connector.handle(request)
      await fault?.reply?.(request.signal)
      if (host.offline) throw unreachable()
      return reply
    },

    hold(call, times = Number.POSITIVE_INFINITY) {
      let release = () => {}
      const released = new Promise<void>(resolve => {
        release = resolve
      })
      const reply = (signal?: AbortSignal) =>
        new Promise<void>((resolve, reject) => {
          signal?.addEventListener('abort', () => reject(signal.reason), { once: true })
          void released.then(resolve)
        })
      const fault: Fault = { call, times, reply }
      faults.push(fault)
      return () => {
        fault.times = 0
        release()
      }
    },
    holds: call => faults.some(fault => fault.call === call && fault.times === Number.POSITIVE_INFINITY),
    delay(call, ms) {
      faults.push({ call, times: 1, reply: signal => pause(ms, signal) })
    },
    fail(call, status, detail, times = 1) {
      const body = detail instanceof Uint8Array ? detail : { detail }
      faults.push({ call, times, refusal: { status, body } })
    },
    answer(call, body) {
      faults.push({ call, times: 1, refusal: { status: 200, body } })
    },
    loseReply(call) {
      faults.push({ call, times: 1, reply: () => Promise.reject(unreachable()) })
    },

    received(call, count = 1) {
      return new Promise(resolve => {
        const look = () => {
          if (requests.filter(request => request.call === call).length < count) return
          arrivals.delete(look)
          resolve()
        }
        arrivals.add(look)
        look()
      })
    },

    push(sid, method, payload) {
      emit(world, session(sid), method, payload)
      sendNext(world, session(sid))
    },
    endTurn(sid, status = 'completed') {
      endTurn(world, session(sid), session(sid).state.turn_id, { status })
    },
    rewind(sid, itemId) {
      rewind(world, session(sid), itemId)
    },
    forgetEvents(sid) {
      const { seq } = session(sid)
      Object.assign(session(sid), { events: [], forgotten: seq })
    },
    change(sid, fields) {
      update(session(sid), fields)
    },
    queuedTexts(sid) {
      const { events, messages, queue } = session(sid)
      const sent = events.filter(({ method }) => method === 'queue/sent')
      return [
        ...sent.map(({ payload }) => messages.get(payload.id)?.body.text ?? ''),
        ...queue.map(row => row.body.text),
      ]
    },
  }
  return host
}
