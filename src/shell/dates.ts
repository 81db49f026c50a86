// Times as the whole app writes them: in the device's time zone, and in Chinese order whatever its language.

/** The end of the year 9999. */
const latest = 253_402_300_799_999

export function dateWriter(options: Intl.DateTimeFormatOptions) {
  let format: Intl.DateTimeFormat | undefined // making one takes a phone several milliseconds
  return (ms: number | undefined, missing = ''): string => {
    if (typeof ms !== 'number' || !(ms > 0 && ms <= latest)) return missing
    format ??= new Intl.DateTimeFormat('zh-CN', { hourCycle: 'h23', ...options })
    return format.format(ms)
  }
}

/** "2026/3/9 14:05:09", or `missing` for what is no time. */
export const dateAndTime = dateWriter({ dateStyle: 'short', timeStyle: 'medium' })

/** "2026/3/9 14:05". */
export const dateAndMinute = dateWriter({ dateStyle: 'short', timeStyle: 'short' })

/** "14:05:09". */
export const clockTime = dateWriter({ timeStyle: 'medium' })
