// biome-ignore-all lint/suspicious/noControlCharactersInRegex: they are what a terminal speaks

/** What a terminal sends, key by key: an escape sequence is one. */
export const keysOf = (text: string) => text.match(/\x1b\[[0-?]*[ -/]*[@-~]|\x1bO.|./gsu) ?? []

/** The cells that a character takes. */
export const cellsOf = (character: string) =>
  /[\p{Script=Han}\u3000-\u30ff\uff00-\uff60\p{Emoji_Presentation}]/u.test(character) ? 2 : 1

/** The line that is being typed, after one more key. Keys that it doesn't know leave it as it is. */
export function edited(line: string, key: string): string {
  if (key === '\x7f' || key === '\b') return [...line].slice(0, -1).join('')
  return /^[\x00-\x1f]/.test(key) ? line : line + key
}

export const isEnter = (key: string) => key === '\r' || key === '\n'
export const interrupt = '\x03'

/** A text that a file or an agent has written can't steer the terminal. */
export const printable = (text: string) => text.replace(/[\x00-\x08\x0b-\x1f\x7f]/g, '')

/** The rows that a line takes on a screen. */
export function wrapped(line: string, columns: number): string[] {
  const rows = ['']
  let used = 0
  for (const character of line) {
    used += cellsOf(character)
    if (used > columns) {
      rows.push('')
      used = cellsOf(character)
    }
    rows[rows.length - 1] += character
  }
  return rows
}
