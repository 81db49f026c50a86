/*
 * Checks that drawn charts stay readable by rendering small hand-written chart parts to SVG and
 * measuring the result. Short builders compose the chart XML as strings, `draw` puts it on a test
 * slide and returns the markup, and `texts` and `plotOf` read positions, sizes and colours back
 * from it with regular expressions. The tests therefore depend on the order in which the renderer
 * writes attributes as well as on the values. Nothing is shared between tests but the constant
 * fragments and builders.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import { Namespaces } from '../../model/package/namespaces'
import { openTestSlide, type TestDeck } from '../../test-deck'
import { renderSlideToSvg } from '../slide'
import { estimateWidth } from './frame'

/** Draws a slide with one chart of 480 × 300 px. `chart` and `space` are further children of those elements. */
function draw(plot: string, { chart = '', space = '', deck = {} as TestDeck } = {}): string {
  // The extent is in EMU at 9525 to the pixel: 4572000 / 9525 = 480 and 2857500 / 9525 = 300. The
  // bounds asserted in the tests rest on these numbers.
  const frame = `<p:graphicFrame><p:xfrm><a:off x="0" y="0"/><a:ext cx="4572000" cy="2857500"/></p:xfrm>
    <a:graphic><a:graphicData><c:chart r:id="c"/></a:graphicData></a:graphic></p:graphicFrame>`
  // `chart` lands before the plot area, where titles and legends go, and `space` after the chart
  // element, where the fill and text style of the whole chart go.
  const part = `<c:chartSpace xmlns:c="${Namespaces.chart}" xmlns:a="${Namespaces.dml}">
    <c:chart>${chart}<c:plotArea>${plot}</c:plotArea></c:chart>${space}</c:chartSpace>`
  // The relationship `c` ties the frame's `r:id` to the part. As `parts` comes after the spread,
  // it replaces any parts that a caller's deck brings along.
  const { presentation, slide } = openTestSlide(
    { shapes: frame, rels: { c: ['chart', '/chart.xml'] } },
    { ...deck, parts: { '/chart.xml': ['application/xml', part] } },
  )
  return renderSlideToSvg(presentation, slide, { background: false })
}

const set = (name: string, value: string | number) => `<c:${name} val="${value}"/>`
const points = (values: (string | number)[]) =>
  values.map((value, index) => `<c:pt idx="${index}"><c:v>${value}</c:v></c:pt>`).join('')
/**
 * The data are literals with a format code of their own, so no workbook is needed to test formats.
 */
const numbers = (name: string, values: number[], code = 'General') =>
  `<c:${name}><c:numLit><c:formatCode>${code}</c:formatCode>${points(values)}</c:numLit></c:${name}>`
const series = (name: string, values = [1, 2, 3]) =>
  `<c:ser><c:tx><c:strLit>${points([name])}</c:strLit></c:tx>${numbers('val', values)}</c:ser>`
const three = `<c:barChart>${series('North') + series('South') + series('East')}</c:barChart>`
const style = (attributes: string, fill = '') =>
  `<c:txPr><a:p><a:pPr><a:defRPr ${attributes}>${fill}</a:defRPr></a:pPr></a:p></c:txPr>`
/**
 * 18 pt are 24 px, a size by which the tests pick titles and legend entries out from the other
 * texts.
 */
const title = (text: string) =>
  `<c:title><c:tx><c:rich><a:p><a:r><a:rPr sz="1800"/><a:t>${text}</a:t></a:r></a:p></c:rich></c:tx></c:title>`

function texts(svg: string) {
  // The lazy groups expect x, y, font-size and fill in this order, and the text runs up to the
  // next tag.
  return [...svg.matchAll(/<text x="(.*?)" y="(.*?)".*?font-size="(.*?)" fill="(.*?)".*?>(.*?)</g)].map(
    ([, x, y, size, fill, text]) => ({ x: Number(x), y: Number(y), size: Number(size), fill, text: text! }),
  )
}

/** The sides of the plot, by its two axes. */
function plotOf(svg: string) {
  // Takes in the ends of each line element, so it gives the plot only for charts that draw no
  // lines outside it. Columns are rectangles and don't disturb it.
  const ends = [...svg.matchAll(/<line x1="(.*?)" y1="(.*?)" x2="(.*?)" y2="(.*?)"/g)].map(match =>
    match.slice(1).map(Number),
  )
  const xs = ends.flatMap(([x1, , x2]) => [x1!, x2!])
  const ys = ends.flatMap(([, y1, , y2]) => [y1!, y2!])
  return { left: Math.min(...xs), right: Math.max(...xs), top: Math.min(...ys), bottom: Math.max(...ys) }
}

