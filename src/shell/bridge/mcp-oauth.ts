import type { Json } from './json'

/** An authorization that the native part keeps over the trip through the browser. Empty where there is none. */
export interface McpOAuthRecovery {
  attempt?: string
  profile?: string
  session?: string
  /** The MCP server's. */
  name?: string
  /** "submitted": the host has got the callback, which must not be sent again. */
  delivery?: string
}

export interface McpOAuthBodies {
  /** Answers with an `McpOAuthRecovery`. */
  pending: { profile: string }
  /** POST /sessions/<session>/<action>. Answers with the host's reply. */
  request: { profile: string; session: string; action: string; body: object }
  open: {
    profile: string
    session: string
    name: string
    attempt: string
    url: string
    state?: string
    redirectUri?: string
  }
  /** Hands the callback to the host, and answers with its reply. */
  submit: { profile: string; attempt: string }
  finish: { profile: string; attempt: string }
}

export type McpOAuthAction = keyof McpOAuthBodies

export interface McpOAuthCalls {
  mcpOAuth(action: McpOAuthAction, body: Json<McpOAuthBodies[McpOAuthAction]>): unknown
}
