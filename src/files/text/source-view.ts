import { guard } from 'lit-html/directives/guard.js'
import { inBlocks } from '../../shell/frame/gradually'
import { lateModule } from '../../shell/frame/late'
import { highlightedLines, type Piece, plainLines } from './source-lines'

const highlighter = lateModule(() => import('./highlighter'), { onDemand: true })

/**
 * Large blocks, and small ones in them. The browser looks only into those near the view: a new font size then
 * costs the same in a long file.
 */
const linesInABlock = { large: 200, small: 10 }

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
  const rows = lines.map((pieces, index) => sourceRow(pieces, index + 1))
  for (const large of inBlocks(rows, linesInABlock.large)) {
    const small = inBlocks(large, linesInABlock.small).map(own => sourceBlock(own.length, own))
    source.append(sourceBlock(large.length, small))
  }
  return source
}

/** Each block stands in a box of its own, which the styles can clip. */
function sourceBlock(lines: number, children: HTMLElement[]): HTMLElement {
  const box = element('div', 'source-box')
  const block = box.appendChild(element('div', 'source-block'))
  block.style.setProperty('--lines', String(lines))
  block.append(...children)
  return box
}

function sourceRow(pieces: Piece[], number: number): HTMLElement {
  const row = element('div', 'source-line')
  row.setAttribute('data-line', String(number))
  if (!pieces.length) row.append(' ')
  for (const { text, classes } of pieces) {
    classes.reduce((outer, name) => outer.appendChild(element('span', name)), row).append(text)
  }
  return row
}

function element(tag: string, className: string): HTMLElement {
  const made = document.createElement(tag)
  made.className = className
  return made
}
