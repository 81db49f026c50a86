/*
 * Checks chart drawing by reading the SVG it produces. Some tests build a chart model in code and
 * draw it directly; others wrap chart XML in a small test deck and go through the slide's graphic
 * frame. In both, the series under test carries one marker colour, and a helper collects the
 * attributes of the elements painted in it. The expected coordinates follow from the fixed box of
 * 480 by 300 px, so a change to margins, tick steps or label sizes will move them.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import { openTestSlide } from '../../test-deck'
import { drawChart, renderChart } from './chart'
import type { ChartModel, ChartSeries } from './model'

const box = { x: 0, y: 0, w: 480, h: 300 }

/**
 * A bare column chart with four categories and neither title nor legend; `more` replaces whole
 * fields.
 */
function chart(more: Partial<ChartModel>): ChartModel {
  return { kind: 'column', categories: ['a', 'b', 'c', 'd'], series: [], ...more }
}

/**
 * The default colour is the one `drawn` searches for. A series given another colour stays out of
 * its results.
 */
function series(values: (number | null)[], more: Partial<ChartSeries> = {}): ChartSeries {
  return { name: 'S', values, color: '#123456', ...more }
}

/**
 * A refused chart becomes an empty string, so a test that looks for elements finds none instead of
 * failing on null.
 */
function draw(model: Partial<ChartModel>): string {
  return drawChart(chart(model), box, null) ?? ''
}

/** The elements that carry the test colour, each with the attributes asked for. */
function drawn(svg: string, ...names: string[]): (number | string | undefined)[][] {
  return [...svg.matchAll(/<[^>]*="#123456"[^>]*>/g)].map(([markup]) =>
    names.map(name => {
      // The space before the name keeps `x` from matching the end of a longer attribute name. An
      // attribute that is absent gives undefined.
      const value = new RegExp(` ${name}="([^"]*)"`).exec(markup)?.[1]
      // Numeric text becomes a number so that tests can calculate with it. An empty string is kept
      // as text, because `Number('')` would be 0.
      return value !== undefined && value !== '' && !Number.isNaN(Number(value)) ? Number(value) : value
    }),
  )
}

const chartType = 'application/vnd.openxmlformats-officedocument.drawingml.chart+xml'

/** What a deck shows of a chart part. */
function renderPart(markup: string): string | null {
  // The frame points to the chart only by `rId9`, which the relationships below resolve to the
  // chart part.
  const frame = `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="2" name="Chart"/></p:nvGraphicFramePr>
    <p:xfrm flipH="1"/><a:graphic><a:graphicData><c:chart r:id="rId9"/></a:graphicData></a:graphic></p:graphicFrame>`
  const { shapes } = openTestSlide(
    { shapes: frame, rels: { rId9: ['chart', '/ppt/charts/chart1.xml'] } },
    { parts: { '/ppt/charts/chart1.xml': [chartType, markup] } },
  )
  // At 9525 EMU to the pixel, this is a place of (1, 2) and a size of 480 by 300 px.
  return renderChart(shapes[0]!, 9525, 19050, 4572000, 2857500, ' transform="scale(-1 1)"', null, false)
}

const part = (plotArea: string) =>
  `<c:chartSpace xmlns:c="http://schemas.openxmlformats.org/drawingml/2006/chart" xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main">
    <c:chart><c:plotArea>${plotArea}</c:plotArea><c:legend/></c:chart></c:chartSpace>`

