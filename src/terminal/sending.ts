import { isConnected, type TerminalItem, terminals } from './terminals'

// What goes into a terminal. What somebody types there may be meant for a program that has gone.

/** What is meant for a terminal that is not connected is dropped. */
export function sendInput(item: TerminalItem, text: string): void {
  if (isConnected(item)) globalThis.Native?.sshInput?.(item.id, text)
}

/** What the emulator says by itself: its answers to programs, and whether it has the focus. */
export function sendAnswer(item: TerminalItem, text: string): void {
  const { Native } = globalThis
  if (!isConnected(item)) return
  if (Native?.sshAnswer) Native.sshAnswer(item.id, text)
  else Native?.sshInput?.(item.id, text)
}

/** Whoever has not typed for so long has seen what the terminal shows now. */
const pause = 1_000

const typesIntoNothing = ({ lostAt = -Infinity }: TerminalItem) => performance.now() - lostAt < pause

/**
 * Hears of every key, also of those that an input method keeps for a while. Who types on over a broken line means a
 * program that may be gone: the new shell would take it for commands.
 */
export function noteTyping(item: TerminalItem): void {
  item.typedAt = performance.now()
  if (!isConnected(item) || typesIntoNothing(item)) item.lostAt = item.typedAt
}

/** Whoever presses something on the screen has seen it, too. */
export function notePress(): void {
  for (const item of terminals.values()) item.lostAt = undefined
}

/** What a person types. It is dropped until they have seen where it would go. */
export function sendTyped(item: TerminalItem, text: string): void {
  if (!typesIntoNothing(item)) sendInput(item, text)
}

/** Sends a key of our own. Cursor keys take the form that the program has asked for, as a keyboard's do. */
export function sendKey(item: TerminalItem, bytes: string): void {
  const { applicationCursorKeysMode } = item.term?.modes ?? {}
  noteTyping(item) // a slash or an arrow stands in the middle of what is typed
  sendTyped(item, applicationCursorKeysMode ? bytes.replace(/\[(?=[ABCD]$)/, 'O') : bytes)
}
