/*
 * Checks list numbering with tables of cases, first the labels of whole runs of paragraphs, then
 * the written form of single numbers. Labels are joined into one string in which "-" stands for a
 * paragraph without a number.
 */
import { expect, test } from 'vitest'
import type { Bullet } from '../../model/text/paragraph-format'
import { computeNumberLabels, formatAutoNumber } from './numbering'

test('every list counts for itself', () => {
  const arabic: Bullet = { autoNum: 'arabicPeriod' }
  const fromFive: Bullet = { autoNum: 'arabicPeriod', startAt: 5 }
  const roman: Bullet = { autoNum: 'romanLcParenR' }
  // In the last case the levels are clamped to 8 and 0. The second paragraph is thus the shallower
  // one and begins a list of its own.
  const cases: [name: string, paragraphs: [bulletStyle: Bullet | null, level: number][], labels: string][] = [
    [
      'a plain paragraph between',
      [
        [arabic, 0],
        [arabic, 0],
        [null, 0],
        [arabic, 0],
      ],
      '1. 2. - 1.',
    ],
    [
      'a list inside a list',
      [
        [arabic, 0],
        [roman, 1],
        [roman, 1],
        [arabic, 0],
        [roman, 1],
      ],
      '1. i) ii) 2. i)',
    ],
    [
      'a bullet deeper down',
      [
        [arabic, 0],
        ['bullet', 1],
        [arabic, 0],
      ],
      '1. - 2.',
    ],
    [
      'a start of its own',
      [
        [arabic, 0],
        [fromFive, 0],
        [fromFive, 0],
        [arabic, 0],
      ],
      '1. 5. 6. 1.',
    ],
    [
      'levels that no list has',
      [
        [arabic, 1e12],
        [arabic, -3],
      ],
      '1. 1.',
    ],
  ]
  for (const [name, paragraphs, labels] of cases) {
    const numbered = computeNumberLabels(paragraphs.map(([bulletStyle, level]) => ({ bulletStyle, level })))
    // The name is passed along so that a failure tells which case it was.
    expect(numbered.map(label => label ?? '-').join(' '), name).toBe(labels)
  }
})

test('numbers are written in the scheme of the list', () => {
  // 28 is 26 + 2, hence "ab", and 703 is the first number with three letters. The last scheme has
  // no form of its own and falls back to "3.".
  const cases: [scheme: string, n: number, label: string][] = [
    ['arabicPlain', 7, '7'],
    ['romanUcPeriod', 1994, 'MCMXCIV.'],
    ['alphaLcParenBoth', 28, '(ab)'],
    ['alphaUcParenR', 703, 'AAA)'],
    ['ea1ChsPeriod', 3, '3.'],
  ]
  for (const [scheme, n, label] of cases) expect(formatAutoNumber(scheme, n)).toBe(label)
})
