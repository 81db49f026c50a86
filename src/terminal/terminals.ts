import type { FitAddon } from '@xterm/addon-fit'
import type { Terminal } from '@xterm/xterm'
import { renderServerView } from '../servers/server-view'
import type { ChannelState, SshChannelInfo } from '../shell/bridge'
import { $ } from '../shell/frame/elements'
import type { SelectionHandles } from '../shell/frame/touch/selection-handles'
import { hooks } from '../shell/hooks'
import { atDesk } from '../shell/host'
import { store } from '../shell/store'

export type ScrollMode = 'auto' | 'history' | 'application'

export interface Emulator {
  term: Terminal
  fit: FitAddon
  /** The block in which it is drawn. */
  element: HTMLElement
}

/** A channel of the native part. One that is found at the start has no emulator until that code has come. */
export interface TerminalItem extends SshChannelInfo, Partial<Emulator> {
  number: number
  state: ChannelState
  scrollMode: ScrollMode
  lastOutputAt: number
  latencyMs: number | null
  latencyAt: number
  /** While it is out of sight. */
  nextReadAt?: number
  /** The emulator has not got through the last write yet. */
  parsing?: boolean
  /** That write is old output: what the emulator answers to it is dropped. */
  replaying?: boolean
  /** +1 whenever it is connected again: another program may be on its screen. */
  line?: number
  /** When somebody last typed into it. */
  typedAt?: number
  /** When somebody typed for a program that had gone with its line, or went on with it. */
  lostAt?: number
  /** The app has been in the background since the last read. */
  rested?: boolean
  selectionMode?: boolean
  selectionHandles?: SelectionHandles
  /** Stops its long press and its fling. */
  cancelScroll?(): void
  /** Collects the mouse reports of one scroll step. */
  scrollBatch?: string
}

export type DrawnTerminal = TerminalItem & Emulator

/** By channel id, in the order of the tabs. */
export const terminals = new Map<string, TerminalItem>()

export const terminalState = {
  /** The one on the terminal page, or in the work view. */
  activeTerminal: null as string | null,
  connectingTerminal: false,
  /** The Ctrl latch, one for all terminals. */
  controlKey: false,
}

export const hasEmulator = (item?: TerminalItem): item is DrawnTerminal => Boolean(item?.term)
export const isConnected = (item?: TerminalItem) => item?.state === 'connected'
/** It is connected, or will be again by itself. */
export const isLive = (item?: TerminalItem) => isConnected(item) || item?.state === 'reconnecting'

export const allTerminals = () => [...terminals.values()]
/** Those that have a tab: the others belong to a session's work view. */
export const plainTerminals = () => allTerminals().filter(item => !item.sessionId)
export const activeItem = () => terminals.get(terminalState.activeTerminal ?? '')

export function activeEmulator(): DrawnTerminal | undefined {
  const item = activeItem()
  return hasEmulator(item) ? item : undefined
}

export function connectedTerminal(profileId: string, among = allTerminals()): TerminalItem | undefined {
  return among.find(item => item.profileId === profileId && isConnected(item))
}

/** Neither selects nor draws. */
export function addTerminal(info: SshChannelInfo): TerminalItem {
  const siblings = plainTerminals().filter(other => other.profileId === info.profileId)
  const taken = siblings.map(({ number }) => number)
  const item: TerminalItem = {
    ...info,
    number: info.number && !taken.includes(info.number) ? info.number : 1 + Math.max(0, ...taken),
    state: info.state ?? 'connected',
    scrollMode: 'auto',
    lastOutputAt: -Infinity,
    latencyMs: null,
    latencyAt: -Infinity,
  }
  terminals.set(item.id, item)
  return item
}

export function selectTerminal(id: string): void {
  activeItem()?.cancelScroll?.()
  terminalState.activeTerminal = id
  terminalsChanged()
}

/** Shows the terminal page, with this one in front or the one that was. */
export function showTerminal(id?: string): void {
  hooks.openTerminal?.()
  if (id) selectTerminal(id)
  focusAtDesk()
}

/** At a desk one types at once. On a phone the keyboard waits for a tap. */
export function focusAtDesk(): void {
  if (atDesk() && !$<HTMLDialogElement>('modal').open) activeEmulator()?.term.focus()
}

export function closeTerminal(id: string): void {
  const item = terminals.get(id)
  if (!item) return
  globalThis.Native?.sshClose?.(id)
  item.cancelScroll?.()
  item.selectionHandles?.destroy()
  item.term?.dispose()
  item.element?.remove()
  terminals.delete(id)
  if (terminalState.activeTerminal === id) {
    const left = store.appView === 'terminal' ? plainTerminals() : allTerminals()
    terminalState.activeTerminal = left.at(-1)?.id ?? null
  }
  terminalsChanged()
}

/** Says how many it has closed. */
export function closeTerminals(matches: (item: TerminalItem) => boolean): number {
  const closed = allTerminals().filter(matches)
  for (const { id } of closed) closeTerminal(id)
  return closed.length
}

/** Draws all that tells of the terminals. */
export function terminalsChanged(): void {
  hooks.renderTerminalTabs?.()
  hooks.renderSshHome?.()
  hooks.followSshConnections?.()
  renderServerView()
}
