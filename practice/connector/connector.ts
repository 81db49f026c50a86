import type { PendingRequest, ProjectRecord, SessionState, TimelineItem } from '../../src/shell/types'

export interface HostRequest {
  method: string
  /** With its query, without any prefix. */
  path: string
  body?: unknown
  signal?: AbortSignal
}

export interface HostReply {
  status: number
  body: unknown
}

/** A session of a small world: what is left out is filled in. */
export interface SessionSeed extends Partial<SessionState> {
  id: string
  items?: Partial<TimelineItem>[]
  requests?: PendingRequest[]
  /** Texts that wait in the queue. */
  queue?: string[]
}

export interface ConnectorOptions {
  /** Without sessions the host shows its demonstration world. */
  sessions?: SessionSeed[]
  projects?: ProjectRecord[]
  /** How many times faster than life the agents work. */
  speed?: number
  /** Milliseconds. */
  now?: () => number
  id?: (kind: string) => string
  /** The history revision that all sessions begin with. */
  revision?: number
}
