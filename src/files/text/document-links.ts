import { store } from '../../shell/store'
import type { DocumentPayload } from '../../shell/types'
import { joinPath } from '../browser/file-links'

/** Where a document lies on the host: its own path may begin in its project. */
export function documentPath({ path = '', projectId }: DocumentPayload): string {
  const root = store.projects.find(({ id }) => id === projectId)?.path
  return root ? joinPath(root, path) : path
}

/** A link of a document as the router needs it: a relative one begins in the document's folder. */
export function linkFromDocument(href: string, path = ''): string {
  if (/^(?:[a-z][a-z\d+.-]*:|\/)/i.test(href)) return href
  // The router reads the whole as an address: a "#" or "%" in a folder's name must not count there.
  const folders = path.split('/').slice(0, -1).map(encodeURIComponent)
  return [...(folders.length ? folders : ['.']), href].join('/')
}

/** The heading that a link such as "#安装" names. A text's own ids are left out, so it is found by its words. */
export function headingOf(text: Element, href: string): HTMLElement | undefined {
  // Reads "%E5%AE%89" and, unlike decodeURIComponent, "100%", too.
  const wanted = lettersOf(new URLSearchParams(`a=${href.slice(1)}`).get('a')!)
  const seen = new Map<string, number>()
  return [...text.querySelectorAll<HTMLElement>('h1, h2, h3, h4, h5, h6')].find(({ textContent }) => {
    const letters = lettersOf(textContent)
    const before = seen.get(letters) ?? 0
    seen.set(letters, before + 1)
    return wanted === letters + (before || '')
  })
}

/** Hosts differ in what they make of the signs and spaces between. */
const lettersOf = (words: string) => words.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '')
