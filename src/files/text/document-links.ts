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
