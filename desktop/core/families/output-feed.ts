import type { Page } from '../family'
import type { Output } from '../output'

const pace = 20
/** Characters in a millisecond. A browser takes all that a socket brings, and would queue seconds of a flood. */
const digested = 2_048

/** Brings terminal output to the pages that follow it. A slow page misses some; the program is never held up. */
export class OutputFeed {
  #outputOf: (channel: string) => Output | undefined
  /** How much of each channel a page has got. */
  #counts = new Map<Page, Map<string, number>>()
  #resting = false
  #due = false

  constructor(outputOf: (channel: string) => Output | undefined) {
    this.#outputOf = outputOf
  }

  follow(page: Page, channel: string, count: number): void {
    this.#counts.set(page, (this.#counts.get(page) ?? new Map()).set(channel, count))
    this.wake()
  }

  keepOnly(pages: ReadonlySet<Page>): void {
    for (const page of this.#counts.keys()) if (!pages.has(page)) this.#counts.delete(page)
  }

  /** There is more. An echo goes at once, a flood at the pace. */
  wake(): void {
    this.#due = true
    if (this.#resting) return
    this.#resting = true
    const rest = Math.max(pace, this.flush() / digested)
    setTimeout(() => {
      this.#resting = false
      if (this.#due) this.wake()
    }, rest)
  }

  /** Says how long the longest piece was. */
  flush(): number {
    let longest = 0
    this.#due = false
    for (const [page, counts] of this.#counts) {
      const behind = page.behind()
      for (const [channel, count] of counts) {
        const output = this.#outputOf(channel)
        if (!output) counts.delete(channel)
        else if (output.count > count && behind) this.#due = true
        else if (output.count > count) {
          counts.set(channel, output.count)
          const piece = output.after(count)
          longest = Math.max(longest, piece.text.length)
          page.send({ channel, output: piece })
        }
      }
    }
    return longest
  }
}
