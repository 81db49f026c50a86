/*
 * Checks how text formatting is resolved when it may be stated at several levels: the item itself,
 * its paragraph, the shape's list style, the layout, the master and the theme. Each test builds a
 * small slide from markup, reads it back through the effective getters and compares the merged
 * result. The fixtures state the same field at more than one level with different values, so an
 * expected value also tells which level won. A change to the merge order in the getters shows up
 * here as a value from the wrong level.
 */
import { expect, test } from 'vitest'
import { openTestSlide, testShape } from '../../test-deck'
import type { Bullet } from './paragraph-format'
import {
  getBodyPropertiesEffective,
  getParagraphPropertiesEffective,
  getRunFormatEffective,
} from './text-inheritance'

const run = (properties = '') => `<a:r>${properties}<a:t>x</a:t></a:r>`
/**
 * The level counts from 1, as in the element names (lvl1pPr), while the lvl attribute of a
 * paragraph counts from 0.
 */
const listStyle = (level: number, properties: string) =>
  `<a:bodyPr/><a:lstStyle><a:lvl${level}pPr>${properties}</a:lvl${level}pPr></a:lstStyle><a:p/>`
const fill = (slot: string) => `<a:solidFill><a:schemeClr val="${slot}"/></a:solidFill>`

test('a title takes what it leaves open from the layout, the master and the theme, the nearest first', () => {
  const { shapes } = openTestSlide(
    testShape({
      placeholder: 'type="ctrTitle"',
      text: `<a:bodyPr/><a:p>${run('<a:rPr b="1"/>')}<a:endParaRPr sz="900"/></a:p>`,
    }),
    {
      layout: testShape({
        placeholder: 'type="title"',
        text: listStyle(1, `<a:defRPr b="0" sz="4000"/>`),
      }),
      master: {
        shapes: testShape({ placeholder: 'type="title"', text: listStyle(1, '<a:defRPr sz="3000" i="1"/>') }),
        after: `<p:clrMap tx1="accent2"/><p:txStyles><p:titleStyle><a:lvl1pPr algn="ctr">
          <a:defRPr i="0" u="sng">${fill('tx1')}</a:defRPr></a:lvl1pPr></p:titleStyle></p:txStyles>`,
      },
    },
  )
  const title = shapes[0]!
  // Bold is the run's own, against b="0" on the layout. Size 40 is the layout's, against 30 on the
  // master. Italic is the master shape's, against i="0" in titleStyle, which adds the underline
  // and the colour: tx1, mapped to accent2. No level names a font, so the theme's heading face
  // fills in.
  expect(getRunFormatEffective(title, 0, 0)).toEqual({
    bold: true,
    size: 40,
    italic: true,
    underline: true,
    color: '#ED7D31',
    font: 'Calibri Light',
  })
  // A null selector reads endParaRPr instead of a run, so the size is 9 and the run's bold plays
  // no part: the layout's b="0" decides.
  expect(getRunFormatEffective(title, 0, null)).toMatchObject({ size: 9, bold: false })
  expect(getParagraphPropertiesEffective(title, 0).align).toBe('center')
})

test('each level of a list has its own look, and only placeholders know the master', () => {
  const body = `<a:bodyPr/><a:lstStyle><a:defPPr><a:defRPr sz="1000"/></a:defPPr>
    <a:lvl9pPr><a:defRPr sz="900"/></a:lvl9pPr></a:lstStyle>
    <a:p>${run()}</a:p><a:p><a:pPr lvl="1"/>${run()}</a:p><a:p><a:pPr lvl="12"/>${run()}</a:p>`
  const { shapes } = openTestSlide(
    testShape({ placeholder: 'idx="1"', text: body }) + testShape({ text: body }),
    {
      master: {
        after: `<p:txStyles><p:bodyStyle>
          <a:lvl2pPr marL="500"><a:buChar char="–"/><a:defRPr sz="2000"/></a:lvl2pPr></p:bodyStyle></p:txStyles>`,
      },
    },
  )
  const sizes = shapes.map(shape => [0, 1, 2].map(p => getRunFormatEffective(shape, p, 0).size))
  // Level 0 has no lvl1pPr and falls back to defPPr, hence 10. Level 1 has no such fallback: the
  // placeholder finds 20 in the master's bodyStyle, the text box finds nothing. A lvl of 12 is
  // clamped to the ninth level, hence 9.
  expect(sizes).toEqual([
    [10, 20, 9],
    [10, undefined, 9],
  ])
  const [placeholder, textBox] = shapes.map(shape => getParagraphPropertiesEffective(shape, 1))
  expect(placeholder).toMatchObject({ level: 1, marL: 500, bullet: { char: '–' } })
  expect(textBox).toMatchObject({ level: 1, marL: null, bullet: null })
})

