import { formatDate, isDateFormat, literalText, splitFormat } from './date-format'

/**
 * Writes the ticks of an axis under a format code of the file. Without a code, or with one we don't know, they are
 * shortened, unless that would make one of them another number: 12500 is not "13K", nor the year 2001 "2.0K".
 */
export function formatTicks(ticks: number[], code?: string): string[] {
  const values = ticks.map(tick => Number(tick.toPrecision(12)))
  const write = values.every(value => readShortNumber(formatShortNumber(value)) === value)
    ? formatShortNumber
    : String
  return values.map(value => formatByCode(value, code) ?? write(value))
}

const readShortNumber = (text: string) =>
  Number(text.replace('K', 'e3').replace('M', 'e6').replace('B', 'e9'))

/** Null without a code, and for those we don't know: conditions, elapsed times, fractions and exponents. */
export function formatByCode(value: number, code: string | undefined): string | null {
  if (!code || !Number.isFinite(value) || /\[([<>=]|[hms]+\])|[0#]E[+-]|\?\//i.test(code)) return null
  // A code has up to three sections for numbers: positive ones, negative ones and zero
  const sections: string[][] = [[]]
  for (const piece of splitFormat(code)) {
    if (piece === ';') sections.push([])
    else sections.at(-1)!.push(piece)
  }
  const own = value < 0 ? sections[1] : value === 0 ? sections[2] : undefined
  const pieces = own ?? sections[0]!
  if (isDateFormat(pieces.join(''))) return formatDate(value, pieces)
  if (pieces.includes('@')) return null

  const size = Math.abs(value) * (pieces.includes('%') ? 100 : 1)
  const isDigits = (piece: string) => /^([0#?.,]|General)$/i.test(piece)
  const first = pieces.findIndex(isDigits)
  const last = pieces.findLastIndex(isDigits)
  const digits = first < 0 ? '' : formatDigits(size, pieces.filter(isDigits).join(''))
  const text = (from: number, to?: number) => pieces.slice(from, to).map(literalText).join('')
  const sign = value < 0 && !own && /[1-9]/.test(digits) ? '-' : ''
  return (text(0, Math.max(0, first)) + sign + digits + text(last + 1)).trim()
}

/** Writes a size by a pattern such as "#,##0.0#". Each comma at its end drops three digits. */
function formatDigits(size: number, pattern: string): string {
  if (/General/i.test(pattern)) return String(Number(size.toPrecision(10)))
  const [wholePattern = '', fractionPattern = ''] = pattern.replace(/,+$/, '').split('.')
  const scaled = size / 1000 ** (/,*$/.exec(pattern)?.[0].length ?? 0)
  const zeros = (text: string) => text.replace(/[^0]/g, '').length
  const [whole = '', decimals = ''] = scaled.toFixed(Math.min(fractionPattern.length, 20)).split('.')
  const padded = whole.padStart(zeros(wholePattern), '0')
  const isGrouped = wholePattern.includes(',') || fractionPattern.startsWith('0') // a bare "0" may be a year
  const grouped = isGrouped ? padded.replace(/\B(?=(\d{3})+$)/g, ',') : padded
  const fraction = decimals.replace(/0+$/, '').padEnd(zeros(fractionPattern), '0')
  return fraction ? `${grouped}.${fraction}` : grouped
}

function formatShortNumber(value: number): string {
  const size = Math.abs(value)
  if (size >= 1e9) return `${(value / 1e9).toFixed(1)}B`
  if (size >= 1e6) return `${(value / 1e6).toFixed(1)}M`
  if (size >= 1e4) return `${(value / 1000).toFixed(0)}K`
  if (size >= 1000) return `${(value / 1000).toFixed(1)}K`
  if (Number.isInteger(value)) return String(Math.abs(value) === 0 ? 0 : value)
  return value.toFixed(size < 1 ? 2 : 1)
}
