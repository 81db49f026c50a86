/*
 * Checks both steps for pictures in a real layout: `mendPictures` with a metafile built number by
 * number, and `fitPictures` with a cropped picture whose edges are measured against its box.
 */
import { assert, test } from 'vitest'
import { fitPictures, mendPictures } from './pictures'

/** A metafile of 100 × 50 with a filled triangle. Each record begins with its type and its size. */
function metafile(): string {
  const records = [
    [59, 8],
    [27, 16, 10, 10],
    [6, 44, 0, 0, 0, 0, 2, 90, 10, 50, 40],
    [60, 8],
    [62, 24, 0, 0, 0, 0],
    [14, 20, 0, 0, 20],
  ]
  const body = records.flat()
  const header = Object.assign(new Array(22).fill(0), { 0: 1, 1: 88, 4: 100, 5: 50, 10: 0x464d4520 })
  // The length in bytes and the count of records, header included: 4 × (22 + 30) = 208, and 6 + 1
  // = 7.
  header.splice(12, 2, 4 * (header.length + body.length), records.length + 1)
  const bytes = new Uint8Array(Uint32Array.from([...header, ...body]).buffer)
  return `data:image/x-emf;base64,${btoa(String.fromCharCode(...bytes))}`
}

test('a plain metafile is drawn, and a picture that cannot be leaves a note of its size', async () => {
  const body = document.createElement('div')
  body.innerHTML = `<img src="${metafile()}">
    <img src="data:image/x-wmf;base64,183Gmg==" style="width: 90pt"><img style="width: 30pt">`

  await mendPictures(body, new AbortController().signal)

  const [drawn, ...notes] = body.children as unknown as [HTMLImageElement, ...HTMLElement[]]
  await drawn.decode()
  assert.equal(drawn.naturalWidth, 100)
  assert.deepEqual(
    notes.map(note => `${note.textContent} ${note.style.width}`),
    ['图片无法预览 90pt', '图片无法预览 30pt'],
  )
})

test('what is left of a cropped picture fills its box', () => {
  const size = 'width: 90px; height: 30px'
  // A quarter is cut from the top and the left, so the origin becomes 100% 100% and the right and
  // bottom edges stay put. Scaled about its middle, the picture would stand out by 15 px and 5 px.
  const crop = 'clip-path: rect(25% 100% 100% 25%); transform: scale(1.3333, 1.3333)'
  document.body.innerHTML = `<div style="${size}"><img style="${size}; ${crop}"></div>`
  fitPictures(document.body)
  const [box, picture] = ['div', 'img'].map(name => document.querySelector(name)!.getBoundingClientRect())
  assert.closeTo(picture!.right, box!.right, 0.1)
  assert.closeTo(picture!.bottom, box!.bottom, 0.1)
})
