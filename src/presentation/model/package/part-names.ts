/**
 * Converts between part names, which begin with "/", and entry names, which lack it, and finds the
 * part that a relationship points at or that holds a part's relationships. Names built here from a
 * target, an entry name or another part pass through validatePartName, so the caller gets a
 * checked name or an exception. partNameToEntryName only drops the first character and checks
 * nothing.
 */
export const contentTypesEntryName = '[Content_Types].xml'

/** Gives the name back when it can name a part, else throws. */
export function validatePartName(name: string): string {
  if (!name) throw new Error('part name is empty')
  if (!name.startsWith('/')) throw new Error(`part name must start with "/": ${name}`)
  // The bare "/" gets past this test, but its only segment is "", so the empty-segment test
  // refuses it.
  if (name.length > 1 && name.endsWith('/')) throw new Error(`part name must not end with "/": ${name}`)
  const segments = name.slice(1).split('/')
  if (segments.includes('')) throw new Error(`part name contains empty segment: ${name}`)
  if (segments.includes('.') || segments.includes('..')) {
    throw new Error(`part name contains "." or ".." segment: ${name}`)
  }
  return name
}

/** The part that an internal relationship of `sourcePartName` points at. */
export function resolveRelationshipTarget(sourcePartName: string, target: string): string {
  if (!target) throw new Error('relationship target is empty')
  if (target.startsWith('/')) return validatePartName(target)
  // From "/ppt/slides/slide1.xml" the path starts as ppt, slides; the target "../media/a.png" pops
  // slides and gives "/ppt/media/a.png".
  const path = partDirectory(sourcePartName).split('/').filter(Boolean)
  for (const segment of target.split('/')) {
    if (segment === '..') {
      if (!path.length) throw new Error(`relationship target "${target}" escapes the package root`)
      path.pop()
    } else if (segment && segment !== '.') {
      path.push(segment)
    }
  }
  return validatePartName(`/${path.join('/')}`)
}

export const partNameOfEntry = (entryName: string) => validatePartName(`/${entryName}`)
export const partNameToEntryName = (partName: string) => partName.slice(1)
export const sameNameIgnoringCase = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()
const partDirectory = (partName: string) => partName.slice(0, Math.max(0, partName.lastIndexOf('/'))) || '/'
const partFileName = (partName: string) => partName.slice(partName.lastIndexOf('/') + 1)

export function relationshipsPartName(partName: string): string {
  const directory = partDirectory(partName)
  // "/ppt/a.xml" gives "/ppt/_rels/a.xml.rels", and the bare "/" gives "/_rels/.rels".
  return validatePartName(`${directory === '/' ? '' : directory}/_rels/${partFileName(partName)}.rels`)
}

/** What follows the last dot of the file name, in lower case; null without a dot. */
export function partExtension(partName: string): string | null {
  const fileName = partFileName(partName)
  const dot = fileName.lastIndexOf('.')
  // A leading dot counts too, so ".rels" has the extension "rels".
  return dot < 0 ? null : fileName.slice(dot + 1).toLowerCase()
}
