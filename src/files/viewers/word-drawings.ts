// The renderer makes an SVG of each drawing of an older form. Word writes one beside each of its newer ones, too, for
// readers like it; other programs don't.

/** What may hold a drawing without an older form. Only then is a part, which may have many megabytes, read for it. */
const mayLackOlderForm = /txbxContent|<w:object|<v:textpath|(?:Choice|Fallback\/)>\s*<\/mc:AlternateContent/

/** Puts drawings into the words that the renderer knows. It passes over all others, with the text in them. */
export function withKnownDrawings(xml: string): string {
  return withOlderForms(xml)
    .replace(/<\/?v:group\b[^>]*>/g, '')
    .replace(/(<\/?)v:(?:roundrect|polyline|curve|arc)\b/g, '$1v:shape')
    .replace(/(<\/?)w:object\b/g, '$1w:pict')
}

function withOlderForms(xml: string): string {
  if (!mayLackOlderForm.test(xml)) return xml
  const part = new DOMParser().parseFromString(xml, 'application/xml')
  const element = (name: string, ...content: (Node | string)[]) => {
    const created = part.createElementNS(part.documentElement.namespaceURI, `w:${name}`)
    created.append(...content)
    return created
  }
  for (const either of part.querySelectorAll('AlternateContent')) {
    const older = either.querySelectorAll(':scope > Fallback > :not(pict:empty)') // LibreOffice writes empty ones
    either.replaceWith(
      ...(older.length ? older : either.querySelectorAll(':scope > Choice:first-of-type > *')),
    )
  }
  for (const text of part.querySelectorAll('drawing txbxContent')) {
    text.closest('drawing')!.before(element('pict', element('shape', element('textbox', text))))
  }
  for (const drawing of part.querySelectorAll('drawing')) {
    if (drawing.querySelector('wsp') && !drawing.querySelector('pic, graphicFrame')) drawing.remove()
  }
  for (const art of part.querySelectorAll('textpath')) {
    const text = element('r', element('t', art.getAttribute('string') ?? ''))
    art.parentElement!.removeAttribute('fillcolor') // that of the letters
    art.replaceWith(element('textbox', element('txbxContent', element('p', text))))
  }
  for (const object of part.querySelectorAll('object')) {
    if (!object.querySelector('imagedata')) object.replaceChildren(element('shape', element('imagedata')))
  }
  return new XMLSerializer().serializeToString(part)
}

/**
 * Takes texts and pictures out of their SVG: the one is no text to a sanitiser, the other no picture to what mends
 * those. Then no paragraph holds a block, at which it would end when the page is read again.
 */
export function unpackDrawings(body: HTMLElement): void {
  for (const text of body.querySelectorAll('foreignObject')) {
    const box = document.createElement('div')
    box.className = 'text-box'
    box.style.background = text.parentElement?.getAttribute('fill')?.split(' ')[0] ?? ''
    box.append(...text.childNodes)
    text.closest('p')!.before(box)
  }
  for (const drawing of body.querySelectorAll('svg')) {
    const picture = drawing.querySelector('image')
    const floats = drawing.style.position === 'absolute'
    if (picture) drawing.replaceWith(imageOf(picture, drawing))
    else if (floats || drawing.querySelector('foreignObject')) drawing.remove() // a mere frame could hide text
  }
  for (const block of body.querySelectorAll<HTMLElement>('p div')) {
    const isLeftOut = block.style.width && !block.hasChildNodes() // a chart, say: its place tells of it
    const inline = document.createElement(isLeftOut ? 'img' : 'span')
    inline.style.cssText = block.style.cssText
    if (isLeftOut) inline.style.position = ''
    inline.append(...block.childNodes)
    block.replaceWith(inline)
  }
}

function imageOf(picture: SVGImageElement, drawing: SVGSVGElement): HTMLImageElement {
  const image = document.createElement('img')
  image.src = picture.getAttribute('href') ?? ''
  image.style.cssText = drawing.getAttribute('style') ?? ''
  // Only behind the text may it lie anywhere. All else takes the room that it needs.
  if (!(Number(image.style.zIndex) < 0)) Object.assign(image.style, { position: '', margin: '' })
  return image
}