test('a legend stands clear of the plot and of itself, on every side and beside a plot that its author placed', () => {
  // This inner plot runs from 24 to 456 px across and from 15 to 285 px down. The margins left are
  // too narrow for a legend of 24 px text, so the plot has to give way.
  const whole = `<c:layout><c:manualLayout>${set('layoutTarget', 'inner') + set('xMode', 'edge') + set('yMode', 'edge')}
    ${set('x', 0.05) + set('y', 0.05) + set('w', 0.9) + set('h', 0.9)}</c:manualLayout></c:layout>`
  for (const layout of ['', whole]) {
    for (const position of ['r', 'l', 't', 'b', 'tr']) {
      const svg = draw(layout + three, {
        chart: `<c:legend>${set('legendPos', position)}${style('sz="1800"')}</c:legend>`,
      })
      const entries = texts(svg)
        .filter(({ size }) => size === 24)
        .map(({ x, y, text }) => {
          // An entry's box starts 14 px before its text, to take in the key, and reaches half the
          // font size above and below y.
          return { left: x - 14, right: x + estimateWidth(text, 24), top: y - 12, bottom: y + 12 }
        })
      // Without this count, a legend that wasn't drawn at all would pass the loop below.
      assert.equal(entries.length, 3)
      for (const a of entries) {
        assert.ok(a.left >= 0 && a.right <= 480 && a.top >= 0 && a.bottom <= 300, position)
        // `a` is left out by identity, since it would overlap itself. Two boxes are clear of each
        // other if they are apart along at least one axis; touching edges are allowed.
        for (const b of [plotOf(svg), ...entries].filter(other => other !== a)) {
          assert.ok(
            a.right <= b.left || b.right <= a.left || a.bottom <= b.top || b.bottom <= a.top,
            position,
          )
        }
      }
    }
  }
})

test('a long title wraps within the frame, above the plot', () => {
  // The second text has 42 characters and no space, so it can wrap only between characters, while
  // the first can break at its spaces.
  for (const text of ['Sales by month '.repeat(7).trim(), '各地区销售额'.repeat(7)]) {
    const svg = draw(three, { chart: title(text) })
    const lines = texts(svg).filter(({ size }) => size === 24)
    // Spaces are ignored because a line break may swallow one. Otherwise the lines must give back
    // the whole text in order, which also rules out an empty list that `every` would accept below.
    assert.equal(
      lines
        .map(line => line.text)
        .join('')
        .replaceAll(' ', ''),
      text.replaceAll(' ', ''),
    )
    assert.ok(lines.every(line => estimateWidth(line.text, 24) <= 480 && line.y + 12 < plotOf(svg).top))
  }
})

test('lines over stacked columns keep their own values', () => {
  // Both series hold 1, 2 and 3, so the stacks reach 2, 4 and 6.
  const columns = (grouping: string) =>
    `<c:barChart>${set('grouping', grouping)}${series('a') + series('b')}${set('axId', 1)}</c:barChart>`
  const lines = (content: string) => `<c:lineChart>${set('grouping', 'standard')}${content}</c:lineChart>`
  /** The values of the lines' points, read off the last value axis. */
  const readOff = (svg: string, anchor: string) => {
    // Only labels made of digits alone match, so the "100%" of a percent axis is passed over. The
    // anchor tells the axes apart: "end" for the left one, "start" for the right one.
    const ticks = [...svg.matchAll(new RegExp(`y="([\\d.]+)" text-anchor="${anchor}"[^>]*>(\\d+)<`, 'g'))]
    // The first tick is taken as zero and the last as the top of the scale: two heights in px,
    // then the number written at the top.
    const [zero, top, most] = [ticks[0]![1], ticks.at(-1)![1], ticks.at(-1)![2]].map(Number) as [
      number,
      number,
      number,
    ]
    // Turns the height of each path point back into a value. With zero at y = 250 and a top tick
    // of 10 at y = 50, a point at y = 170 gives 80 / 200 × 10 = 4. Rounding absorbs what the
    // coordinates lost.
    return [...svg.matchAll(/[ML][\d.]+,([\d.]+)/g)].map(([, y]) =>
      Math.round(((zero - Number(y)) / (zero - top)) * most),
    )
  }
  // If the lines were stacked as the columns are, the second would read 9 instead of 5.
  const shared = draw(columns('stacked') + lines(series('c', [4, 4, 4]) + series('d', [5, 5, 5])))
  assert.deepEqual(readOff(shared, 'end'), [4, 4, 4, 5, 5, 5])
  const axes = `<c:valAx>${set('axId', 1)}</c:valAx><c:valAx>${set('axId', 2)}</c:valAx>`
  // The lines go by axis 2 here, whose scale must follow their hundreds while the columns keep a
  // scale in percent.
  const second = draw(columns('percentStacked') + lines(series('c', [100, 250, 400]) + set('axId', 2)) + axes)
  assert.deepEqual(readOff(second, 'start'), [100, 250, 400])
  assert.match(second, />100%</)
})

