/*
 * Checks where the fill of a shape comes from and how solid, gradient and pattern fills are read.
 * The helpers at the top write the markup, and `formats` is the theme's list of fills that
 * `fillRef` points into by index. Each test opens one slide with a shape per case and compares the
 * results in the order of the shapes.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import { openTestSlide, testShape } from '../../test-deck'
import type { ShapeHandle } from '../deck/handles'
import {
  getFillColorEffective,
  getFillEffective,
  getFillOpacityEffective,
  getGradientFillEffective,
  getPatternFillEffective,
} from './fills'

const solid = (color: string) => `<a:solidFill><a:srgbClr val="${color}"/></a:solidFill>`
const scheme = (slot: string, transforms = '') => `<a:schemeClr val="${slot}">${transforms}</a:schemeClr>`
const fillRef = (idx: number, color = '') => `<p:style><a:fillRef idx="${idx}">${color}</a:fillRef></p:style>`
const gradient = (inner: string, attrs = '') => `<a:gradFill ${attrs}>${inner}</a:gradFill>`
/**
 * The stop at the end comes first on purpose: the result must keep the order of the file.
 */
const twoStops = `<a:gsLst><a:gs pos="100000"><a:srgbClr val="00ff00"/></a:gs>
  <a:gs pos="0">${scheme('accent1', '<a:lumMod val="75000"/><a:alpha val="40000"/>')}</a:gs></a:gsLst>`

/**
 * In a theme's entry `phClr` stands for the colour that the reference brings along. Indexes 1 and
 * 2 mean the solid and the gradient fill here, and 1001 the first of the background fills.
 */
const formats = `<a:fillStyleLst><a:solidFill>${scheme('phClr', '<a:shade val="50000"/>')}</a:solidFill>
    ${gradient(`<a:gsLst><a:gs pos="0">${scheme('phClr')}</a:gs></a:gsLst>`)}</a:fillStyleLst>
  <a:lnStyleLst/><a:effectStyleLst/><a:bgFillStyleLst>${solid('123456')}</a:bgFillStyleLst>`

/**
 * Members go inside the group's markup, so calls can be nested to put a group in a group.
 */
const group = (fill: string, members: string) =>
  `<p:grpSp><p:nvGrpSpPr><p:cNvPr id="9" name="Group"/></p:nvGrpSpPr><p:grpSpPr>${fill}</p:grpSpPr>${members}</p:grpSp>`

test('a shape shows its own fill, else that of its group, its style or its placeholder', () => {
  // The member leaves its fill to its group but also has a style. Without a group it must come out
  // as "inherit", which shows that the style does not step in.
  const member = testShape({ properties: '<a:grpFill/>', after: fillRef(1, scheme('accent2')) })
  const cases: [what: string, markup: string, kind: string, color: string | null][] = [
    [
      'own colour over the style',
      testShape({ properties: solid('FF0000'), after: fillRef(1) }),
      'solid',
      '#FF0000',
    ],
    ['own noFill over the style', testShape({ properties: '<a:noFill/>', after: fillRef(1) }), 'none', null],
    ['nothing at all', testShape(), 'inherit', null],
    ['group of a group', group(solid('00AA00'), group('<a:grpFill/>', member)), 'solid', '#00AA00'],
    ['group fill without a group', member, 'inherit', null],
    // Accent 2 halved in linear light: the reference's transforms come first, then those of the theme's entry
    [
      'style',
      testShape({ after: fillRef(1, scheme('accent2', '<a:lumMod val="50000"/>')) }),
      'solid',
      '#5F2906',
    ],
    ['style without a colour', testShape({ after: fillRef(1) }), 'solid', null],
    ['style without a fill', testShape({ after: fillRef(0) }), 'none', null],
    ['style without a background', testShape({ after: fillRef(1000) }), 'none', null],
    ['style from the backgrounds', testShape({ after: fillRef(1001) }), 'solid', '#123456'],
    ['same index on the layout', testShape({ placeholder: 'type="title" idx="4"' }), 'solid', '#2F5597'],
    ['same type on the layout', testShape({ placeholder: 'type="body" idx="77"' }), 'background', null],
    ['only on the master', testShape({ placeholder: 'type="title"' }), 'solid', '#0000FF'],
    ['centred titles are no titles here', testShape({ placeholder: 'type="ctrTitle"' }), 'inherit', null],
  ]
  // Accent 1 at 75 % luminance, which is the #2F5597 expected of the title that matches by index.
  const dark = `<a:solidFill>${scheme('accent1', '<a:lumMod val="75000"/>')}</a:solidFill>`
  // The layout's picture placeholder shares only its index with the title "idx=4", and its body
  // placeholder only its type with "idx=77", so each case proves one way of matching. A title
  // without an index finds no partner on the layout and reaches the blue one on the master.
  const { shapes } = openTestSlide(cases.map(([, markup]) => markup).join(''), {
    theme: { formats },
    layout:
      testShape({ placeholder: 'type="pic" idx="4"', properties: dark }) +
      testShape({ placeholder: 'type="body" idx="1"' }).replace('<p:sp>', '<p:sp useBgFill="1">'),
    master: testShape({ placeholder: 'type="title"', properties: solid('0000FF') }),
  })
  // Groups are listed among the shapes too. Without this filter the indexes would no longer agree
  // with those of the cases.
  const drawn = shapes.filter(shape => shape.snapshot.kind === 'shape')
  cases.forEach(([what, , kind, color], index) => {
    assert.equal(getFillEffective(drawn[index]!).kind, kind, what)
    assert.equal(getFillColorEffective(drawn[index]!), color, what)
  })
})

