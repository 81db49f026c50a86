export interface McpServerStatus {
  name: string
  status: 'connected' | 'pending' | 'failed' | 'disabled' | 'needs-auth' | (string & {})
  serverInfo?: { version?: string }
  tools?: { name: string }[]
  authSupported?: boolean
  /** Defined for this session alone, and so to be edited here. */
  managed?: boolean
}

export interface McpServerList {
  servers?: McpServerStatus[]
}

/** The host's authorization that is under way for a server. */
export interface McpAuthAttempt {
  /** Anything but "waiting" means that the host does not know the outcome. */
  phase: string
  attemptId: string
  authUrl?: string
  /** The browser's last address must be handed to the host. */
  callbackExpected?: boolean
  callbackState?: string
  redirectUri?: string
}

export interface McpAuthState {
  status?: McpServerStatus['status']
  auth?: McpAuthAttempt
}

export interface McpAuthResult {
  reconnectRequired?: boolean
}

export type McpScope = 'local' | 'project' | 'user'

export interface NativeMcpList {
  revision: string
  entries?: string[]
}

export interface NativeMcpEntry {
  revision: string
  config: unknown
}
