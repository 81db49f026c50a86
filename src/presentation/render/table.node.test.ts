/*
 * Each test builds a small table as slide XML, draws it into a frame of 200 by 100 px and compares
 * pieces of the SVG text that comes back. The helper for cells writes the markup, and the one for
 * drawing wraps it in a frame, opens it as a slide and passes the shape to the table renderer.
 * Text widths come from a fixed rule instead of a font, so row heights can be worked out by hand.
 * The gradient test alone skips the slide and calls its function directly.
 */
import { expect, test } from 'vitest'
import { getThemeContext } from '../model/color/theme'
import { openTestSlide } from '../test-deck'
import type { RenderContext } from './render-state'
import { renderTable, resampleTwoStopGradient } from './table'

const context: RenderContext = {
  groupScale: { sx: 1, sy: 1 },
  groupReflected: false,
  inverseGroupTransform: '',
  mode: 'svg',
  // At the default 18 pt, which is 24 px, a character is 12 px wide. The expected heights below
  // rest on this.
  measure: (text, { sizePx }) => ({ widthPx: text.length * sizePx * 0.5 }),
  resolveFamily: face => face ?? 'Carlito',
  ownShapes: true,
  background: { id: '', width: 1280, height: 720 },
}

/** Draws a table in a frame of 200 × 100 px, whatever sizes its grid has. */
function draw(columns: number[], rows: string[], flip = '', heights: number[] = []) {
  // Widths count only as shares of the frame, so 1000 and 3000 become 50 and 150 px.
  const grid = columns.map(width => `<a:gridCol w="${width}"/>`).join('')
  const { slide, shapes } = openTestSlide(
    `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="2" name=""/></p:nvGraphicFramePr>
      <p:xfrm ${flip}><a:off x="0" y="0"/><a:ext cx="1905000" cy="952500"/></p:xfrm>
      <a:graphic><a:graphicData><a:tbl><a:tblGrid>${grid}</a:tblGrid>
      ${rows.map((cells, row) => `<a:tr h="${heights[row] ?? 1000}">${cells}</a:tr>`).join('')}</a:tbl></a:graphicData></a:graphic>
    </p:graphicFrame>`,
  )
  return renderTable(shapes[0]!, 0, 0, 1905000, 952500, '', getThemeContext(slide), context)
}

function cell({ text = '', properties = '', attrs = '' } = {}): string {
  const body = `<a:txBody><a:bodyPr/><a:p><a:r><a:t>${text}</a:t></a:r></a:p></a:txBody>`
  return `<a:tc ${attrs}>${body}<a:tcPr>${properties}</a:tcPr></a:tc>`
}

const border = (side: string, width: number) =>
  `<a:${side} w="${width}"><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></a:${side}>`

test('cells fill the frame; merged ones draw nothing of their own', () => {
  const fill = '<a:solidFill><a:schemeClr val="accent1"/></a:solidFill>'
  const svg = draw(
    [1000, 3000],
    [
      cell({ attrs: 'gridSpan="2"', text: 'Wide' }) + cell({ attrs: 'hMerge="1"' }),
      cell({ properties: fill }) + cell(),
    ],
  )!
  // The rows state 0.1 px each but need 38.4 for a line, so both grow alike and then share the 100
  // px equally.
  expect(svg.match(/data-pptx-cell="[^"]*"><rect[^>]*>/g)).toEqual([
    'data-pptx-cell="0,0"><rect x="0.00" y="0.00" width="200.00" height="50.00" fill="none"/>',
    'data-pptx-cell="1,0"><rect x="0.00" y="50.00" width="50.00" height="50.00" fill="#4472C4"/>',
    'data-pptx-cell="1,1"><rect x="50.00" y="50.00" width="150.00" height="50.00" fill="none"/>',
  ])
  expect(svg).toContain('Wide')
  // Without rows or columns the table can't be read, and the result is null instead of an empty
  // group.
  expect(draw([], [])).toBeNull()
})