test('each group of a combined chart has its own labels and markers', () => {
  // One builder for both states: a group that says 0 must show no labels even when the other group
  // says 1.
  const switches = (value: 0 | 1) => `<c:dLbls>${set('showVal', value)}</c:dLbls>`
  const shown = (ofColumns: 0 | 1, ofLines: 0 | 1) => {
    const lines = series('b', [7.7]) + switches(ofLines) + set('marker', ofLines)
    const svg = draw(
      `<c:barChart>${series('a', [5.5])}${switches(ofColumns)}</c:barChart><c:lineChart>${lines}</c:lineChart>`,
    )
    // Keeps texts such as "5.5", which whole-numbered ticks can't be mistaken for. A polygon can
    // only be a marker here, as columns are rectangles and the line is a path.
    return [
      ...texts(svg).flatMap(({ text }) => (/^\d\.\d$/.test(text) ? text : [])),
      svg.includes('<polygon'),
    ]
  }
  // The two cases are opposites, so a setting that leaked from one group into the other would fail
  // one of them.
  assert.deepEqual(shown(1, 0), ['5.5', false])
  assert.deepEqual(shown(0, 1), ['7.7', true])
})

test('the unit of an axis and its title stand beside its labels, inside the chart', () => {
  const axis = (more: string) =>
    `<c:valAx>${more}<c:dispUnits>${set('builtInUnit', 'thousands')}</c:dispUnits></c:valAx>`
  // In thousands, the second value needs labels as wide as "123,456,789", so a fixed distance from
  // the axis would not pass both rounds.
  for (const value of [5_000, 123_456_789_000]) {
    const svg = draw(
      `<c:barChart>${series('a', [value])}</c:barChart>${axis(`${title('Title')}<c:numFmt formatCode="#,##0"/>`)}`,
    )
    const [unit, heading] = ['Thousands', 'Title'].map(name => texts(svg).find(({ text }) => text === name)!)
    // A lone "1" is left out, since it may be the number of the category below the plot instead of
    // a tick.
    const labels = texts(svg).filter(({ text }) => /^[\d,]+$/.test(text) && text !== '1')
    // Labels of this axis end at their x, so their left edge lies a text width before it.
    const left = Math.min(...labels.map(({ x, text }) => x - estimateWidth(text, 13.3)))
    assert.ok(left > unit!.x, `${value}`)
    // From the left come title, unit and labels, with at least the unit's font size between the
    // first two.
    assert.ok(unit!.x - unit!.size >= heading!.x && heading!.x >= 11, `${value}`)
  }
})

test('a second value axis that its author has deleted leaves its place to the plot', () => {
  const groups = `<c:barChart>${series('a')}${set('axId', 1)}</c:barChart><c:lineChart>${series('b')}${set('axId', 2)}</c:lineChart>`
  const right = (deleted: 0 | 1) => {
    const svg = draw(
      `${groups}<c:valAx>${set('axId', 1)}</c:valAx><c:valAx>${set('axId', 2)}${set('delete', deleted)}</c:valAx>`,
    )
    // Labels that start at their x belong to the axis at the right, so their absence shows that it
    // is gone.
    return { axis: svg.includes('text-anchor="start"'), plot: plotOf(svg).right }
  }
  assert.deepEqual([right(0).axis, right(1).axis], [true, false])
  assert.ok(right(1).plot > right(0).plot)
})