test('the chart of a frame is drawn at its place; text and colours of the file stay text and colours', () => {
  // The series name and the colour both hold escaped markup. Once parsed they contain real quotes
  // and angle brackets, which the drawing has to escape again.
  const column = `<c:ser><c:tx><c:strRef><c:strCache><c:pt idx="0"><c:v>&lt;b&gt;</c:v></c:pt></c:strCache></c:strRef></c:tx>
    <c:spPr><a:solidFill><a:srgbClr val="1&quot;/&gt;&lt;script&gt;"/></a:solidFill></c:spPr>
    <c:val><c:numLit><c:pt idx="0"><c:v>5</c:v></c:pt></c:numLit></c:val></c:ser>`
  const svg = renderPart(part(`<c:barChart>${column}</c:barChart>`)) ?? ''
  assert.match(svg, /^<g transform="scale\(-1 1\)"><rect x="1.00" y="2.00" width="480.00" height="300.00"/)
  assert.match(svg, /fill="#1&quot;\/&gt;&lt;SCRIPT&gt;"/)
  // The text is mirrored a second time within the flipped group, so that it reads the right way
  // round.
  assert.match(svg, /text-anchor="end"[^>]* transform="translate\([\d.]+ 0\) scale\(-1 1\)">&lt;b&gt;</)
  // An unknown chart type, a wrong root element and broken XML must each give null rather than
  // throw.
  for (const markup of [part('<c:sunChart/>'), '<c:chart xmlns:c="c"/>', '<broken']) {
    assert.equal(renderPart(markup), null, markup)
  }
})

/**
 * Colours the outline, so lines, trends and gridlines that include it are found by `drawn`.
 */
const look = '<c:spPr><a:ln><a:solidFill><a:srgbClr val="123456"/></a:solidFill></a:ln></c:spPr>'

/** A group of one series in the test colour, `more` inside it. */
function group(kind: string, values: number[], more = '', after = ''): string {
  // `more` lands inside the series and `after` beside it in the group, which is where drop lines
  // belong.
  const points = values.map((value, index) => `<c:pt idx="${index}"><c:v>${value}</c:v></c:pt>`)
  const list = `<c:val><c:numLit>${points.join('')}</c:numLit></c:val>`
  return `<c:${kind}><c:ser>${look}${more}${list}</c:ser>${after}</c:${kind}>`
}

/** An attribute of all that is drawn in the file's colour. */
const all = (plotArea: string, name: string) =>
  drawn(renderPart(part(plotArea))!, name).flatMap(([value]) => value ?? [])

test('a file gives its chart gridlines, a trend, a soft line or a web', () => {
  const doubling = [1, 2, 4, 8, 16, 32] // is its own exponential trend
  const trend = `<c:trendline>${look}<c:trendlineType val="exp"/></c:trendline>`
  // The line chart yields two paths, its line and its trend. The bar chart yields only the trend,
  // since columns have no `d` and are dropped. Both trends must retrace the line exactly.
  const [line, ...trends] = ['lineChart', 'barChart'].flatMap(kind => all(group(kind, doubling, trend), 'd'))
  assert.deepEqual(trends, [line, line])

  const [curve] = all(group('lineChart', [1, 5, 2], '<c:smooth val="1"/>'), 'd')
  // Three points joined softly make one move and two curves.
  assert.match(String(curve), /^M[^A-Z]+C[^A-Z]+C[^A-Z]+$/)
  // The centre is (230, 152) and the value 4 reaches the full radius of 128 px. The value 2
  // therefore lies 64 px out, at x 294 and 166.
  assert.deepEqual(all(group('radarChart', [4, 2, 4, 2]), 'points'), [
    '230.00,24.00 294.00,152.00 230.00,280.00 166.00,152.00',
  ])
  const axis = `<c:valAx><c:majorGridlines>${look}</c:majorGridlines></c:valAx>`
  // Values up to 5 give an axis from 0 to 6 in steps of 1, hence seven gridlines that all end at
  // the right edge of the plot.
  assert.deepEqual(all(group('barChart', [4, 5]) + axis, 'x2'), new Array(7).fill(451))
  const minor = all(group('barChart', [4, 5]) + axis.replaceAll('major', 'minor'), 'data-chart-gridline')
  // Seven major ticks leave six gaps, and four lines in each make 24.
  assert.deepEqual(minor, new Array(24).fill('minor'), 'four between each two of the others')
})

