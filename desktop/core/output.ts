/** What follows a count of a channel's output. */
export interface OutputPiece {
  /** The count at which `text` begins. */
  from: number
  text: string
  /** Where output was dropped before it: sets the modes that the dropped part has left behind. */
  modes?: string
}

/** Characters. */
export const keptOutput = 256 * 1024

// biome-ignore-start lint/suspicious/noControlCharactersInRegex: they are what a terminal speaks
const modeChange = /\x1b\[\?([\d;]+)([hl])/g
const escapeSequence = /\x1b(?:\[[0-?]*[ -/]*[@-~]|[\]P_^X][^\x07\x1b]*(?:\x07|\x1b\\)|[ -/]*[0-~])/y
// biome-ignore-end lint/suspicious/noControlCharactersInRegex: see above

/** 'h' or 'l' by mode, in the order of their last change: some modes switch each other off. */
type Modes = Map<string, string>

const fullScreenModes = ['47', '1047', '1049']

/** The end of a channel's output. The core keeps one, and so does each page. */
export class Output {
  #text = ''
  #dropped = 0
  #modes: Modes = new Map()

  /** Of all characters so far. */
  get count(): number {
    return this.#dropped + this.#text.length
  }

  /** A program has the screen to itself. It draws only what changes: what was dropped, it won't repeat. */
  get fullScreen(): boolean {
    const modes = noteModes(new Map(this.#modes), this.#text)
    return [...modes].findLast(([mode]) => fullScreenModes.includes(mode))?.[1] === 'h'
  }

  append(text: string): void {
    this.#text += text
    if (this.#text.length > 2 * keptOutput) this.#trim() // not at every piece: it copies what is kept
  }

  /** Takes a piece of another `Output`. What it has already, it leaves out. */
  take({ from, text, modes = '' }: OutputPiece): void {
    if (from > this.count) {
      noteModes(this.#modes, this.#text + modes)
      this.#text = ''
      this.#dropped = from
    }
    this.append(text.slice(this.count - from))
  }

  after(count: number): OutputPiece {
    if (this.count - count > keptOutput) this.#trim()
    if (count >= this.#dropped) return { from: count, text: this.#text.slice(count - this.#dropped) }
    const modes = [...this.#modes].map(([mode, state]) => `\x1b[?${mode}${state}`).join('')
    return { from: this.#dropped, text: this.#text, modes }
  }

  #trim(): void {
    if (this.#text.length <= keptOutput) return
    const cut = wholeCut(this.#text, this.#text.length - keptOutput)
    noteModes(this.#modes, this.#text.slice(0, cut))
    this.#text = this.#text.slice(cut)
    this.#dropped += cut
  }
}

function noteModes(modes: Modes, text: string): Modes {
  for (const [, changed = '', state = ''] of text.matchAll(modeChange)) {
    for (const mode of changed.split(';').filter(mode => mode && mode.length <= 4)) {
      modes.delete(mode)
      modes.set(mode, state)
    }
  }
  return modes
}

/** The first place from `at` on that lies neither in an escape sequence nor in a surrogate pair. */
function wholeCut(text: string, at: number): number {
  escapeSequence.lastIndex = Math.max(0, text.lastIndexOf('\x1b', at - 1))
  if (escapeSequence.test(text) && escapeSequence.lastIndex > at) return escapeSequence.lastIndex
  return (text.codePointAt(at - 1) ?? 0) > 0xffff ? at + 1 : at
}
