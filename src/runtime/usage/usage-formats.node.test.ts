/*
 * Checks the number, money and date formats and the context percentage, mostly at their edges:
 * missing, negative, out of range or too large.
 */
import { assert, test } from 'vitest'
import { contextInfo } from './context-info'
import { count, dateTime, dollars, minorUnits, percentage } from './usage-formats'

test('numbers are written as people read them, and a missing one is never "NaN"', () => {
  // Minor units depend on the currency: 1_235 is 12.35 in USD but 1.235 in KWD, and JPY has no
  // decimals.
  const cases: [string, string | RegExp][] = [
    [count(0, false), '0'],
    [count(999, false), '≈999'],
    [count(1_234, false), '≈1.2K'],
    [count(2_500_000, false), '≈2.5M'],
    [count(1_234_567, true), '1,234,567'],
    [count(Number.NaN, true), '—'],
    [percentage(33.333), '33.33%'],
    [percentage(12.5), '12.5%'],
    [percentage(-1), ''],
    [dollars(12), '$12.00'],
    [dollars(0.004512), '$0.004512'],
    [dollars(undefined), '—'],
    [minorUnits(1_235, 'usd'), /12[.,]35/],
    [minorUnits(500, 'JPY'), /500(?![.,]\d)/],
    [minorUnits(1_235, 'KWD'), /1[.,]235/],
    [minorUnits(1_235, 'US'), '—'],
    [dateTime(253_402_300_800), ''],
    [dateTime(Date.parse('soon')), ''],
  ]
  // Exact strings are compared whole; patterns leave the symbol and the decimal sign open.
  for (const [text, expected] of cases) {
    if (typeof expected === 'string') assert.equal(text, expected)
    else assert.match(text, expected)
  }
})

test('a context is at most full, and of no known share without its size', () => {
  const percent = (totalTokens: number, modelContextWindow?: number) =>
    contextInfo({ last: { totalTokens }, modelContextWindow }).percent
  // 1 of 200 is 0.5, rounded up to 1; 300 of 200 is 150, held at 100. A size of 0 counts as
  // missing.
  assert.deepEqual([percent(1, 200), percent(300, 200), percent(5, 0), percent(5)], [1, 100, null, null])
})
