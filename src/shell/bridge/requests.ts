import type { Json } from './json'

// Requests to a server's connector. The native part knows where it is, and adds its token.

export type Method = 'GET' | 'POST' | 'PUT' | 'DELETE' | 'PATCH'

/** Follows "VANTLE_REQUEST_ERROR:" in the error text of a call, as JSON. */
export interface RequestErrorDetails {
  status?: number
  contentType?: string | null
  exception?: string
  message?: string
}

export interface HostSharingConfig {
  localUrl: string
  servicePort: number
  /** Empty while sharing is local only. */
  publicUrl: string
  /** 1: the host takes `expected_public_url`. */
  configProtocol?: number
}

export interface HostSharingChange {
  public_url: string
  expected_public_url?: string
}

export interface RequestCalls {
  /** The body is "{}" where there is none. */
  requestForProfile(profile: string, method: Method, path: string, body: string): unknown
  /** The older form, for the active server. */
  request(method: Method, path: string, body: string): unknown
  modelGateway(profile: string, method: Method, path: string, body: string): unknown
  renameRemote(profile: string, kind: 'projects' | 'sessions', id: string, name: string): unknown
  /** Without a session the rows of GET /tmux; with one it stops that session. */
  agentSessionRequest(profile: string, sid: string): unknown
  sharingConfig(profile: string, method: 'GET' | 'PUT', body: Json<HostSharingChange>): HostSharingConfig
}

export interface RequestCommands {
  cancelRequest(requestId: string): void
  /** "get" gives the kept text or "". "set" gives "ok"; an empty value forgets. */
  shareToken(profile: string, share: string, operation: 'get' | 'set', value: string): string
}
