import type { ParagraphData } from './records'

type Numbered = Pick<ParagraphData, 'bulletStyle' | 'level'>

/**
 * The auto-number label of each paragraph, or null. Each level counts for itself, and begins anew after
 * a paragraph without a number, after one of a shallower level, and where the scheme or the start changes.
 */
export function computeNumberLabels(paragraphs: Numbered[]): (string | null)[] {
  const lists: { scheme: string; startAt: number; count: number }[] = []
  return paragraphs.map(({ bulletStyle, level }) => {
    const depth = Math.min(8, Math.max(0, level))
    if (!bulletStyle || typeof bulletStyle === 'string' || !('autoNum' in bulletStyle)) {
      lists.length = Math.min(lists.length, depth)
      return null
    }
    lists.length = Math.min(lists.length, depth + 1)
    const { autoNum: scheme, startAt = 1 } = bulletStyle
    const last = lists[depth]
    const goesOn = last?.scheme === scheme && last.startAt === startAt
    const count = goesOn ? last.count + 1 : startAt
    lists[depth] = { scheme, startAt, count }
    return formatAutoNumber(scheme, count)
  })
}

/** A number in a scheme such as "romanLcParenBoth". Schemes without a form of their own give "1.". */
export function formatAutoNumber(scheme: string, n: number): string {
  const [, numeral, form] = /^(arabic|romanUc|romanLc|alphaUc|alphaLc)(Plain|Period|ParenR|ParenBoth)$/.exec(
    scheme,
  ) ?? [scheme, 'arabic', 'Period']
  const upper = numeral!.startsWith('roman')
    ? toRoman(n)
    : numeral!.startsWith('alpha')
      ? toLetters(n)
      : `${n}`
  const text = numeral!.endsWith('Lc') ? upper.toLowerCase() : upper
  switch (form) {
    case 'Plain':
      return text
    case 'ParenR':
      return `${text})`
    case 'ParenBoth':
      return `(${text})`
    default:
      return `${text}.`
  }
}

const romanNumerals: [value: number, numeral: string][] = [
  [1000, 'M'],
  [900, 'CM'],
  [500, 'D'],
  [400, 'CD'],
  [100, 'C'],
  [90, 'XC'],
  [50, 'L'],
  [40, 'XL'],
  [10, 'X'],
  [9, 'IX'],
  [5, 'V'],
  [4, 'IV'],
  [1, 'I'],
]

export function toRoman(n: number): string {
  if (n <= 0) return `${n}`
  let rest = n
  let text = ''
  for (const [value, numeral] of romanNumerals) {
    text += numeral.repeat(Math.floor(rest / value))
    rest %= value
  }
  return text
}

/** 1 is A, 26 Z, 27 AA. */
function toLetters(n: number): string {
  if (n <= 0) return `${n}`
  let text = ''
  for (let rest = n; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    text = String.fromCharCode(65 + ((rest - 1) % 26)) + text
  }
  return text
}
