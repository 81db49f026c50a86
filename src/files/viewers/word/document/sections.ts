import { attributeOf, childOf, valueIn, wordElement } from './xml'

/**
 * Tells the renderer where a section begins a page, which it would do for each, even for two columns in the middle of
 * a text; and gives each section the headers and footers that it has from the one before.
 */
export function settleSections(text: Document): void {
  for (const rendered of text.querySelectorAll('lastRenderedPageBreak')) rendered.remove()
  const sections = text.querySelectorAll('sectPr:not(sectPrChange *)')
  for (const [index, section] of sections.entries()) {
    const next = sections[index + 1]
    if (!next) break
    if (beginsPage(next, section)) {
      const pageBreak = wordElement(text, 'br')
      pageBreak.setAttributeNS(pageBreak.namespaceURI, 'w:type', 'page')
      section.closest('p')?.append(wordElement(text, 'r', pageBreak))
    }
    for (const reference of section.querySelectorAll('headerReference, footerReference')) {
      const isSame = (own: Element) =>
        own.localName === reference.localName && attributeOf(own, 'type') === attributeOf(reference, 'type')
      if (!Array.from(next.children).some(isSame)) next.prepend(reference.cloneNode())
    }
  }
}

/** No page can have two sizes. */
function beginsPage(section: Element, before: Element): boolean {
  const [own, other] = [section, before].map(part => childOf(part, 'pgSz'))
  const differs = (name: string) => attributeOf(own, name) !== attributeOf(other, name)
  return valueIn(section, 'type') !== 'continuous' || differs('w') || differs('h')
}