test('gradients keep their stops with colours of the slide, their shape and their direction', () => {
  // Percent signs and plain 100000ths are mixed, and both must give 0.5.
  const focus = '<a:fillToRect l="50000" t="50%" r="50000" b="50000"/>'
  const { shapes } = openTestSlide(
    testShape({ properties: gradient(`${twoStops}<a:lin ang="5400000" scaled="0"/>`, 'rotWithShape="0"') }) +
      testShape({ properties: gradient(`${twoStops}<a:path path="circle">${focus}</a:path>`) }) +
      testShape({ properties: gradient('<a:gsLst><a:gs><a:srgbClr val="FF0000"/></a:gs></a:gsLst>') }) +
      testShape({ after: fillRef(2, scheme('accent2')) }),
    { theme: { formats } },
  )
  const [linear, round, empty, styled] = shapes.map(shape => getGradientFillEffective(shape))
  // A `lumMod` of 75000 keeps 75 % of the luminance and is told as a brightness of -0.25. The
  // reference keeps the bare slot name, while the resolved colour has the change applied.
  const stops = [
    { offset: 1, color: '#00FF00', resolvedColor: '#00FF00' },
    { offset: 0, color: 'scheme:accent1', opacity: 0.4, brightness: -0.25, resolvedColor: '#2F5597' },
  ]
  assert.deepEqual(linear, { stops, angleDeg: 90, rotateWithShape: false, scaled: false })
  const middle = { left: 0.5, top: 0.5, right: 0.5, bottom: 0.5 }
  assert.deepEqual(round, { stops, angleDeg: 0, path: 'circle', focus: middle })
  // Its only stop has no position and is therefore unusable, which leaves no gradient at all.
  assert.equal(empty, null)
  // Accent 2 arrives through the reference and takes the place of `phClr` in the theme's gradient.
  assert.equal(styled?.stops[0]?.resolvedColor, '#ED7D31')
})

test('pattern colours and opacity are read with the fill', () => {
  // The master maps `tx1` to accent 6, hence the green foreground. No style reference gives
  // `phClr` a colour here, so the background falls back to white.
  const colors = `<a:fgClr>${scheme('tx1')}</a:fgClr><a:bgClr>${scheme('phClr')}</a:bgClr>`
  const { shapes } = openTestSlide(
    testShape({ properties: `<a:pattFill prst="foo">${colors}</a:pattFill>` }) +
      testShape({ properties: `<a:solidFill>${scheme('bg1', '<a:alpha val="25000"/>')}</a:solidFill>` }),
    { master: { after: '<p:clrMap tx1="accent6"/>' } },
  )
  const [pattern, glass] = shapes as [ShapeHandle, ShapeHandle]
  assert.deepEqual(getPatternFillEffective(pattern), {
    preset: 'pct50',
    foreground: '#70AD47',
    background: '#FFFFFF',
  })
  // With `preserveTheme` the name from the file is returned, before the colour map is applied.
  assert.equal(getPatternFillEffective(pattern, { preserveTheme: true })?.foreground, 'tx1')
  assert.equal(getFillOpacityEffective(glass), 0.25)
  // Opacity is read from solid fills only, so a pattern gives null.
  assert.equal(getFillOpacityEffective(pattern), null)
})
