import { edited, interrupt, isEnter, wrapped } from './keys'

/** What a program that fills the screen shows: lines, a prompt below them, and a bar at the foot. */
export interface Pane {
  title: string
  lines(): string[]
  prompt(): string
  enter(line: string): unknown
  /** A terminal looks at it. `end` throws that terminal out. Gives what lets go again. */
  attach(viewer: { redraw(): void; end(): void }): () => void
}

export interface Tty {
  columns: number
  rows: number
  print(text: string): void
}

export interface Screen {
  press(key: string): void
  redraw(): void
  leave(): void
}

/** The alternate screen and the mouse; and, as tmux does, a question to the terminal about what it is. */
const takeOver = '\x1b[?1049h\x1b[?1000h\x1b[?1006h\x1b[>c'
const giveBack = '\x1b[?1006l\x1b[?1000l\x1b[?1049l'
const prefixKey = '\x02'

/** Shows a pane as tmux would: the wheel scrolls it, Ctrl-B and "d" leave it. */
export function showPane(tty: Tty, pane: Pane, left: () => void): Screen {
  let typed = ''
  let previousKey = ''
  /** Rows back from the newest. */
  let scrolled = 0
  let shown = ''
  let attached = true

  function redraw(): void {
    const height = Math.max(1, tty.rows - 1)
    const all = [...pane.lines(), pane.prompt() + typed].flatMap(line => wrapped(line, tty.columns - 1))
    scrolled = Math.max(0, Math.min(scrolled, all.length - height))
    const rows = all.slice(0, all.length - scrolled).slice(-height)
    const [bar] = wrapped(`[${pane.title}] ${scrolled ? `向上 ${scrolled} 行` : '模拟画面'}`, tty.columns - 1)
    const foot = `\x1b[${tty.rows}H\x1b[7m${bar}\x1b[0m`
    const picture = `\x1b[2J${foot}\x1b[H${rows.join('\r\n')}`
    if (attached && picture !== shown) tty.print(picture)
    shown = picture
  }

  function leave(): void {
    if (!attached) return
    attached = false
    letGo()
    tty.print(giveBack)
    left()
  }

  function press(key: string): void {
    if (previousKey === prefixKey && key === 'd') leave()
    else if (key.startsWith('\x1b[<64;')) scrolled++
    else if (key.startsWith('\x1b[<65;')) scrolled--
    else if (!key.startsWith('\x1b')) {
      if (isEnter(key)) pane.enter(typed)
      typed = isEnter(key) || key === interrupt ? '' : edited(typed, key)
      scrolled = 0
    }
    previousKey = key
  }

  const letGo = pane.attach({ redraw, end: leave })
  tty.print(takeOver)
  redraw()
  return { press, redraw, leave }
}
