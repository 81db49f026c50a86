import { html, nothing } from 'lit-html'
import { icon } from '../../shell/frame/icons'

/** So much is shown without being asked for. */
const firstLines = 8
const firstCharacters = 400

/** What a person is asked to allow. All of it is in view, or it says how much more there is. */
export function subjectView(subject: string) {
  if (!subject) return nothing
  const text = spelledOut(subject)
  const lines = text.split('\n')
  const head = [
    ...lines
      .slice(0, firstLines)
      .join('\n')
      .slice(0, 2 * firstCharacters),
  ]
    .slice(0, firstCharacters)
    .join('')
  if (head === text) return html`<pre>${marked(text)}</pre>`
  const hiddenLines = lines.length - head.split('\n').length
  const rest = hiddenLines ? `${hiddenLines} 行` : `${text.length - head.length} 个字符`
  return html`<pre>${marked(head)}<mark>…</mark></pre>
    <details class="approval-rest">
      <summary>${icon('chevron-down')}后面还有 ${rest}，展开查看</summary>
      <pre>${marked(text)}</pre>
    </details>`
}

/** Names what can't be seen, and would push the rest out of sight or turn it around. */
function spelledOut(text: string): string {
  return text
    .replace(/\n(?:[^\S\n]*\n){3,}/g, run => `\n〔${run.split('\n').length - 2} 个空行〕\n`)
    .replace(/[^\S\n]{40,}/g, run => `〔${run.length} 个空格〕`)
    .replace(
      /[\u202a-\u202e\u2066-\u2069]/g,
      turn => `〔U+${turn.charCodeAt(0).toString(16).toUpperCase()}〕`,
    )
}

function marked(text: string) {
  const parts = text.split(/(〔(?:\d+ 个空[行格]|U\+\w{4})〕)/)
  return parts.map((part, index) => (index % 2 ? html`<mark>${part}</mark>` : part))
}