test('areas and drop lines reach from their values down to zero', () => {
  const [outline] = all(group('areaChart', [4, 5, 3]), 'd')
  // Takes the number before each comma, which is the x of each point on the outline.
  const places = [...String(outline).matchAll(/[\d.]+(?=,)/g)].map(([x]) => x)
  // The filled area returns along the zero line at y 276, visiting the same x values from right to
  // left.
  const back = places.toReversed().map(x => `L${x},276.00`)
  assert.ok(renderPart(part(group('areaChart', [4, 5, 3])))!.includes(` d="${outline} ${back.join(' ')} Z"`))

  const dropping = group('lineChart', [4, 5, 3], '', '<c:dropLines/>')
  // The back-reference demands the same x at both ends, so only upright dashed lines down to zero
  // are counted.
  const drops = [
    ...renderPart(part(dropping))!.matchAll(/x1="(\S+)" y1="(\S+)" x2="\1" y2="276.00"[^>]*"2 2"/g),
  ]
  // The upper ends of the drop lines, joined in order, must spell out the path of the line itself.
  assert.deepEqual([`M${drops.map(([, x, y]) => `${x},${y}`).join(' L')}`], all(dropping, 'd'))
})

test('columns and bars stand side by side, or on top of each other on their side of zero', () => {
  // With a title, a legend and axes the plot is 432 × 206 px at (40, 50); the range is 0 to 12.
  const frame: Partial<ChartModel> = { title: 'T', legend: { position: 'b' }, categories: ['a', 'b'] }
  const two = [series([5, 10]), series([6, null], { color: '#654321' })]
  // Each category is 216 px wide. Two columns and a gap of one column width share it, so each gets
  // 72 px. The value 5 is 5 / 12 of 206 px high, which is 85.83.
  const columns = draw({ ...frame, series: two, gapWidthPct: 100 })
  // The slice leaves out the legend key, which carries the same colour.
  assert.deepEqual(drawn(columns, 'x', 'y', 'width', 'height').slice(0, 2), [
    [112 - 36, 170.17, 72, 85.83],
    [328 - 36, 84.33, 72, 171.67],
  ])

  const stacked = { ...frame, grouping: 'stacked', gapWidthPct: 100 } as const
  const piles = draw({ ...stacked, series: [series([4, -2]), series([4, -2]), series([-1, 3])] })
  // From -4 to 10, each unit takes 206 / 14 px and zero lies 4 units above the bottom.
  const unit = 206 / 14
  const tops = drawn(piles, 'y', 'height').slice(0, 6)
  // Turns pixels back into values: the first number is the top of the column, the second its
  // height in units.
  const inUnits = tops.map(([y, height]) =>
    [(256 - Number(y)) / unit - 4, Number(height) / unit].map(Math.round),
  )
  // In the first category 4 and 4 pile up to 8 while -1 hangs below zero. In the second, -2 and -2
  // hang down to -4 and 3 rises from zero.
  assert.deepEqual(inUnits, [
    [4, 4],
    [8, 4],
    [0, 1],
    [0, 2],
    [-2, 2],
    [3, 3],
  ])

  const bars = draw({ kind: 'bar', categories: ['a', 'b'], series: [series([5, 10])] })
  const [first, second] = drawn(bars, 'y', 'width')
  assert.ok(Number(first![0]) > Number(second![0]), 'the first category is at the bottom')
  assert.equal(Number(second![1]), Number(first![1]) * 2)
})

test('an axis that begins above zero keeps its columns inside the plot', () => {
  const svg = draw({ series: [series([40, 60, 80, 120])], valueAxis: { min: 50, max: 100 } })
  // Without a title or legend the plot is 266 px high, so this is the share of the axis each
  // column fills.
  const heights = drawn(svg, 'height').map(([height]) => Number(height) / 266)
  // On a range of 50 to 100, 40 lies below the start and gets no height, 60 fills a fifth, 80
  // three fifths, and 120 stops at the top.
  assert.deepEqual(
    heights.map(share => share.toFixed(2)),
    ['0.00', '0.20', '0.60', '1.00'],
  )
})

test('a line breaks at a missing value, runs over it or drops to zero', () => {
  // Five values with the third missing: "gap" starts a second line, "span" joins the four that
  // exist, and "zero" draws all five points.
  const cases = { gap: 'MLML', span: 'MLLL', zero: 'MLLLL' } as const
  for (const [dispBlanksAs, commands] of Object.entries(cases)) {
    const model = { kind: 'line', dispBlanksAs: dispBlanksAs as keyof typeof cases } as const
    const svg = draw({ ...model, categories: [], series: [series([1, 2, null, 3, 4])] })
    assert.equal(String(drawn(svg, 'd')[0]).replace(/[^ML]/g, ''), commands, dispBlanksAs)
  }
})

