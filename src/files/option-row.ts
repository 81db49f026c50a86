import { html, nothing } from 'lit-html'
import { type IconName, icon } from '../shell/frame/icons'

interface Option {
  icon: IconName
  text: string
  note?: string
  disabled?: boolean
  click(event: Event): void
}

/** One of the few things that a dialog offers, as a row of a `.sheet.file-options`. */
export function optionRow({ icon: symbol, text, note, disabled, click }: Option) {
  return html`<button class="row" type="button" ?disabled=${disabled} @click=${click}>
    ${icon(symbol)}<span class="words"><b>${text}</b>${note ? html`<small>${note}</small>` : nothing}</span>
  </button>`
}
