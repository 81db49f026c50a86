import './host-key.css'
import { html, nothing } from 'lit-html'
import type { HostKeyPrompt } from '../shell/bridge'
import { icon } from '../shell/frame/icons'

interface HostKeyWords {
  /** Where no dialog's title says what is asked. */
  title?: string
  /** Below the fingerprint: a warning, or the button that trusts it. */
  end?: unknown
}

/** The key that a host has shown, whole, for the user to compare. Red if another one was trusted before. */
export function hostKeyView(prompt: Partial<HostKeyPrompt>, { title, end = nothing }: HostKeyWords = {}) {
  const { changed, host, port, fingerprint } = prompt
  return html`<div class="banner host-key ${changed ? 'bad' : ''}" role="alert">
    ${icon(changed ? 'shield-alert' : 'shield')}
    <div>
      ${title ? html`<b>${title}</b>` : nothing}
      ${host ? html`<span class="mono">${host}:${port}</span>` : nothing}
      <span class="mono fingerprint">${fingerprint}</span>
      ${end}
    </div>
  </div>`
}
