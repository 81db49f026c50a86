import { parsedAddress } from '../../shell/links'
/** A web address that can be opened directly or through a forward on the server. */
export interface ServiceLinkTarget {
  url: URL
  /** Without square brackets. */
  host: string
  port: number
}

const local = String.raw`(?:127\.0\.0\.1|localhost|0\.0\.0\.0|\[::1\])`
const localAddress = new RegExp(String.raw`^(https?://)?(${local}):(\d{1,5})(?=[/?#]|$)`, 'i')
/** White space, and the punctuation of Chinese text. */
const addressEnd = String.raw`\s<>\u2014\u2018-\u201d\u2026\u3000-\u303f\uff00-\uffef`
const han = String.raw`\u3400-\u9fff`
const words = `[${han}][\\w${han}]*`
/**
 * Chinese that belongs to an address: "/wiki/中文", "/API文档.html". Behind "/login" and ":5173/" the sentence goes on, as
 * it has no spaces.
 */
const chineseInAddress = String.raw`(?<=[/?#=&_-])(?<!:\d+/)${words}|${words}(?=[&/][\w${han}]|\.\w+(?![\w${han}]))`
const path = `(?:[/?#](?:[^${addressEnd}${han}]+|${chineseInAddress})*)?`
/** An address at the beginning of a text. */
export const bareAddress = new RegExp(String.raw`^(?:https?://|www\.)[^${addressEnd}${han}/?#]*${path}`, 'i')
/** Not a part of a longer address or name. */
const localInText = new RegExp(String.raw`(?<![\w@.:/-])(?:https?://)?${local}:\d{1,5}(?!\d)${path}`, 'gi')

/** Reads the address of a service on the host itself, such as "localhost:5173/docs". */
export function localServiceUrl(href: string): ServiceLinkTarget | null {
  const [, scheme, name, digits] = localAddress.exec(href) ?? []
  const port = Number(digits)
  if (!name || port < 1 || port > 65_535) return null
  const url = parsedAddress(scheme ? href : `http://${href}`)
  if (!url || url.username || url.password) return null
  return { url, port, host: name === '0.0.0.0' ? '127.0.0.1' : name.replace(/[[\]]/g, '') }
}

/** Reads any web address that the server can forward. */
export function forwardServiceUrl(href: string): ServiceLinkTarget | null {
  const target = localServiceUrl(href)
  if (target) return target
  const url = /^(?:https?:)?\/\//i.test(href) ? parsedAddress(href, location.href) : null
  if (!url?.hostname || !/^https?:$/.test(url.protocol) || url.username || url.password) return null
  const port = Number(url.port) || (url.protocol === 'https:' ? 443 : 80)
  return { url, port, host: url.hostname.replace(/[[\]]/g, '') }
}

/** Makes links of the services on the host that a text names. */
export function linkLocalServices(root: Node): void {
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const found: Text[] = []
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    if (/:\d/.test(text.data) && !text.parentElement?.closest('a, pre, .katex')) found.push(text)
  }
  for (const text of found) {
    const parts = linked(text.data)
    if (parts.length > 1) text.replaceWith(...parts)
  }
}

function linked(text: string): (string | Node)[] {
  const parts: (string | Node)[] = []
  let end = 0
  for (const { 0: match, index } of text.matchAll(localInText)) {
    const address = match.replace(/[.,;!?()[\]{}]+$/, '')
    if (!localServiceUrl(address)) continue
    const link = document.createElement('a')
    link.setAttribute('href', /^https?:/i.test(address) ? address : `http://${address}`)
    link.textContent = address
    parts.push(text.slice(end, index), link)
    end = index + address.length
  }
  return [...parts, text.slice(end)]
}
