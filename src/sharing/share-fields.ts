import { html } from 'lit-html'
import { textField } from '../shell/frame/fields'
import { iconButton } from '../shell/frame/parts'
import { copyText } from '../shell/text'

/** What the owner passes on to a guest, with the button that copies it. */
export function copyField(label: string, value: string, type: 'text' | 'password' = 'text') {
  return html`<div class="field-with-button share-field">
    <label class="field">${label}
      <input class="mono" type=${type} readonly autocomplete="off" .value=${value}>
    </label>
    ${iconButton({ icon: 'copy', title: `复制${label}`, click: () => copyText(value) })}
  </div>`
}

/** How many guests may hold a seat at a time. */
export function limitField(label: string, value: string, change: (value: string) => void) {
  return textField({ id: 'share-limit', label, value, range: { min: 1, max: 10 }, required: true, change })
}
