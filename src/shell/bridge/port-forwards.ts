import type { Empty, Json } from './json'

export interface PortForwardForm {
  name: string
  /** As the server sees it. */
  remoteHost: string
  remotePort: number
  /** On 127.0.0.1. 0 takes any free port. */
  localPort: number
  /** Goes on while the app is in the background. */
  background: boolean
  https: boolean
}

export interface PortForwardRule extends PortForwardForm {
  id: string
  /** The user wants it on. */
  enabled: boolean
  state: 'stopped' | 'connecting' | 'reconnecting' | 'listening' | 'paused' | 'failed' | 'expired'
  boundPort?: number
  /** Empty until a local port is known. */
  url: string
  error: string
  /** Of a temporary rule, in milliseconds. */
  expiresAt?: number
}

export interface PortForwardReply {
  rules: PortForwardRule[]
  test?: { message: string }
  createdId?: string
}

export interface PortForwardBodies {
  list: Empty
  /** An empty id makes a new rule. */
  save: PortForwardForm & { id: string }
  temporary: PortForwardForm
  start: { id: string }
  stop: { id: string }
  test: { id: string }
  /** A temporary rule becomes a lasting one. */
  promote: { id: string }
  delete: { id: string }
}

export type PortForwardAction = keyof PortForwardBodies

export interface PortForwardCalls {
  portForward(
    profile: string,
    action: PortForwardAction,
    body: Json<PortForwardBodies[PortForwardAction]>,
  ): PortForwardReply
}
