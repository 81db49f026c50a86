import { bridgeRecord, isAppForeground } from '../shell/host'
import { scrollback, withoutFlood } from './flood'
import { isOnScreen } from './on-screen'
import { type DrawnTerminal, hasEmulator, isConnected, terminals, terminalsChanged } from './terminals'

// Output is fetched, never pushed. The native part keeps what nobody has read yet.

const pumpStep = 80
const hiddenStep = 800

let timer: ReturnType<typeof setInterval> | undefined

/** It runs until the last terminal is closed. */
export function startPump(): void {
  if (!globalThis.Native?.sshRead || timer) return
  timer = setInterval(pumpTerminalOutput, pumpStep)
  for (const change of ['visibilitychange', 'appforegroundchange'])
    document.addEventListener(change, noteRest)
}

/** While nobody looks, nothing is read. */
function noteRest(): void {
  if (!isAppForeground()) for (const item of terminals.values()) item.rested = true
}

function pumpTerminalOutput(): void {
  if (!terminals.size) {
    clearInterval(timer)
    timer = undefined
  }
  if (!isAppForeground()) return
  const now = performance.now()
  for (const item of terminals.values()) {
    // An emulator that is fed faster than it parses ends by throwing.
    if (!hasEmulator(item) || item.parsing) continue
    if (!isOnScreen(item) && now < (item.nextReadAt ?? 0)) continue
    item.nextReadAt = now + hiddenStep
    read(item, now)
  }
}

function read(item: DrawnTerminal, now: number): void {
  const { data, state = item.state, error } = bridgeRecord('sshRead', item.id)
  const isNew = state !== item.state
  // Before the output: it may hold a question, which the emulator answers while it reads.
  item.state = state
  if (isNew && isConnected(item)) item.line = (item.line ?? 0) + 1
  if (data) {
    if (item.rested) replayOutput(item, data)
    else writeOutput(item, data)
    item.lastOutputAt = now
  }
  item.rested = false
  if (!isNew) return
  if (error) writeError(item, error)
  terminalsChanged()
}

/**
 * Writes output that has lain for a while. It holds questions of programs, which another tab has answered or nobody
 * waits for any more: a new answer would be typed into the shell.
 */
export function replayOutput(item: DrawnTerminal, text: string, parsed?: () => void): void {
  item.replaying = true
  writeOutput(item, text, () => {
    item.replaying = false
    parsed?.()
  })
}

function writeOutput(item: DrawnTerminal, text: string, parsed?: () => void): void {
  item.parsing = true
  // Two screens more than the history: the cursor may have to cross one first.
  item.term.write(withoutFlood(text, scrollback + 2 * item.term.rows), () => {
    item.parsing = false
    parsed?.()
  })
}

/** On a line of its own. Below the cursor a program that fills the screen has its own text: there all moves up. */
export function writeError({ term }: DrawnTerminal, error: string): void {
  term.write('', () => {
    const full = term.buffer.active.type === 'alternate'
    term.write(full ? `\x1b[r\x1b[999H\x1b[m\x1b(B\r\n${error}` : `\r\n${error}\r\n`)
  })
}
