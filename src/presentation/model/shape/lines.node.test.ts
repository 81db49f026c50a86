/*
 * Feeds small line markup through a test deck and checks what the line getters report after
 * merging. A shape's own `a:ln` is laid over the line of its style, and where neither names a fill
 * that can be drawn, over that of a placeholder on the layout or master. The shared `formats`
 * supplies the theme's only line style, so `styled(1)` picks it and `styled(0)` picks no line.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import { openTestSlide, testShape } from '../../test-deck'
import {
  getLineCap,
  getLineColor,
  getLineDash,
  getLineEffective,
  getLineEnds,
  getLineGradient,
  getLineJoin,
  getLineSketchStyle,
} from './lines'

const solid = (color: string) => `<a:solidFill><a:srgbClr val="${color}"/></a:solidFill>`
const styled = (idx: number) =>
  `<p:style><a:lnRef idx="${idx}"><a:schemeClr val="accent1"/></a:lnRef></p:style>`
/**
 * The `phClr` here stands for the colour that the shape's `a:lnRef` passes in, accent1 with
 * `styled`.
 */
const formats = `<a:fillStyleLst/><a:lnStyleLst><a:ln w="12700" cap="rnd"><a:solidFill><a:schemeClr val="phClr"/>
  </a:solidFill><a:prstDash val="solid"/><a:miter lim="800000"/></a:ln></a:lnStyleLst>`

test("a shape's own line changes only what it names in the line of its style", () => {
  // `a:round` takes the join slot, so the style's `a:miter` is dropped although the names differ.
  // The width 28575 wins over 12700, while `cap` and the fill come from the style.
  const own = `<a:ln w="28575"><a:prstDash val="dash"/><a:round/><a:headEnd type="oval" w="lg" len="huge"/></a:ln>`
  const { shapes } = openTestSlide(testShape({ properties: own, after: styled(1) }), {
    theme: { formats },
  })
  const shape = shapes[0]!
  assert.deepEqual(getLineEffective(shape), {
    kind: 'solid',
    color: 'scheme:accent1',
    widthEmu: 28575,
  })
  assert.deepEqual(
    [getLineColor(shape), getLineCap(shape), getLineDash(shape), getLineJoin(shape)],
    ['#4472C4', 'rnd', 'dash', 'round'],
  )
  // "huge" is no known size, so `length` is left out rather than passed on.
  assert.deepEqual(getLineEnds(shape, 'head'), { type: 'oval', width: 'lg' })
  assert.equal(getLineEnds(shape, 'tail'), null)
})

test('a line comes from the shape, its style or its placeholder', () => {
  const stops = '<a:gsLst><a:gs pos="0"><a:schemeClr val="accent2"/></a:gs></a:gsLst>'
  // `a:pattFill` is no fill that the reader knows, so this line alone has no style and the search
  // goes on to the placeholders.
  const ownDetails =
    '<a:ln w="5" cap="sq"><a:pattFill/><a:prstDash val="dash"/><a:tailEnd type="oval"/></a:ln>'
  const cases: [what: string, markup: string, kind: string, color: string | null][] = [
    ['nothing at all', testShape(), 'inherit', null],
    ['style without a line', testShape({ after: styled(0) }), 'none', null],
    [
      'own colour over it',
      testShape({ after: styled(0), properties: `<a:ln>${solid('FF0000')}</a:ln>` }),
      'solid',
      '#FF0000',
    ],
    [
      'own gradient',
      testShape({ after: styled(1), properties: `<a:ln><a:gradFill>${stops}</a:gradFill></a:ln>` }),
      'gradient',
      null,
    ],
    ['placeholder', testShape({ placeholder: 'type="title"', properties: ownDetails }), 'solid', '#00FF00'],
    ['other type', testShape({ placeholder: 'type="ctrTitle"' }), 'inherit', null],
  ]
  // The layout's `a:solidFill` holds no colour and is passed over, which lets the master's green
  // line through.
  const { shapes } = openTestSlide(cases.map(([, markup]) => markup).join(''), {
    theme: { formats },
    layout: testShape({ placeholder: 'type="title"', properties: '<a:ln><a:solidFill/></a:ln>' }),
    master: testShape({
      placeholder: 'type="title"',
      properties: `<a:ln w="9">${solid('00FF00')}<a:prstDash val="dot"/><a:round/></a:ln>`,
    }),
  })
  // The markups were joined in the order of `cases`, so an index finds the same case in both.
  cases.forEach(([what, , kind, color], index) => {
    assert.equal(getLineEffective(shapes[index]!).kind, kind, what)
    assert.equal(getLineColor(shapes[index]!), color, what)
  })
  const title = shapes[4]!
  // The width 5 is the shape's own and beats the master's 9; only the fill and the round join are
  // inherited.
  assert.deepEqual(getLineEffective(title), { kind: 'solid', color: '#00FF00', widthEmu: 5 })
  assert.deepEqual(
    [getLineCap(title), getLineDash(title), getLineJoin(title), getLineEnds(title, 'tail')],
    ['sq', 'dash', 'round', { type: 'oval' }],
  )
  assert.equal(getLineGradient(shapes[3]!)?.stops[0]?.resolvedColor, '#ED7D31')
})

// Both shapes hold the same sketch markup and differ only in the `uri`, so the second proves that
// the content alone is not enough.
test('a hand-drawn line is known by its extension', () => {
  const line = (uri: string) => `<a:ln><a:extLst><a:ext uri="{${uri}}"><ask:lineSketchStyleProps
    xmlns:ask="http://schemas.microsoft.com/office/drawing/2018/sketchyshapes"><ask:type><ask:lineSketchFreehand/>
    </ask:type></ask:lineSketchStyleProps></a:ext></a:extLst></a:ln>`
  const { shapes } = openTestSlide(
    testShape({ properties: line('C807C97D-BFC1-408E-A445-0C87EB9F89A2') }) +
      testShape({ properties: line('0') }),
  )
  assert.deepEqual(shapes.map(getLineSketchStyle), ['freehand', null])
})
