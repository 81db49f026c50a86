/*
 * Checks how text is found and counted in shapes, and how links and picture bullets are read
 * through a slide's relationships. Small decks are built from XML, the second one with
 * relationships and an image part. Error messages are compared as well, since they name the place
 * that was asked for.
 */
import { expect, test } from 'vitest'
import { openTestSlide, testShape } from '../../test-deck'
import { getParagraphRuns } from './own-values'
import {
  getParagraphCount,
  getPictureBulletBytes,
  getRunClickAction,
  getRunLanguages,
  getRunTooltip,
  hasPictureBullet,
} from './text-bodies'

const shapeWith = (paragraphs: string) =>
  openTestSlide(testShape({ text: `<a:bodyPr/>${paragraphs}` })).shapes[0]!

test('runs are counted apart from fields and breaks, and a wrong place is named', () => {
  const shape = shapeWith(`<a:p><a:r><a:rPr lang="de-DE"/><a:t>1</a:t></a:r><a:br/>
    <a:fld type="slidenum"><a:rPr lang="zh-CN"/><a:t>7</a:t></a:fld></a:p>`)
  expect(getParagraphRuns(shape, 0)).toMatchObject([
    { text: '1' },
    { kind: 'br' },
    { text: '7', type: 'slidenum' },
  ])
  // Languages come for every item, with null for the break, while run indexes count only a:r. That
  // is why run 1 is out of range below although the paragraph has three items.
  expect(getRunLanguages(shape, 0)).toEqual(['de-DE', null, 'zh-CN'])
  expect(() => getRunTooltip(shape, 0, 1)).toThrow('run index 1 out of range in paragraph 0 (have 1)')
  expect(() => getRunTooltip(shape, 3, 0)).toThrow('paragraph index 3 out of range (have 1)')

  const { shapes } = openTestSlide(`${testShape({ name: 'Empty' })}<p:pic/>`)
  // A shape without a text body counts as having no paragraphs, but asking for one of them throws.
  // A picture throws even for the count.
  expect(getParagraphCount(shapes[0]!)).toBe(0)
  expect(() => getParagraphRuns(shapes[0]!, 0)).toThrow('shape "Empty" has no <p:txBody>')
  expect(() => getParagraphCount(shapes[1]!)).toThrow('picture is not text-bearing')
})

test('links lead out of the deck or to its slides, and bullets may be pictures', () => {
  const bytes = new Uint8Array([1, 2, 3])
  const link = (id: string) =>
    `<a:r><a:rPr><a:hlinkClick r:id="${id}" tooltip="${id}" ${id === 'jump' ? 'action="ppaction://hlinksldjump"' : ''}/></a:rPr><a:t>x</a:t></a:r>`
  const { shapes } = openTestSlide(
    {
      shapes: testShape({
        text: `<a:bodyPr/><a:p><a:pPr><a:buBlip><a:blip r:embed="dot"/></a:buBlip></a:pPr>
          ${link('web')}${link('jump')}${link('lost')}</a:p>`,
      }),
      rels: {
        web: ['hyperlink', 'https://example.org'],
        jump: ['slide', '/ppt/slides/slide1.xml'],
        dot: ['image', '/ppt/media/dot.png'],
      },
    },
    { parts: { '/ppt/media/dot.png': ['image/png', bytes] } },
  )
  // "lost" has no relationship, so its action is null.
  const shape = shapes[0]!
  expect([0, 1, 2].map(run => getRunClickAction(shape, 0, run))).toMatchObject([
    { kind: 'url', url: 'https://example.org' },
    { kind: 'slide' },
    null,
  ])
  // The tooltip is read from the link element itself, wherever the link leads.
  expect(getRunTooltip(shape, 0, 1)).toBe('jump')
  expect(hasPictureBullet(shape, 0)).toBe(true)
  expect(getPictureBulletBytes(shape, 0)).toEqual(bytes)
})
