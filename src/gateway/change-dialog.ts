import { html } from 'lit-html'
import { closeModal, type Page } from '../shell/frame/dialog'
import { commandButton } from '../shell/frame/parts'

/** Lets the configuration page read again, and say what has happened. */
export type Done = (message: string) => void

interface Change {
  /** The words of the confirming button. */
  text: string
  danger?: boolean
  disabled?: boolean
  /** Gives the words for the page's notice. */
  send(): Promise<string>
  done: Done
}

/** A dialog that makes one change. The page behind it hears of it, also if the dialog was closed meanwhile. */
export function changeForm(page: Page, fields: unknown, { send, done, ...button }: Change) {
  const submit = (event: Event) => page.change(event, async () => done(await send()), closeModal)
  return html`<form class="gateway-form" novalidate @submit=${submit}>
    ${fields}
    <div class="dialog-actions">
      ${commandButton({ text: '取消', click: closeModal })}
      ${commandButton({ ...button, primary: true })}
    </div>
  </form>`
}
