/*
 * Leads an MCP server through its sign-in: starting stores an attempt under the server's name, and
 * a matching callback turns that attempt into an entry in the authorized set. Both live in the
 * project, and serverStatus reads the same set, so a finished or cleared sign-in shows in the
 * server list at once.
 */
import type { McpAuthResult, McpAuthState } from '../../../src/agent-config/mcp/records'
import { Refusal } from '../world'
import { mcpHabits } from '../worlds/claude/mcp'
import { authorizationAddress, callbackAddress } from './authorization-page'
import { type ClaudeCall, claudeAnswers } from './claude-calls'
import { namedServer, serverStatus } from './mcp'

export const mcpAuthAnswers = claudeAnswers({
  'mcp-auth-state': authState,

  'mcp-authenticate': call => {
    const { world, project, body } = call
    const { name } = namedServer(call)
    if (!mcpHabits.get(name)?.oauth) throw new Refusal(400, '这个服务不需要认证')
    const callbackState = world.id('state')
    const redirectUri = body.redirect_uri ?? `${world.origin}/practice/callback`
    // Starting again gives up the earlier authorization, so an enabled, working server reports
    // needs-auth until the callback arrives. The new attempt also replaces an open one under that
    // name, whose id then no longer fits.
    project.mcp.authorized.delete(name)
    project.mcp.attempts.set(name, {
      phase: 'waiting',
      attemptId: world.id('attempt'),
      authUrl: authorizationAddress(world.origin, callbackState),
      callbackExpected: true,
      callbackState,
      redirectUri,
    })
    return authState(call)
  },

  'mcp-auth-callback': ({ project: { mcp }, body }): McpAuthResult => {
    const attempt = mcp.attempts.get(body.name)
    // Covers an attempt that was finished as well as one that a newer start has replaced.
    if (!attempt || attempt.attemptId !== body.attempt_id)
      throw new Refusal(409, '这次授权已经结束，请重新开始认证')
    // The address must equal the one built from the stored redirect and state. A wrong one leaves
    // the attempt open, so the user can paste again.
    if (body.callback_url !== callbackAddress(attempt.redirectUri!, attempt.callbackState!))
      throw new Refusal(400, '回调地址不属于这次授权，请复制地址栏里的完整地址')
    // An attempt serves once: sending the same callback again finds nothing and gets 409.
    mcp.attempts.delete(body.name)
    mcp.authorized.add(body.name)
    return { reconnectRequired: false }
  },

  'mcp-auth-clear': (call): McpAuthResult => ({
    reconnectRequired: call.project.mcp.authorized.delete(namedServer(call).name),
  }),
})

function authState(call: ClaudeCall): McpAuthState {
  const { mcp } = call.project
  const server = namedServer(call)
  // With no attempt open, auth is undefined and the status alone tells how things stand.
  return { status: serverStatus(mcp, server), auth: mcp.attempts.get(server.name) }
}
