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
