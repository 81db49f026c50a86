import { html, nothing } from 'lit-html'
import { icon } from '../../shell/frame/icons'

/** A row on a narrow phone: 36 letters, or half as many Chinese characters. */
const row = /(?:[\u{1100}-\u{10ffff}]|[^\n\u{1100}-\u{10ffff}]{1,2}){1,18}\n?|\n/gu
/** So many leave room for the buttons. Small phones are 640 px high. */
const mostRows = () => 9 + Math.max(0, Math.floor((innerHeight - 640) / 24))

/**
 * What a person is asked to allow. All of it is in view, or it says how much is missing between its beginning and its
 * end, where the worst of a command may stand.
 */
export function subjectView(subject: string) {
  const text = spelledOut(subject)
  const rows = text.match(row) ?? []
  if (!rows.length) return nothing
  const most = mostRows()
  if (rows.length <= most) return html`<pre>${marked(text)}</pre>`
  const edgeRows = Math.floor((most - 3) / 2)
  const head = rows.slice(0, edgeRows).join('')
  const hidden = rows.slice(edgeRows, -edgeRows).join('')
  const lines = hidden.trimEnd().split('\n').length
  const goesOn = (part: string) => (part.endsWith('\n') ? nothing : html`<mark>…</mark>`)
  return html`<pre>${marked(head)}${goesOn(head)}</pre>
    <details class="approval-rest">
      <summary>${icon('chevron-down')}中间还有 ${lines > 1 ? `${lines} 行，` : ''}${hidden.length} 个字符，展开查看</summary>
      <pre>${marked(text)}</pre>
    </details>
    <pre>${goesOn(hidden)}${marked(rows.slice(-edgeRows).join(''))}</pre>`
}

/** Nothing is seen of these. */
const blank = String.raw`\p{Z}\p{DI}\u2800\t\v-\r`
const blankLines = new RegExp(String.raw`\n(?:[${blank}]*\n){3,}`, 'gu')
const gap = new RegExp(`[${blank}]{40,}`, 'gu')
const blankEnd = new RegExp(String.raw`\n[\n${blank}]*$`, 'u')

/** Names what can't be seen, and would push the rest out of sight or turn it around. */
function spelledOut(text: string): string {
  return text
    .replace(blankLines, run => `\n〔${run.split('\n').length - 2} 个空行〕\n`)
    .replace(gap, run => `〔${run.length} 个空格〕`)
    .replace(blankEnd, '')
    .replace(
      /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g,
      turn => `〔U+${turn.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}〕`,
    )
}

function marked(text: string) {
  const parts = text.split(/(〔(?:\d+ 个空[行格]|U\+\w{4})〕)/)
  return parts.map((part, index) => (index % 2 ? html`<mark>${part}</mark>` : part))
}