test('a series without a line shows its markers only', () => {
  const own = series([1, 2], { lineHidden: true, lineColor: '#123456', markerSymbol: 'circle' })
  for (const kind of ['line', 'scatter'] as const) {
    const svg = draw({ kind, scatterStyle: 'lineMarker', categories: [], series: [own] })
    // Each point gives a circle of radius 2.5 without a `d`. The hidden line has the test colour
    // too, so it would add a third row if it were drawn.
    assert.deepEqual(
      drawn(svg, 'r', 'd'),
      [
        [2.5, undefined],
        [2.5, undefined],
      ],
      kind,
    )
  }
})

test('the legend shows a line in its own colour', () => {
  // Has no `color`, so the legend can take the colour only from `lineColor`.
  const own = { name: 'S', values: [1, 2], lineColor: '#123456' }
  const svg = draw({ kind: 'line', legend: { position: 'b' }, series: [own] })
  assert.deepEqual(drawn(svg, 'stroke', 'fill'), [
    ['#123456', 'none'],
    [undefined, '#123456'],
  ])
})

test('slices follow each other from the top, and one that is alone fills the circle', () => {
  const pie = (values: number[]) => draw({ kind: 'pie', series: [series(values)] })
  // The centre is (240, 150), the radius 140.
  assert.deepEqual(drawn(pie([1, 3]), 'd'), [
    ['M240.00,150.00 L240.00,10.00 A140.00,140.00 0 0 1 380.00,150.00 Z'],
    ['M240.00,150.00 L380.00,150.00 A140.00,140.00 0 1 1 240.00,10.00 Z'],
  ])
  // The slice of value 0 must draw nothing, or its path would come first and be taken for the
  // whole.
  const [[whole]] = drawn(pie([0, 7]), 'd') as [[string]]
  // Two half circles are needed, because SVG leaves out an arc that ends where it starts.
  assert.match(whole, /^M380.00,150.00 A.* 100.00,150.00 A.* 380.00,150.00 Z$/)
})

test('a line on a second axis has that axis beside the columns, each with its own range', () => {
  // The values are a thousandth of the columns' and would lie flat on a shared axis. The maximum
  // of 800 belongs to the first axis and must not reach this one.
  const rate = series([0.1, 0.2, 0.3, 0.4], { chartKind: 'line', secondaryAxis: true })
  const svg = draw({ series: [series([100, 200, 300, 400]), rate], valueAxis: { max: 800 } })
  // The anchor tells the axes apart: labels left of the plot end at it, those on the right start
  // at it.
  const labels = [...svg.matchAll(/text-anchor="(start|end)"[^>]*>([^<]*)</g)]
  const of = (side: string) => labels.filter(label => label[1] === side).map(label => label[2])
  assert.deepEqual(of('end'), ['0', '100', '200', '300', '400', '500', '600', '700', '800'])
  assert.deepEqual(of('start'), ['0', '0.10', '0.20', '0.30', '0.40', '0.50'])
})

test('category labels that would hide each other are cut, or only every n-th is shown', () => {
  const shown = (count: number, text: string) => {
    const categories = Array.from({ length: count }, () => text)
    const svg = draw({ categories, series: [series([1])] })
    // Only the category texts contain a "d", so the other labels of the chart are not caught.
    return [...svg.matchAll(/>([^<]*d[^<]*)</g)].map(match => match[1])
  }
  assert.deepEqual(shown(3, 'Production'), ['Production', 'Production', 'Production'])
  assert.deepEqual(
    shown(6, 'Administration'),
    Array.from({ length: 6 }, () => 'Administra…'),
  )
  // Ninety bands are far too narrow for cut labels, so the drawing skips. Seven labels means that
  // every 13th or 14th is shown.
  assert.equal(shown(90, 'Wednesday').length, 7)
})

test('a chart with more points than a slide can show is left to the placeholder', () => {
  // The answer must be null as a whole, not a chart with part of its series.
  assert.equal(drawChart(chart({ series: Array.from({ length: 5001 }, () => series([1])) }), box, null), null)
})
