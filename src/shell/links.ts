import { html, nothing } from 'lit-html'
import { icon } from './frame/icons'

/** What `URL.parse` gives, which older phones lack. */
export function parsedAddress(address = '', base?: string): URL | null {
  try {
    return new URL(address, base)
  } catch {
    return null
  }
}

/** An absolute http or https address without a password: what may be offered of a third party's. */
export function webAddress(address?: string): URL | null {
  const url = parsedAddress(address)
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url : null
}

/** Opens a web page outside the app. Says whether the address was one: no other scheme leaves the page. */
export function openOutside(address: string): boolean {
  const url = /^(?:https?:)?\/\//i.test(address) ? parsedAddress(address, location.href) : null
  if (!url || !/^https?:$/.test(url.protocol)) return false
  if (globalThis.Native?.openBrowser) globalThis.Native.openBrowser(url.href)
  else open(url.href, '_blank', 'noopener,noreferrer')
  return true
}

interface OutwardLink {
  id?: string
  /** A class by which styles and tests find it. */
  name?: string
  /** For a caller that may open the address another way. */
  click?(event: Event): void
}

/** A link that opens a new window, in the look of a button. Nothing, unless the address is a `webAddress`. */
export function outwardLink(address: string | undefined, text: string, link: OutwardLink = {}) {
  const { id, name = '', click } = link
  const url = webAddress(address)
  if (!url) return nothing
  return html`<a id=${id ?? nothing} class="command ${name}" href=${url.href} target="_blank"
    rel="noopener noreferrer" @click=${click}>${text}${icon('external-link')}</a>`
}
