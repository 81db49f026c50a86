/** A link of a document as the router needs it: a relative one begins in the document's folder. */
export function linkFromDocument(href: string, documentPath = ''): string {
  if (/^(?:[a-z][a-z\d+.-]*:|\/)/i.test(href)) return href
  // The router reads the whole as an address: a "#" or "%" in a folder's name must not count there.
  const folders = documentPath.split('/').slice(0, -1).map(encodeURIComponent)
  return [...(folders.length ? folders : ['.']), href].join('/')
}
