import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'

interface Consent {
  id: string
  text: string
  given: boolean
  disabled?: boolean
  change(given: boolean): void
}

/** Something that the user allows, and that a later button acts on. */
export function consentTick({ id, text, given, disabled = false, change }: Consent) {
  return html`<label class="consent">
    <input id=${id} class="tick" type="checkbox" .checked=${live(given)} ?disabled=${disabled}
      @change=${(event: Event) => change((event.target as HTMLInputElement).checked)}>
    <span>${text}</span>
  </label>`
}
