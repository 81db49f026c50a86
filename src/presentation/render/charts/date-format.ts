/** Workbooks count days from 1900, old ones of the Mac from 1904. */
export const daysTo1904 = 1462
const daysTo1970 = 25569

const months = 'January February March April May June July August September October November December'.split(
  ' ',
)
const weekdays = 'Sunday Monday Tuesday Wednesday Thursday Friday Saturday'.split(' ')

/** The pieces of a code: quoted, escaped or bracketed text, a field, or one other character. */
const piece = /"(?:[^"\\]|\\.)*"|[\\_*].|\[[^\]]*\]|General|AM\/PM|y+|m+|d+|h+|s+|./gi
const isField = (text: string) => /^[ymdhs]/i.test(text)

export const splitFormat = (code: string): string[] => code.match(piece) ?? []

export const isDateFormat = (code: string) => splitFormat(code).some(isField)

/** What a piece of a code that is no field shows. Of the brackets only a currency, as in [$€-407], shows anything. */
export function literalText(text: string): string {
  if (text.startsWith('[')) return /^\[\$([^\]-]*)/.exec(text)?.[1] ?? ''
  if (text.startsWith('"')) return text.slice(1, -1).replace(/\\(.)/g, '$1')
  if (text.startsWith('\\')) return text.slice(1)
  return /^[_*]/.test(text) ? '' : text // these only keep columns in line
}

/** Writes a workbook's number of days as a date or time. Null for a number that is none. */
export function formatDate(days: number, pieces: string[]): string | null {
  // Workbooks count a 29 February 1900, which never was
  const date = new Date(Math.round((days + (days < 60 ? 1 : 0) - daysTo1970) * 86400) * 1000)
  if (days < 0 || !(date.getUTCFullYear() <= 9999)) return null
  const fields = pieces.map(text => text.toLowerCase())
  const hours = date.getUTCHours()
  return fields
    .map((field, at) => {
      if (field === 'am/pm') return hours < 12 ? 'AM' : 'PM'
      const digits = (value: number) => String(value).padStart(Math.min(2, field.length), '0')
      const name = (whole: string) =>
        whole.slice(0, field.length === 3 ? 3 : field.length === 5 ? 1 : undefined)
      switch (field[0]) {
        case 'y':
          return String(date.getUTCFullYear()).slice(field.length > 2 ? 0 : 2)
        case 'm':
          if (field.length > 2) return name(months[date.getUTCMonth()]!)
          return digits(meansMinutes(fields, at) ? date.getUTCMinutes() : date.getUTCMonth() + 1)
        case 'd':
          return field.length > 2 ? name(weekdays[date.getUTCDay()]!) : digits(date.getUTCDate())
        case 'h':
          return digits(fields.includes('am/pm') ? hours % 12 || 12 : hours)
        case 's':
          return digits(date.getUTCSeconds())
        default:
          return literalText(pieces[at]!)
      }
    })
    .join('')
}

/** An "m" is the month, except after hours or before seconds. */
function meansMinutes(fields: string[], at: number): boolean {
  const before = fields.slice(0, at).findLast(isField)
  const after = fields.slice(at + 1).find(isField)
  return before?.[0] === 'h' || after?.[0] === 's'
}
