import type { ServerProfile } from '../../shell/bridge'
import { errorText } from '../../shell/errors'
import { toast } from '../../shell/frame/notices'
import { store } from '../../shell/store'
import { probeRunning, refreshServerPreviews, twoAtATime } from '../probes'
import { isUnchanged } from '../profiles'
import { renderServerView } from '../server-view'
import { runRemoteSetup } from '../workspace/remote-setup'
import { workspaceState } from '../workspace/state'
import { connectorVersions } from '../workspace/versions'

let running = false

export function connectorBatchUpdating(): boolean {
  return running
}

/** Brings the connector of every server that is online up to the version that the app carries. */
export async function updateOnlineConnectors(): Promise<void> {
  if (running || probeRunning()) return
  running = true
  try {
    const fresh = await refreshServerPreviews(true)
    const candidates = store.serverProfiles.filter(({ id }) => fresh?.has(id) && isOutdated(id))
    toast(candidates.length ? await update(candidates) : '检测完成，未发现可更新的在线连接服务')
  } catch (error) {
    toast(`批量更新失败：${errorText(error)}`)
  }
  running = false
  renderServerView()
}

function isOutdated(id: string): boolean {
  const { agent, status } = store.serverSnapshots.get(id) ?? {}
  return agent === 'online' && Boolean(status?.version) && connectorVersions(id).outdated
}

/** Tells how it went. An update that the host has not finished yet is not completed. */
async function update(candidates: ServerProfile[]): Promise<string> {
  let [updated, failed, skipped] = [0, 0, 0]
  await twoAtATime(candidates, async profile => {
    const state = workspaceState(profile.id)
    if (state.busy || state.trust || !isUnchanged(profile)) skipped++
    else if (await runRemoteSetup(state, 'deploy', { update: true })) updated++
    else failed++
  })
  return [
    `连接服务：${updated} 台已更新`,
    failed ? `，${failed} 台未完成，请查看执行日志` : '',
    skipped ? `，${skipped} 台有待处理操作，已跳过` : '',
  ].join('')
}
