import { wordElement } from './document/xml'

/** Parts of the page that the renderer can't draw. It gets a character of a font of ours in the place of each. */
export type Signs = Element[]

const font = 'sign-'

export function signFor(part: Document, drawn: Element, signs: Signs): Element {
  const sign = wordElement(part, 'sym')
  const set = (name: string, value: string) => sign.setAttributeNS(sign.namespaceURI, `w:${name}`, value)
  set('font', `${font}${signs.push(drawn) - 1}`)
  set('char', 'E000') // of no other font
  return sign
}

/** A header is drawn on each page, and so its signs are, too. */
export function placeSigns(body: HTMLElement, signs: Signs): void {
  for (const place of body.querySelectorAll<HTMLElement>(`span[style^="font-family: ${font}"]`)) {
    const drawn = signs[Number(place.style.fontFamily.slice(font.length))]
    if (!drawn) continue
    // The renderer counts the notes of each page from 1.
    if (drawn.className === 'note-mark') place.nextElementSibling?.remove()
    place.replaceWith(drawn.cloneNode(true))
  }
  const pages = body.querySelectorAll('section.docx')
  for (const [index, page] of pages.entries()) {
    for (const number of page.querySelectorAll('.page-number')) number.textContent = String(index + 1)
    for (const count of page.querySelectorAll('.page-count')) count.textContent = String(pages.length)
  }
}

/** Looks as the text around it. The renderer's styles would give each `span` the letters of its whole paragraph. */
export const plainElement = () => document.createElement('data')

/** A number that is known once the pages are drawn. */
export function pageSign(kind: 'page-number' | 'page-count'): Element {
  const number = plainElement()
  number.className = kind
  return number
}
