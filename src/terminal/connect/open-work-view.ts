import type { WindowsCliTarget } from '../../shell/bridge'
import { errorText } from '../../shell/errors'
import { $ } from '../../shell/frame/elements'
import { activeServerProfile } from '../../shell/host'
import { route } from '../../shell/route'
import { refreshSessions } from '../../shell/sync/sessions'
import { api } from '../../shell/transport'
import type { SessionState } from '../../shell/types'
import { allTerminals, closeTerminals, isConnected, selectTerminal, terminalsChanged } from '../terminals'
import { belongsTo, type Opening, shownOpening, viewRevision } from '../work-view'
import { connectRefusal, openChannel, whileConnecting } from './channel'
import { workViewTarget } from './tmux-targets'
import { askToTrust, needsTrust } from './trust-dialog'

type SessionTerminalTarget = WindowsCliTarget | { kind?: undefined; tmux_name?: string }

/** The way into an agent's command line: a channel of its own on Windows, else a tmux session. */
type Entrance = { cli: WindowsCliTarget } | { tmux: string }

/** Asks the host where a session's agent runs, and connects there. It stops when the person has gone on. */
export async function connectSession(opening: Opening, { id: sid, status, thread_id }: SessionState) {
  const isAwaited = () => shownOpening() === opening
  if (!isAwaited()) return
  closeTerminals(item => belongsTo(item, sid) && !isConnected(item))
  if (status === 'disconnected' || status === 'error') {
    await api(route`/sessions/${sid}/restart`, {})
    await refreshSessions()
    if (!isAwaited()) return
  }
  const path = route`/sessions/${sid}/terminal`
  const target = await api<SessionTerminalTarget>(path, { expected_thread_id: thread_id })
  if (isAwaited()) await connectWorkView(opening, entranceOf(target, sid, thread_id))
}

function entranceOf(target: SessionTerminalTarget, sid: string, thread?: string): Entrance {
  if (target.kind !== 'windows-cli') return { tmux: workViewTarget(sid, target.tmux_name) }
  if (target.session_id !== sid || target.thread_id !== thread)
    throw new Error('CLI 会话身份已变化，请刷新重试')
  if (!globalThis.Native?.sshConnectCli) throw new Error('请更新 App 后使用 Windows CLI 视图')
  return { cli: target }
}

async function connectWorkView(opening: Opening, entrance: Entrance): Promise<void> {
  const { sid } = opening
  // An earlier opening may have got through meanwhile.
  const ready = allTerminals().find(item => belongsTo(item, sid) && isConnected(item))
  if (ready) return selectTerminal(ready.id)
  const refusal = connectRefusal()
  if (refusal) throw new Error(refusal)
  const revision = viewRevision(sid)
  const wanted = () => viewRevision(sid) === revision

  await whileConnecting(async () => {
    const item = await openChannel(activeServerProfile, { sessionId: sid, ...entrance, wanted })
    if (!item) return
    const latest = shownOpening()
    const shown = latest?.sid === sid ? latest : undefined
    if (needsTrust(item)) {
      // A page that the person has opened meanwhile stays.
      if (shown && $<HTMLDialogElement>('modal').open) throw new Error('请先确认服务器指纹')
      if (shown) askToTrust(activeServerProfile, item, () => connectTrusted(shown, entrance), sid)
      return
    }
    if (!shown) return
    shown.error = '' // a second opening of this session has been refused for the sake of this one
    selectTerminal(item.id)
  })
}

async function connectTrusted(opening: Opening, entrance: Entrance): Promise<void> {
  if (shownOpening() !== opening) return
  Object.assign(opening, { connecting: true, error: '' })
  await connectWorkView(opening, entrance).catch(error => (opening.error = errorText(error)))
  opening.connecting = false
  terminalsChanged()
}
