import { AsyncDirective, directive } from 'lit-html/async-directive.js'
import { afterPaint } from '../later'

class GradualDirective extends AsyncDirective {
  private latest: [rows: unknown[], screenful: number] = [[], 0]
  private drawn = 0
  private waits = false

  render(rows: unknown[], screenful: number): unknown {
    this.latest = [rows, screenful]
    this.drawn = Math.min(rows.length, this.drawn + screenful)
    if (this.drawn < rows.length && !this.waits) {
      this.waits = true
      afterPaint(() => this.drawMore())
    }
    return rows.slice(0, this.drawn)
  }

  private drawMore(): void {
    this.waits = false
    if (this.isConnected) this.setValue(this.render(...this.latest))
  }
}

/** Rows that come many at a time. A screenful is added at once, and another in each frame that follows. */
export const gradually = directive(GradualDirective)

/** A long list costs each frame less in blocks: the browser skips those out of view, and a guard those that stand. */
export function inBlocks<Row>(rows: Row[], size: number): Row[][] {
  const length = Math.ceil(rows.length / size)
  return Array.from({ length }, (_, block) => rows.slice(block * size, (block + 1) * size))
}