test('texts take their colours from the theme or the slide, but never vanish on the white area', () => {
  const transparent = '<c:spPr><a:noFill/></c:spPr>'
  const light = style('', '<a:solidFill><a:schemeClr val="bg1"/></a:solidFill>')
  // Swaps the roles of the theme's colours, so that texts are light by default, as on a dark
  // slide.
  const dark: TestDeck = { master: { after: '<p:clrMap bg1="dk1" tx1="lt1"/>' } }
  // Duplicates are dropped, so a list of one colour means that all the texts share it.
  const colors = (svg: string) => [...new Set(texts(svg).map(({ fill }) => fill))]
  const styled = `${three}<c:catAx>${light}</c:catAx><c:valAx>${light}</c:valAx>`
  assert.deepEqual(colors(draw(styled, { chart: `<c:legend>${light}</c:legend>`, space: transparent })), [
    '#FFFFFF',
  ])
  // A style set on the chart space must reach the title and the axis labels alike.
  assert.deepEqual(colors(draw(three, { chart: title('T'), space: transparent + light })), ['#FFFFFF'])
  assert.deepEqual(colors(draw(three, { chart: title('T'), space: transparent, deck: dark })), ['#FFFFFF'])
  // Without the transparent fill the area is white, so the white that was asked for gives way to a
  // grey.
  assert.deepEqual(colors(draw(styled, { space: light })), ['#6B7280'])
})

test('no series takes the colour of the area', () => {
  // The third accent is white, like the chart area, and must be skipped.
  const colors = ['111111', '222222', 'FFFFFF', '444444'].map(
    (color, index) => `<a:accent${index + 1}><a:srgbClr val="${color}"/></a:accent${index + 1}>`,
  )
  const svg = draw(three, { deck: { theme: { colors: colors.join('') } } })
  // The first rectangle is the area itself. Bars follow category by category, so the next three
  // are the first bars of the three series, and the third takes the fourth accent.
  assert.deepEqual(svg.match(/(?<=<rect[^>]* fill=")#\w+/g)?.slice(0, 4), [
    '#FFFFFF',
    '#111111',
    '#222222',
    '#444444',
  ])
})

test('a bubble scale of 100 is the usual size', () => {
  const bubbles = (scale: string) =>
    draw(
      `<c:bubbleChart><c:ser>${numbers('yVal', [1, 2]) + numbers('bubbleSize', [1, 4])}</c:ser>${scale}</c:bubbleChart>`,
    )
  assert.equal(bubbles(set('bubbleScale', 100)), bubbles(''))
  // Guards the equality above, which would also hold if the scale were ignored altogether.
  assert.notEqual(bubbles(set('bubbleScale', 50)), bubbles(''))
})

test('labels without a format of their own take that of the workbook', () => {
  const shown = (own: string, space = '') => {
    // There is one category but two values. The categories decide the count, so the second value
    // gets no bar and no label.
    const data = numbers('cat', [37261], 'm/d/yyyy') + numbers('val', [0.125, 0], '0.0%')
    const plot = `<c:barChart><c:ser><c:dLbls>${own}${set('showVal', 1)}</c:dLbls>${data}</c:ser></c:barChart>`
    // The last three texts are the top tick of the value axis, the category and the data label.
    return texts(draw(plot, { space }))
      .map(({ text }) => text)
      .slice(-3)
  }
  assert.deepEqual(shown(''), ['14.0%', '1/5/2002', '12.5%'])
  // Counting from 1904 moves the same day number 1462 days on, from 1/5/2002 to 1/6/2006. The
  // label's own format leaves the axis with that of the workbook.
  assert.deepEqual(shown('<c:numFmt formatCode="0.000"/>', set('date1904', 1)), [
    '14.0%',
    '1/6/2006',
    '0.125',
  ])
  // A linked format defers to the workbook, here "0.0%". An unlinked General stands for itself,
  // and 0.125 is shortened to two decimals.
  const general = (linked: 0 | 1) => shown(`<c:numFmt formatCode="General" sourceLinked="${linked}"/>`).at(-1)
  assert.deepEqual([general(1), general(0)], ['12.5%', '0.13'])
})

test('a series keeps a name that was typed in, and its hidden bars stay hidden below zero', () => {
  // Both settings compete for the fill of a negative bar: inverting must not give a colour to one
  // that has none.
  const hidden = `<c:spPr><a:noFill/></c:spPr>${set('invertIfNegative', 1)}`
  const typed = `<c:ser><c:tx><c:v>Typed</c:v></c:tx>${hidden}${numbers('val', [-1])}</c:ser>`
  const svg = draw(`<c:barChart>${typed}</c:barChart>`)
  assert.ok(texts(svg).some(({ text }) => text === 'Typed'))
  const fills = [...svg.matchAll(/<rect [^>]*fill="(.*?)"/g)].map(([, fill]) => fill)
  // First the chart area, then the one bar.
  assert.deepEqual(fills, ['#FFFFFF', 'none'])
})
