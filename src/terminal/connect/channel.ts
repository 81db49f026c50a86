import type { HostKeyPrompt, SshChannelInfo, WindowsCliTarget } from '../../shell/bridge'
import { nativeCall } from '../../shell/transport'
import { loadEmulator } from '../late-emulator'
import { sendInput } from '../sending'
import {
  activeItem,
  allTerminals,
  closeTerminal,
  type TerminalItem,
  terminalState,
  terminals,
  terminalsChanged,
} from '../terminals'
import { belongsTo, workViewShown } from '../work-view'
import { attachCommand } from './tmux-targets'
import { needsTrust } from './trust-dialog'

const mostTerminals = 4

/** Why no connect may begin now; else empty. A second one is refused, never queued. */
export function connectRefusal(replacedId = ''): string {
  if (terminalState.connectingTerminal) return '另一个终端正在连接，请稍后重试'
  const isFull = terminals.size >= mostTerminals && !displaced(replacedId)
  return isFull ? '最多同时打开 4 个终端，请先关闭一个' : ''
}

/**
 * The terminal whose place a new one takes. Among too many that is a work view out of sight: its agent goes on, and
 * the next look connects anew.
 */
function displaced(replacedId: string): TerminalItem | undefined {
  const replaced = terminals.get(replacedId)
  if (replaced || terminals.size < mostTerminals) return replaced
  return allTerminals().find(item => item.sessionId && !(workViewShown() && belongsTo(item)))
}

/** Runs the one connect of the page. */
export async function whileConnecting(connect: () => Promise<void>): Promise<void> {
  terminalState.connectingTerminal = true
  terminalsChanged()
  try {
    await connect()
  } finally {
    terminalState.connectingTerminal = false
    terminalsChanged()
  }
}

interface ChannelOptions {
  sessionId?: string
  cli?: WindowsCliTarget
  /** The name of a tmux session. That of a conversation is never made here. */
  tmux?: string
  /** Asked when the channel has opened. */
  wanted?(): boolean
  /** The terminal that closes when this one is there. */
  replacedId?: string
}

/** So that the native part finds the way back by itself. One that doesn't know the way there has it typed. */
function bindTmux(item: TerminalItem, name: string): void {
  const { id, sessionId } = item
  if (sessionId) globalThis.Native?.sshBindSession?.(id, sessionId)
  else {
    item.tmuxTarget = name
    globalThis.Native?.sshBindTmux?.(id, name)
  }
  if (!globalThis.Native?.sshConnectTmux) sendInput(item, `${attachCommand(name, { create: !sessionId })}\n`)
}

/** A channel that opens gets its terminal, or is closed again. Nothing comes back for one that isn't wanted. */
export async function openChannel(
  profileId: string,
  { sessionId, cli, tmux, wanted = () => true, replacedId = '' }: ChannelOptions = {},
): Promise<TerminalItem | HostKeyPrompt | undefined> {
  const { createTerminal } = await loadEmulator()
  if (replacedId) globalThis.Native?.sshLogInAgain?.(profileId)
  const { cols = 80, rows = 24 } = activeItem()?.term ?? {}
  const reply: SshChannelInfo | HostKeyPrompt = cli
    ? await nativeCall('sshConnectCli', profileId, cols, rows, JSON.stringify(cli))
    : tmux && globalThis.Native?.sshConnectTmux
      ? await nativeCall('sshConnectTmux', profileId, cols, rows, tmux, !sessionId)
      : await nativeCall('sshConnect', profileId, cols, rows)
  if (needsTrust(reply)) return wanted() ? reply : undefined
  if (!wanted()) return void globalThis.Native?.sshClose?.(reply.id)
  try {
    const former = displaced(replacedId)
    const item = createTerminal({ columns: cols, rows, ...reply, sessionId })
    if (former) closeTerminal(former.id)
    if (former?.id === replacedId) item.number = former.number
    if (tmux) bindTmux(item, tmux)
    return item
  } catch (error) {
    closeTerminal(reply.id)
    throw error
  }
}
