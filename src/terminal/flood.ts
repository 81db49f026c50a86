/** Lines that an emulator keeps above its screen. */
export const scrollback = 5_000

/**
 * Output without the lines that would pass through an emulator and out of its history in one write. Scrolling is
 * what costs: behind a `yes` the screen would lag by seconds. Only plain text goes, so no mode or colour is lost.
 */
export function withoutFlood(output: string, keptLines: number): string {
  if (output.length <= keptLines) return output
  return output
    .split('\x1b')
    .map(run => {
      if (run.length <= keptLines) return run
      const lines = run.split('\n')
      lines.splice(1, lines.length - keptLines - 1) // the first one ends the escape sequence
      return lines.join('\n')
    })
    .join('\x1b')
}
