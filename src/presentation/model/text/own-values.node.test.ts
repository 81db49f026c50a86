/*
 * Checks that the getters for text and shapes report what an element states itself, and leave out
 * what it would inherit. Each test writes a small piece of slide XML, opens it as a deck and
 * compares the getters' answers with literal values. The cases also cover how a character range is
 * turned into paragraphs, and how transforms stay with a colour that no theme has resolved.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import * as library from '../..'
import { openTestSlide, testShape } from '../../test-deck'
import { getBulletStyle } from './own-values'
import { getRunFormatEffective } from './text-inheritance'

const shapeOf = (paragraphs: string) =>
  openTestSlide(testShape({ text: `<a:bodyPr/>${paragraphs}` })).shapes[0]!

test('a range selects the paragraphs that it touches, and cuts no character in two', () => {
  const paragraph = (text: string, level: number) =>
    `<a:p><a:pPr lvl="${level}"/><a:r><a:t>${text}</a:t></a:r></a:p>`
  const shape = shapeOf(paragraph('abc', 1) + paragraph('d😀', 2) + paragraph('', 3))
  // Positions count UTF-16 units, with one more between paragraphs: "abc" is 0 to 3, "d😀" is 4 to
  // 7 and the empty paragraph is 8. A range that ends where a paragraph starts, such as 0 to 4,
  // leaves that paragraph out, but an empty range at 4 selects it.
  const cases: [start: number, end: number, levels: number[]][] = [
    [3, 3, [1]],
    [4, 4, [2]],
    [0, 4, [1]],
    [3, 5, [1, 2]],
    [8, 8, [3]],
  ]
  for (const [start, end, levels] of cases) {
    assert.deepEqual(library.getParagraphLevel(shape, { start, end }), levels, `${start} to ${end}`)
  }
  // In turn: an end between the two halves of the emoji, a negative start, an end before the
  // start, an end past 8, and a fraction.
  for (const [start, end] of [
    [0, 6],
    [-1, 0],
    [2, 1],
    [0, 9],
    [0.5, 1],
  ] as const) {
    assert.throws(
      () => library.selectParagraphs(shape, { start, end }),
      /^RangeError: paragraph level: range must/,
    )
  }
})

test('a paragraph and a run tell what they state themselves, and nothing else', () => {
  const shape = shapeOf(`<a:p><a:pPr algn="ctr" lvl="2" marL="10" indent="-5">
    <a:buClr><a:schemeClr val="accent1"/></a:buClr><a:buSzPct val="75000"/><a:buFontTx/>
    <a:buChar char="–"/><a:buNone/></a:pPr>
    <a:r><a:rPr b="1"/><a:t>a</a:t></a:r><a:endParaRPr sz="900"/></a:p>
    <a:p><a:pPr algn="centre" lvl="x"/><a:r><a:t>b</a:t></a:r></a:p>`)
  // Object.values drops the field names, so the expected lists depend on the order in which the
  // getters build their results.
  const told = (index: number) => [
    library.getParagraphAlignment(shape, index),
    library.getParagraphLevel(shape, index),
    Object.values(library.getParagraphIndents(shape, index)),
    getBulletStyle(shape, index),
    Object.values(library.getBulletFormat(shape, index)),
    library.getRunFormat(shape, index, 0),
    library.getEndParagraphFormat(library.getParagraph(shape, index)),
  ]
  assert.deepEqual(told(0), [
    'ctr',
    2,
    [10, null, -5],
    { char: '–' },
    ['#4472C4', 0.75, null, null],
    { bold: true },
    { size: 9 },
  ])
  // An unknown alignment gives null and an unreadable level gives 0. Without an a:rPr or
  // a:endParaRPr the format is null, not an empty object.
  assert.deepEqual(told(1), [null, 0, [null, null, null], null, [null, null, null, null], null, null])
})

test('a shape tells what it states itself, and nothing of its placeholder on the layout', () => {
  const stating = testShape({
    placeholder: 'idx="1"',
    properties: '<a:noFill/><a:effectLst/>',
    text: `<a:bodyPr anchor="b" vert="eaVert" lIns="5" numCol="17"><a:normAutofit fontScale="62500"/></a:bodyPr>
      <a:p><a:br/><a:r><a:rPr i="1"/><a:t>a</a:t></a:r></a:p>`,
  })
  const silent = testShape({ placeholder: 'idx="1"', text: 'b' })
  // The same placeholder stands on the layout with every property set, so a getter that looked
  // there would give the silent shape values too.
  const { shapes } = openTestSlide(stating + silent, { layout: stating })
  const told = shapes.map(shape => [
    library.getOwnFill(shape).kind,
    library.hasEffects(shape),
    library.getTextAnchor(shape),
    library.getTextVert(shape),
    library.getTextInsets(shape)?.left,
    library.getTextColumns(shape)?.count,
    library.getAutofitParams(shape)?.fontScale,
    library.getParagraphRuns(shape, 0).map(entry => entry.format),
  ])
  assert.deepEqual(told, [
    ['none', true, 'bottom', 'eaVert', 5, 17, 0.625, [null, { italic: true }]],
    ['inherit', false, null, null, null, undefined, undefined, [null]],
  ])
  // The XML of the silent shape comes back as it was written, with only the declaration in front.
  assert.equal(
    library.getShapeXml(shapes[1]!),
    `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>${silent}`,
  )
})

test('a colour that stays a name keeps its transforms, and lends them to no other colour', () => {
  const darker = '<a:schemeClr val="phClr"><a:lumMod val="75000"/></a:schemeClr>'
  const stated = `<a:solidFill>${darker}</a:solidFill><a:effectLst><a:glow rad="9">${darker}</a:glow></a:effectLst>`
  const shape = shapeOf(`<a:p><a:pPr><a:defRPr>${stated}</a:defRPr></a:pPr>
    <a:r><a:rPr>${stated}</a:rPr><a:t>a</a:t></a:r>
    <a:r><a:rPr><a:solidFill><a:srgbClr val="112233"/></a:solidFill></a:rPr><a:t>b</a:t></a:r></a:p>`)
  const { glow, ...own } = library.getRunFormat(shape, 0, 0)!
  assert.deepEqual(own, { color: 'phClr', colorTransforms: [{ kind: 'lumMod', value: 0.75 }] })
  assert.deepEqual([glow?.color, glow?.colorTransforms], [own.color, own.colorTransforms])
  // The second run states a colour that resolves by itself, so the lumMod stated beside phClr must
  // not come along with it.
  const { color, colorTransforms } = getRunFormatEffective(shape, 0, 1)
  assert.deepEqual([color, colorTransforms], ['#112233', undefined])
})
