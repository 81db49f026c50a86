import { dateAndTime } from '../../shell/dates'

// How the context and the usage pages write numbers. What the host has not sent is never "NaN" or "undefined".

export function isNumber(value: unknown): value is number {
  return Number.isFinite(value)
}

/** "1,234,567", or "≈1.2M". */
export function count(value: number | undefined, exact: boolean, missing = '—'): string {
  if (!isNumber(value)) return missing
  if (exact || value === 0) return value.toLocaleString('en-US')
  if (value >= 1e6) return `≈${(value / 1e6).toFixed(1)}M`
  return value >= 1e3 ? `≈${(value / 1e3).toFixed(1)}K` : `≈${value}`
}

/** "33.33%", or nothing. */
export function percentage(value: number | undefined): string {
  return isNumber(value) && value >= 0 ? `${Number(value.toFixed(2))}%` : ''
}

const dollarFormat = new Intl.NumberFormat('en-US', {
  style: 'currency',
  currency: 'USD',
  maximumFractionDigits: 6,
})

export function dollars(value: number | undefined): string {
  return isNumber(value) ? dollarFormat.format(value) : '—'
}

/** An amount in the smallest unit of its currency: cents of a dollar, but whole yen. */
export function minorUnits(value: number | undefined, currency: string): string {
  if (!isNumber(value) || !/^[a-z]{3}$/i.test(currency)) return '—'
  const format = new Intl.NumberFormat(undefined, { style: 'currency', currency })
  return format.format(value / 10 ** (format.resolvedOptions().maximumFractionDigits ?? 2))
}

/** The local date and time of Unix seconds, or nothing. */
export function dateTime(seconds: number | undefined): string {
  return isNumber(seconds) ? dateAndTime(seconds * 1_000) : ''
}
