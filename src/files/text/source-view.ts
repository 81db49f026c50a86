import { guard } from 'lit-html/directives/guard.js'
import { lateModule } from '../../shell/frame/late'
import { highlightedLines, type Piece, plainLines } from './source-lines'

const highlighter = lateModule(() => import('./highlighter'), { onDemand: true })

/** The browser lays out only the blocks in view: a new font size then costs the same in a long file. */
const linesInABlock = 20

/**
 * A text in numbered rows. It stands there plain until the highlighter has come, and stays so if it doesn't.
 */
export function sourceView(text: string, language: string, redraw: () => void) {
  const code = language ? highlighter.loaded : undefined
  return guard([text, language, code], () => {
    if (language && !code) highlighter.load().then(redraw, () => {})
    const markup = code?.highlight(text, language)
    return sourceRows(markup === undefined ? plainLines(text) : highlightedLines(markup))
  })
}

/** Thousands of rows that never change: they are made directly, without a template's bindings. */
function sourceRows(lines: Piece[][]): HTMLElement {
  const source = element('div', 'source')
  source.style.setProperty('--digits', String(Math.max(2, String(lines.length).length)))
  for (let first = 0; first < lines.length; first += linesInABlock) {
    const block = source.appendChild(element('div', 'source-block'))
    const own = lines.slice(first, first + linesInABlock)
    block.style.setProperty('--lines', String(own.length))
    for (const [index, pieces] of own.entries()) {
      const row = block.appendChild(element('div', 'source-line'))
      row.setAttribute('data-line', String(first + index + 1))
      if (!pieces.length) row.append(' ')
      for (const { text, classes } of pieces) {
        classes.reduce((outer, name) => outer.appendChild(element('span', name)), row).append(text)
      }
    }
  }
  return source
}

function element(tag: string, className: string): HTMLElement {
  const made = document.createElement(tag)
  made.className = className
  return made
}
