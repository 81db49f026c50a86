import type { ConnectorOptions, HostReply, HostRequest } from './connector/connector'

/** The connector as a test meets it: every fault can be made on purpose. A call reads 'POST /sessions/s1/queue'. */
export interface PracticeHost {
  handle(request: HostRequest): Promise<HostReply>
  /** All requests that arrived. */
  requests: { call: string; query: string; body: unknown }[]
  /** While true, no request arrives and none is answered. */
  offline: boolean
  /** Does what the calls ask, but keeps the replies until the returned function is called. */
  hold(call: string): () => void
  /** Answers the next such call later. */
  delay(call: string, ms: number): void
  /** Refuses the next such call (or the next `times`) and does nothing of it. */
  fail(call: string, status: number, detail?: string, times?: number): void
  /** Does what the next such call asks; the reply gets lost on the way. */
  loseReply(call: string): void
  /** Lets an event happen in a session. */
  push(sid: string, method: string, payload?: object): void
  /** Waits until so many such calls have arrived since the start. */
  received(call: string, count?: number): Promise<void>
  /** What the session's agent got and will get, in this order. */
  queuedTexts(sid: string): string[]
}

export function startHost(_options: ConnectorOptions = {}): PracticeHost {
  throw new Error('not built yet')
}
