/*
 * Checks how chart markup becomes a ChartModel, from cached point lists up to titles, axes and
 * labels. Small builders write fragments of markup, read() wraps them in a complete chartSpace,
 * parses it and hands the root to readChartModel, and each test looks at a few fields of the
 * result. No slide or theme takes part, so the default colour context applies. The tests share
 * only the builders and no state, so they can run in any order.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import { parseXml } from '../../../model/package/xml-parser'
import type { ChartModel } from '../model'
import { readChartModel } from './reader'

/**
 * The plot area needs at least one known chart group: without one readChartModel returns null,
 * which the assertion at the end hides from the type checker. Extra markup in the second argument
 * lands before the plot area, as a title does.
 */
function read(plotArea: string, chart = ''): ChartModel {
  const namespaces =
    'xmlns:c="http://schemas.openxmlformats.org/drawingml/2006/chart" xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"'
  const markup = `<c:chartSpace ${namespaces}><c:chart>${chart}<c:plotArea>${plotArea}</c:plotArea></c:chart></c:chartSpace>`
  return readChartModel(parseXml(markup).root)!
}

const set = (name: string, value: string | number) => `<c:${name} val="${value}"/>`

/**
 * Leaving out the count writes no ptCount at all, which is a different case from a count of 0: the
 * list then states no length.
 */
function points(values: Record<number, string | number>, count?: number): string {
  const entries = Object.entries(values).map(
    ([index, value]) => `<c:pt idx="${index}"><c:v>${value}</c:v></c:pt>`,
  )
  return (count === undefined ? '' : set('ptCount', count)) + entries.join('')
}

const values = (list: string) => `<c:val><c:numRef><c:numCache>${list}</c:numCache></c:numRef></c:val>`

test('cached lists have the length that they state, without entries beyond it', () => {
  // A stated length of 3 drops the entry at index 5 and fills the gaps with null, while a list
  // without a length leaves its gap undefined. Text is read as far as it is a decimal number, so
  // '8 apples' gives 8 and '0x1A' gives 0; an overflowing '1e400' gives null.
  const cases: [list: string, expected: (number | null | undefined)[]][] = [
    [points({ 0: 7, 5: 8 }, 3), [7, null, null]],
    [points({ 0: 7, 2: '8 apples' }), [7, undefined, 8]],
    [points({ 0: '1e400', 1: 'n/a', 2: '0x1A' }, 3), [null, null, 0]],
    [points({ 0: 7 }, -1), []],
  ]
  for (const [list, expected] of cases) {
    const model = read(`<c:barChart><c:ser>${values(list)}</c:ser></c:barChart>`)
    assert.deepEqual([...model.series[0]!.values], expected, list)
  }
  // The first list claims a million points but holds one. The second states no length and reaches
  // index 19000 with two entries. Either must make the whole read throw.
  for (const list of [points({ 0: 7 }, 1_000_000), points({ 19000: 7 }).repeat(2)]) {
    const ser = `<c:ser>${values(list)}</c:ser>`
    assert.throws(() => read(`<c:barChart>${ser}${ser}</c:barChart>`), /too many points/)
  }
})

test('categories come from the first series that names some, numbers as plain text', () => {
  const named = (list: string) => `<c:ser><c:cat><c:numLit>${list}</c:numLit></c:cat></c:ser>`
  // The first series has no categories and is passed over, the second supplies them, and the empty
  // third is not reached. '7.0' goes through a number and comes out as '7'; the empty value keeps
  // its place as an empty text.
  const model = read(
    `<c:lineChart><c:ser/>${named(points({ 0: '7.0', 1: 2.5, 2: '' }, 3))}${named('')}</c:lineChart>`,
  )
  assert.deepEqual(model.categories, ['7', '2.5', ''])
})

