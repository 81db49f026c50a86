/*
 * Sends one setup action to a host through the native transport and evens out the reply, so that
 * views can map over its lists. The parts of a reply are independent: one that is absent stays
 * absent, while the list fields of one that came go through `listOf`.
 */
import { listOf } from '../../shell/border'
import type { RemoteSetupReply, SetupAction, SetupBody } from '../../shell/bridge'
import { nativeCall } from '../../shell/transport'

/** Asks a host, past the workspace's run. A report that comes has all its lists. */
export async function askHost<Action extends SetupAction>(
  id: string,
  action: Action,
  body: SetupBody<Action>,
): Promise<RemoteSetupReply> {
  // A nullish answer counts as a failed one, which gives the destructuring below an object to work
  // on. A rejected call isn't caught here and reaches the caller.
  const reply = (await nativeCall('remoteSetup', id, action, JSON.stringify(body))) ?? { ok: false }
  const { docker, composeDetail, composeDocument, performance, managementJobs, toolResults } = reply
  return {
    ...reply,
    logs: listOf(reply.logs),
    toolResults: Array.isArray(toolResults) ? toolResults : undefined,
    managementJobs: managementJobs && listOf(managementJobs),
    docker:
      docker &&
      withLists({ ...docker, status: docker.status ?? {} }, 'containers', 'projects', 'requirements'),
    composeDetail: composeDetail && withLists(composeDetail, 'files', 'services', 'containers'),
    // Without its text it would be saved empty.
    composeDocument: typeof composeDocument?.content === 'string' ? composeDocument : undefined,
    performance: performance && withLists(performance, 'loadAverage', 'disks', 'network'),
  }
}

function withLists<T extends object>(report: T, ...names: (keyof T)[]): T {
  return { ...report, ...Object.fromEntries(names.map(name => [name, listOf(report[name] as unknown[])])) }
}
