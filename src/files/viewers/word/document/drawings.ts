import { attributeOf, childOf, unwrap, wordElement, wordText } from './xml'

// The renderer makes an SVG of each drawing of an older form. Word writes one beside each of its newer ones, too, for
// readers like it; other programs don't.

/** Puts drawings into the words that the renderer knows. It passes over all others, with the text in them. */
export function withKnownDrawings(part: Document): void {
  for (const text of part.querySelectorAll('drawing txbxContent')) {
    const shape = wordElement(part, 'shape')
    text.closest('drawing')!.before(wordElement(part, 'pict', shape))
    shape.append(wordElement(part, 'textbox', text))
  }
  for (const drawing of part.querySelectorAll('drawing')) {
    if (drawing.querySelector('wsp') && !drawing.querySelector('pic, graphicFrame')) drawing.remove()
  }
  for (const art of part.querySelectorAll('textpath')) {
    const text = wordElement(part, 'r', wordText(part, attributeOf(art, 'string') ?? ''))
    art.parentElement!.removeAttribute('fillcolor') // that of the letters
    art.replaceWith(
      wordElement(part, 'textbox', wordElement(part, 'txbxContent', wordElement(part, 'p', text))),
    )
  }
  for (const object of part.querySelectorAll('object')) {
    const picture = object.querySelector('imagedata')
      ? []
      : [wordElement(part, 'shape', wordElement(part, 'imagedata'))]
    if (picture.length) object.replaceChildren(...picture)
    rename(object, 'pict')
  }
  for (const group of part.querySelectorAll('pict group')) unwrap(group)
  for (const shape of part.querySelectorAll('roundrect, polyline, curve, arc')) rename(shape, 'shape')
}

/** Of a content's two forms the older one stays, which the renderer knows, unless there is none. */
export function chooseForms(part: Document): void {
  const forms = part.querySelectorAll('AlternateContent')
  for (const either of forms) {
    const older = childOf(either, 'Fallback')
    const isEmpty = Array.from(older?.children ?? []).every(
      ({ localName, childElementCount }) => localName === 'pict' && !childElementCount, // as LibreOffice writes it
    )
    const chosen = isEmpty ? childOf(either, 'Choice') : older
    for (const form of Array.from(either.children)) if (form !== chosen) form.remove()
  }
  const isForm = ({ localName }: Element) => /^(AlternateContent|Choice|Fallback)$/.test(localName)
  for (const either of forms) if (either.isConnected) unwrap(either, isForm)
}

function rename(element: Element, name: string): void {
  const renamed = wordElement(element.ownerDocument, name)
  for (const { namespaceURI, name: attribute, value } of element.attributes) {
    renamed.setAttributeNS(namespaceURI, attribute, value)
  }
  element.before(renamed)
  renamed.append(element)
  unwrap(element)
}
