/*
 * Checks the paint that resolveShapePaint derives from the properties of a single test shape. The
 * helper resolves fill, line and theme from the slide as the model reports them and leaves the box
 * to its default, the shape's own bounds. The expected values are exact SVG attribute texts, so a
 * changed number format or attribute order also fails here.
 */
import { expect, test } from 'vitest'
import { getThemeContext } from '../../model/color/theme'
import { getFillEffective } from '../../model/shape/fills'
import { getLineEffective } from '../../model/shape/lines'
import { openTestSlide, testShape } from '../../test-deck'
import { resolveShapePaint } from './shape-paint'

/**
 * Half transparent, and used both as a fill and inside a line, so that each opacity attribute can
 * be checked.
 */
const red = '<a:solidFill><a:srgbClr val="FF0000"><a:alpha val="50000"/></a:srgbClr></a:solidFill>'
const gradient = `<a:gradFill rotWithShape="0"><a:gsLst>
  <a:gs pos="0"><a:schemeClr val="accent1"/></a:gs><a:gs pos="100000"><a:srgbClr val="00FF00"/></a:gs>
  </a:gsLst><a:lin ang="0"/></a:gradFill>`

/** The paint of a shape, 100 px wide unless `box` says otherwise. */
function paint(properties: string, box: [number, number, number, number] = [0, 0, 100, 50]) {
  const { slide, shapes } = openTestSlide(testShape({ properties, box }))
  const shape = shapes[0]!
  const [fill, line] = [getFillEffective(shape), getLineEffective(shape)]
  return resolveShapePaint(shape, fill, line, getThemeContext(slide))
}

test('fills are colours, paint servers or nothing', () => {
  expect(paint(red)).toMatchObject({
    fill: '#FF0000',
    fillAttrs: ' fill-opacity="0.500"',
    stroke: 'none',
    strokeWidth: 0,
  })
  expect(paint('<a:noFill/>').fill).toBe('none')
  expect(paint(gradient).defs).toContain('gradientTransform="matrix(1.000000 ')
  const pattern = paint(
    '<a:pattFill prst="cross"><a:fgClr><a:schemeClr val="accent2"/></a:fgClr></a:pattFill>',
  )
  expect(pattern.defs).toContain('stroke="#ED7D31"')
  expect(pattern.fill).toMatch(/^url\(#vxdef-/)
})

test('outlines keep their dash, ends and opacity', () => {
  // 19050 EMU are 2 px, so the dash of 8 and 6 px is 4 and 3 line widths long.
  const dashed = paint(`<a:ln w="19050" cap="rnd">${red}<a:prstDash val="dash"/><a:bevel/></a:ln>`)
  expect(dashed.strokeWidth).toBe(19050)
  expect(dashed.strokeAttrs).toBe(
    ' stroke-opacity="0.500" stroke-dasharray="8.00 6.00" stroke-linecap="round" stroke-linejoin="bevel"',
  )
  // A double line of 1 px is widened to 2 px.
  expect(paint(`<a:ln w="9525" cmpd="dbl">${red}</a:ln>`).strokeWidth).toBe(19050)

  const arrow = paint(
    `<a:ln w="9525">${red}<a:headEnd type="none"/><a:tailEnd type="stealth" w="lg" len="sm"/></a:ln>`,
  )
  // A short, wide head is 3 line widths long and 7 across, so its tip stands at 3 and 3.5.
  expect(arrow.defs).toContain('refX="3" refY="3.5"')
  // The notch lies at 0.4 * 3, with the rounding error of floating point left in the text.
  expect(arrow.defs).toContain('d="M0 0L3 3.5L0 7L1.2000000000000002 3.5z" fill="#FF0000"')
  // The anchored pattern also proves that a head end of type "none" adds no marker.
  expect(arrow.markerAttrs).toMatch(/^ marker-end="url\(#vxdef-\w+\)"$/)
})

test('a gradient outline also shows on a level line', () => {
  const line = paint(
    `<a:ln w="38100">${gradient}<a:headEnd type="oval"/><a:tailEnd type="oval"/></a:ln>`,
    [10, 20, 100, 0],
  )
  // The line is 4 px wide and has no height, so the gradient's box is 4 px high and begins 2 px
  // above y = 20.
  expect(line.defs).toContain('gradientTransform="matrix(100.0000 0.0000 0.0000 4.0000 10.0000 18.0000)"')
  // The head takes the colour of the first stop, the tail that of the last.
  expect(line.defs.match(/<ellipse [^>]*fill="([^"]*)"/g)!.join()).toMatch(/#4472C4.*#00FF00/)
})
