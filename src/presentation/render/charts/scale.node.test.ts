/*
 * Checks the scaling of value axes and the text of their labels against tables of inputs and
 * expected results. Ranges, ticks and label strings are first tested apart from each other. The
 * last test then passes the ticks of a range on to the formatter, so there a change in either step
 * can alter the result.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import type { ChartModel } from './model'
import { formatTicks } from './number-format'
import { computeValueRange, niceTicks, tickValues } from './scale'

test('the value axis holds zero and all values, with a step to spare', () => {
  // For 3, 7, 12 the raw step 12 / 5 = 2.4 becomes 2, and the maximum goes one step past 12, to
  // 14. With stated bounds 90 and 100 the first step, 20, would span the axis twice over, so it is
  // worked out again as 2.
  const cases: [
    values: number[],
    more: Partial<ChartModel>,
    expected: [min: number, max: number, step: number],
  ][] = [
    [[3, 7, 12], {}, [0, 14, 2]],
    [[-4, 10], {}, [-4, 12, 2]],
    [[5, 5], {}, [0, 7, 1]],
    [[], {}, [0, 1.2, 0.2]],
    [[-3, -12], {}, [-12, 2, 2]],
    [[3, 7], { grouping: 'percentStacked', valueAxis: { max: 9 } }, [0, 1, 0.2]],
    [[3, 7, 12], { valueAxis: { max: 100 } }, [0, 100, 20]],
    [[92, 97], { valueAxis: { min: 90, max: 100 } }, [90, 100, 2]],
  ]
  for (const [values, more, expected] of cases) {
    const model: ChartModel = { kind: 'column', categories: [], series: [{ name: '', values }], ...more }
    const { min, max, step } = computeValueRange(model)
    // Rounded because 6 × 0.2 gives 1.2000000000000002, which would fail against 1.2.
    assert.deepEqual(
      [min, max, step].map(value => Number(value.toFixed(9))),
      expected,
      values.join(),
    )
  }
})

test('ticks are whole steps, and none where there would be thousands', () => {
  assert.deepEqual(tickValues(0, 1, 0.2), [0, 0.2, 0.4, 0.6, 0.8, 1])
  // The first multiple of 4 from -5 up is -4; the bounds themselves are no ticks.
  assert.deepEqual(tickValues(-5, 5, 4), [-4, 0, 4])
  // The step is 2, and ticks may run half a step past 9.5, which lets 10 in.
  assert.deepEqual(niceTicks(0.5, 9.5), [2, 4, 6, 8, 10])
  // A step of 0.0001 would give 10001 ticks, above the limit of 1000.
  for (const step of [0.0001, 0, -1, Number.NaN]) assert.deepEqual(tickValues(0, 1, step), [])
})

test('numbers are written as their format code says', () => {
  const cases: [value: number, code: string | undefined, text: string][] = [
    [1500, undefined, '1.5K'],
    [25000, undefined, '25K'],
    [2500000, undefined, '2.5M'],
    [0.25, undefined, '0.25'],
    [-3000, undefined, '-3.0K'],
    [0.256, '0%', '26%'],
    [0.256, '0.0%', '25.6%'],
    [-1234.4, '€#,##0', '€-1,234'],
    [1234.5, '0.00', '1,234.50'],
    [1234567.891, '"CHF "#,##0.00', 'CHF 1,234,567.89'],
    [7, '0" \\"kg\\""', '7 "kg"'],
    [2019, '0', '2019'],
    [1234.5, '_("$"* #,##0.00_);_("$"* \\(#,##0.00\\)', '$1,234.50'],
    [-1234.5, '#,##0.0#;[Red]\\(#,##0.0#\\)', '(1,234.5)'],
    [2500000, '[$€-407]0.0,,"M"', '€2.5M'],
    [45000, '0.00E+00', '45K'],
    [45000, 'yyyy-mm-dd', '2023-03-15'],
    [37261, 'm/d/yyyy', '1/5/2002'],
    [37261, '[$-409]ddd\\ d\\-mmm\\-yy;@', 'Sat 5-Jan-02'],
    [37261, 'yyyy"年"m"月"', '2002年1月'],
    [37261.5625, 'h:mm AM/PM', '1:30 PM'],
    [1e12, 'm/d/yyyy', '1000.0B'],
  ]
  for (const [value, code, text] of cases) assert.equal(formatTicks([value], code)[0], text, code)
})

test('an axis shortens its labels only where each stays the number that it is', () => {
  const cases: [min: number, max: number, step: number, labels: string][] = [
    [0, 15000, 5000, '0 5.0K 10K 15K'],
    [10000, 15000, 2500, '10000 12500 15000'],
    [2000, 2002, 1, '2000 2001 2002'],
    [0, 0.01, 0.005, '0 0.005 0.01'],
    [-0.31, 0.1, 0.1, '-0.30 -0.20 -0.10 0 0.10'],
  ]
  for (const [min, max, step, labels] of cases) {
    assert.equal(formatTicks(tickValues(min, max, step)).join(' '), labels)
  }
})