test('a chart of one series is called after it, unless its author wants no title', () => {
  const series = '<c:ser><c:tx><c:strLit><c:pt idx="0"><c:v>Sales</c:v></c:pt></c:strLit></c:tx></c:ser>'
  const titleOf = (group: string, chart = '') => read(`<c:barChart>${group}</c:barChart>`, chart).title
  // An empty title element still lets the series name through, whereas rich text with an empty
  // paragraph counts as a title that was emptied on purpose.
  assert.equal(titleOf(series, '<c:title/>'), 'Sales')
  assert.equal(titleOf(series, set('autoTitleDeleted', 1)), undefined)
  assert.equal(titleOf(series, '<c:title><c:tx><c:rich><a:p/></c:rich></c:tx></c:title>'), undefined)
  assert.equal(titleOf(series + series), undefined)
})

test('a group with a value axis of its own is drawn against it', () => {
  const axis = (id: number, max: number) =>
    `<c:valAx>${set('axId', id)}<c:scaling>${set('max', max)}</c:scaling></c:valAx>`
  const group = (name: string, id: number) =>
    `<c:${name}><c:ser/>${set('axId', 1)}${set('axId', id)}</c:${name}>`
  // The bars own axes 1 and 2, so only axis 3 of the lines is secondary and the areas share axis
  // 2. Axis 3 stands first in the markup on purpose: taking the first value axis would give 33,
  // not 22.
  const model = read(
    axis(3, 33) + group('barChart', 2) + group('lineChart', 3) + group('areaChart', 2) + axis(2, 22),
  )
  assert.equal(model.valueAxis?.max, 22)
  assert.deepEqual(
    model.series.map(series => [series.chartKind, series.secondaryAxis]),
    [
      [undefined, undefined],
      ['line', true],
      ['area', undefined],
    ],
  )
  // Both scatter axes are value axes, so the order of the group's ids decides: 2 is horizontal and
  // 3 vertical, although axis 3 is declared first.
  const scatter = read(
    `${axis(3, 33)}${axis(2, 22)}<c:scatterChart>${set('axId', 2)}${set('axId', 3)}</c:scatterChart>`,
  )
  assert.deepEqual([scatter.categoryAxisScaling, scatter.valueAxis], [{ max: 22 }, { max: 33 }])
})

test('a point label takes the switches of its series and can be deleted or have its own text', () => {
  const label = (index: number, content: string) => `<c:dLbl>${set('idx', index)}${content}</c:dLbl>`
  const rich = '<c:tx><c:rich><a:p><a:r><a:t>own</a:t></a:r></a:p><a:p/></c:rich></c:tx>'
  const labels =
    label(0, set('showPercent', 1)) + label(2, set('delete', 1)) + label(3, rich) + label(9, rich)
  // Four points without values are enough to give the series a length of 4, which drops the label
  // at index 9. Point 1 has no label of its own and must come out as null.
  const list = values(points({}, 4))
  const model = read(
    `<c:pieChart><c:ser><c:dLbls>${labels}${set('showVal', 1)}</c:dLbls>${list}</c:ser></c:pieChart>`,
  )
  const none = { showValue: false, showCategory: false, showSeriesName: false, showPercent: false }
  assert.deepEqual(model.series[0]!.pointDataLabels, [
    { ...none, showValue: true, showPercent: true },
    null,
    none,
    { ...none, showValue: true, text: 'own\n' },
  ])
})

test('labels turn only when the file says by how much, and hidden fills and lines stay hidden', () => {
  const turned = (rot: number) => `<c:catAx><c:txPr><a:bodyPr rot="${rot}"/></c:txPr></c:catAx>`
  // Rotation is written in 60000ths of a degree: -2700000 / 60000 = -45.
  const cases: [number, number | undefined][] = [
    [-2700000, -45],
    [-60000000, undefined], // PowerPoint's word for "as it fits"
  ]
  for (const [rot, degrees] of cases) {
    assert.equal(read(`<c:barChart/>${turned(rot)}`).categoryAxisLabelRotationDeg, degrees)
  }
  // The same markup goes into both groups, since a column without fill and outline is marked
  // 'none' while a line reports its missing stroke through lineHidden.
  const bare = '<c:ser><c:spPr><a:noFill/><a:ln><a:noFill/></a:ln></c:spPr></c:ser>'
  const [column, line] = read(`<c:barChart>${bare}</c:barChart><c:lineChart>${bare}</c:lineChart>`).series
  assert.deepEqual([column!.color, line!.color, line!.lineHidden], ['none', undefined, true])
})