test('a row is as high as its text or its own height, and only then shares the rest of the frame', () => {
  // A line takes 28.8 px and a cell's margins 9.6; each of these words fills a line
  const lines = (count: number, attrs = '') => cell({ text: 'sixsix '.repeat(count).trim(), attrs })
  const continued = cell({ attrs: 'vMerge="1"' })
  // Puts the attribute into the cell's own properties, since the helper's attributes go on the
  // cell element.
  const turned = cell({ text: 'twelve_chars' }).replace('<a:tcPr', '<a:tcPr vert="vert270"')
  // Row one of the first case needs 5 × 28.8 + 9.6 = 153.6 px, so the table outgrows its frame. In
  // the fourth, the rows grow to 67.2 and 38.4 by their single cells; the spanning cell lacks 48
  // px of its 153.6, which the last row takes, giving 86.4. In the turned case the line length
  // grows from 12 px by 15% a step to 73.8, where the 144 px word fits on two lines; margins make
  // it 83.4.
  const cases: [rows: string[], stated: number[], heights: number[]][] = [
    [
      [lines(5) + cell(), lines(1) + cell()],
      [381000, 381000],
      [154, 154, 40, 40],
    ],
    [
      [lines(1) + cell(), lines(1) + cell()],
      [0, 586740],
      [38, 38, 62, 62],
    ],
    [
      [cell() + cell(), cell() + cell()],
      [0, 0],
      [50, 50, 50, 50],
    ],
    [
      [lines(5, 'rowSpan="2"') + lines(2), continued + lines(1)],
      [0, 0],
      [154, 67, 86],
    ],
    [
      [lines(3, 'rowSpan="2"') + lines(1), continued + lines(3)],
      [0, 0],
      [134, 38, 96],
    ],
    [
      [turned + cell(), cell() + cell()],
      [0, 0],
      [83, 83, 38, 38],
    ],
  ]
  for (const [rows, stated, heights] of cases) {
    const svg = draw([1, 1], rows, '', stated)!
    const drawn = [...svg.matchAll(/<rect[^>]* height="([^"]*)"/g)].map(match => Math.round(Number(match[1])))
    expect(drawn).toEqual(heights)
    // No word may get lost or be drawn twice. Where a case has none of these words, both sides are
    // undefined.
    expect(svg.match(/sixsix/g)?.length).toBe(rows.join().match(/sixsix/g)?.length)
  }
})

test('neighbours share one line, as wide as the wider of their borders', () => {
  const lines = (left: number, right: number) =>
    draw(
      [1, 1],
      [cell({ properties: border('lnR', left) }) + cell({ properties: border('lnL', right) })],
    )!.match(/<line[^>]*>/g)
  const line = (width: string) => [
    `<line x1="100.00" y1="0.00" x2="100.00" y2="100.00" stroke="#FF0000" stroke-width="${width}"/>`,
  ]
  expect(lines(9525, 19050)).toEqual(line('2.00'))
  expect(lines(19050, 9525)).toEqual(line('2.00'))
  // A third of a pixel is raised to the least width of 0.4.
  expect(lines(3175, 3175)).toEqual(line('0.40'))
})

test('text in a mirrored frame stays readable', () => {
  const row = cell() + cell({ text: 'Read' })
  // The cell runs from 100 to 200 px, so mirroring about its middle maps x to 300 − x. Two flips
  // together are a half turn, which needs no such correction.
  expect(draw([1, 1], [row], 'flipH="1"')).toContain('<g transform="translate(300.00 0) scale(-1 1)">')
  expect(draw([1, 1], [row], 'flipH="1" flipV="1"')).not.toContain('scale(-1 1)')
})

test('a gradient of two colours leaves the first one quickly', () => {
  const ends = [
    { offset: 0, color: '#000000' },
    { offset: 1, color: '#FFFFFF', opacity: 0 },
  ]
  const { stops } = resampleTwoStopGradient({ stops: ends, angleDeg: 90 }, null)
  expect(stops).toHaveLength(17)
  // Halfway, the first colour's weight is 0.5 to the power 1.85, about 0.277, so each channel is
  // 255 × 0.723, or B8. A missing opacity counts as 1, which makes the opacity equal to that
  // weight.
  expect(stops[8]).toMatchObject({ offset: 0.5, color: '#B8B8B8' })
  expect(stops[8]!.opacity).toBeCloseTo(0.277, 3)
})

test('a cell shows its gradient, on which its text may be white', () => {
  const stop = (at: number) => `<a:gs pos="${at}"><a:srgbClr val="102030"/></a:gs>`
  const properties = `<a:gradFill><a:gsLst>${stop(0)}${stop(100000)}</a:gsLst></a:gradFill>`
  // The back reference demands that the rectangle uses the very gradient defined before it.
  expect(draw([100], [cell({ properties })])).toMatch(
    /<linearGradient id="(.+?)".*#102030.*<rect [^>]*fill="url\(#\1\)"/,
  )
})

test('a field in a cell keeps its link', () => {
  const link = '<a:hlinkClick action="ppaction://hlinkshowjump?jump=endshow"/>'
  const field = `<a:fld type="datetime"><a:rPr>${link}</a:rPr><a:t>today</a:t></a:fld>`
  // The field becomes the second element of the paragraph, so the link must be looked up by
  // position and must not enclose the plain run before it.
  const svg = draw([100], [cell({ text: 'a' }).replace('</a:p>', `${field}</a:p>`)])
  expect(svg).toMatch(/>a<\/tspan><a href="#pptx-end-show"><tspan[^>]*>today</)
})
