import { assert, test } from 'vitest'
import { formatNumber } from './number-formats'

test('a number reads as Word writes it in its format', () => {
  const cases: [format: string, number: number, text: string][] = [
    ['chineseCountingThousand', 10, '十'],
    ['chineseCountingThousand', 21, '二十一'],
    ['chineseCountingThousand', 110, '一百一十'],
    ['chineseCountingThousand', 1005, '一千零五'],
    ['chineseLegalSimplified', 12, '壹拾贰'],
    ['japaneseCounting', 111, '百十一'],
    ['ideographDigital', 10, '一○'],
    ['ideographTraditional', 3, '丙'],
    ['decimalEnclosedParen', 3, '⑶'],
    ['decimalEnclosedFullstop', 20, '⒛'],
    ['decimalEnclosedCircleChinese', 21, '21'],
    ['lowerLetter', 28, 'bb'],
    ['upperRoman', 14, 'XIV'],
    ['ordinal', 11, '11th'],
    ['ordinal', 22, '22nd'],
    ['cardinalText', 21, 'Twenty-one'],
    ['ordinalText', 30, 'Thirtieth'],
    ['someNewFormat', 4, '4'],
  ]
  for (const [format, number, text] of cases) assert.equal(formatNumber(number, format), text, format)
  assert.equal(formatNumber(7, 'custom', '001, 002, 003, ...'), '007')
})