test('a gradient keeps the colour of a farther level away, and the other way round', () => {
  const gradient = `<a:gradFill><a:gsLst><a:gs pos="50%"><a:srgbClr val="ff0000"/></a:gs></a:gsLst></a:gradFill>`
  const { shapes } = openTestSlide(
    testShape({
      text: `<a:bodyPr/><a:lstStyle><a:lvl1pPr><a:defRPr>${gradient}</a:defRPr></a:lvl1pPr>
        <a:lvl2pPr><a:defRPr>${fill('accent1')}</a:defRPr></a:lvl2pPr></a:lstStyle>
        <a:p>${run(`<a:rPr>${fill('accent2')}</a:rPr>`)}</a:p>
        <a:p><a:pPr lvl="1"/>${run(`<a:rPr>${gradient}</a:rPr>`)}</a:p>`,
    }),
  )
  const [colored, shaded] = [0, 1].map(index => getRunFormatEffective(shapes[0]!, index, 0))
  // Colour and gradient exclude each other across levels. If the merge treated them as separate
  // fields, the run's accent2 would come back together with the list style's gradient.
  expect([colored?.color, colored?.textFill]).toEqual(['#ED7D31', undefined])
  expect(shaded?.color).toBeUndefined()
  expect(shaded?.textFill).toMatchObject({
    kind: 'gradient',
    stops: [{ offset: 0.5, color: '#FF0000' }],
  })
})

test('spacing may be points or part of the font size, from any level', () => {
  const spacing = (name: string, percent: number) => `<a:${name}><a:spcPct val="${percent}"/></a:${name}>`
  const { shapes } = openTestSlide(
    testShape({
      placeholder: 'type="body"',
      text: `<a:bodyPr/><a:p><a:pPr><a:spcAft><a:spcPts val="600"/></a:spcAft></a:pPr>${run()}</a:p>`,
    }),
    {
      master: {
        after: `<p:txStyles><p:bodyStyle><a:lvl1pPr>${spacing('lnSpc', 90000)}${spacing('spcBef', 20000)}
          ${spacing('spcAft', 10000)}</a:lvl1pPr></p:bodyStyle></p:txStyles>`,
      },
    },
  )
  // Percentages become fractions (90000 is 0.9) and points come in hundredths (600 is 6). The
  // paragraph's own spcAft replaces the master's 10 % whole, although the kinds differ.
  expect(getParagraphPropertiesEffective(shapes[0]!, 0)).toMatchObject({
    lineSpacing: { kind: 'pct', value: 0.9 },
    spaceBefore: { kind: 'pct', value: 0.2 },
    spaceAfter: { kind: 'pts', value: 6 },
  })
})

test('every numbered bullet has its scheme, and its start where that is not 1', () => {
  // The position in this table is also the paragraph index below. A startAt of 40000 is dropped
  // while its scheme stays, and a buAutoNum without a type counts as no statement at all, so null
  // and not 'none'.
  const cases: [markup: string, bullet: Bullet | null][] = [
    ['<a:buNone/>', 'none'],
    ['<a:buChar char="•"/>', 'bullet'],
    ['<a:buChar char="–"/>', { char: '–' }],
    ['<a:buAutoNum type="arabicPeriod"/>', { autoNum: 'arabicPeriod' }],
    ['<a:buAutoNum type="romanUcPeriod" startAt="4"/>', { autoNum: 'romanUcPeriod', startAt: 4 }],
    ['<a:buAutoNum type="arabicPeriod" startAt="40000"/>', { autoNum: 'arabicPeriod' }],
    ['<a:buAutoNum/>', null],
  ]
  const paragraphs = cases.map(([markup]) => `<a:p><a:pPr>${markup}</a:pPr></a:p>`)
  const { shapes } = openTestSlide(testShape({ text: `<a:bodyPr/>${paragraphs.join('')}` }))
  cases.forEach(([markup, bullet], index) => {
    expect(getParagraphPropertiesEffective(shapes[0]!, index).bullet, markup).toEqual(bullet)
  })
})

test('the body follows its layout in all that it leaves open; "horz" closes the search for a direction', () => {
  const { shapes } = openTestSlide(
    testShape({
      placeholder: 'type="subTitle"',
      text: '<a:bodyPr anchor="just" vert="horz" lIns="10" numCol="17" spcCol="5"/><a:p/>',
    }),
    {
      layout: testShape({
        placeholder: 'type="body"',
        text: `<a:bodyPr anchor="b" vert="vert270" lIns="20" rIns="30" wrap="none">
          <a:normAutofit fontScale="62500"/></a:bodyPr><a:p/>`,
      }),
    },
  )
  // "just" is no anchor the reader accepts, so the layout's "b" wins. A numCol of 17 exceeds the
  // limit of 16 and counts as absent; the gap of 5 still yields a record, with count 1. "horz"
  // stops the search before the layout's vert270 and is then reported as null.
  expect(getBodyPropertiesEffective(shapes[0]!)).toEqual({
    anchor: 'bottom',
    anchorCentered: null,
    autoFit: 'normal',
    autoFitParams: { fontScale: 0.625, lnSpcReduction: 0 },
    columns: { count: 1, gapEmu: 5 },
    wrap: 'none',
    vert: null,
    margins: { left: 10, top: null, right: 30, bottom: null },
  })
})
