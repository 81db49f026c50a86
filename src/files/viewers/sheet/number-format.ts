import { addLocale, format, getFormatDateInfo, getLocale, listLocales } from 'numfmt'

// The country that a format may name chooses the names of days and months, not the signs within numbers.
for (const tag of listLocales()) {
  addLocale({ ...getLocale(tag), group: ',', decimal: '.', negative: '-' }, tag)
}
// A weekday is asked for without the sign for "week", which a format writes itself.
addLocale({ ...getLocale('zh-CN'), ddd: ['日', '一', '二', '三', '四', '五', '六'] }, 'zh-CN')

/** These ask for Chinese names, or for the system's own. Else a Chinese Excel, too, writes English ones. */
const chinese = /aaa|上午|\[\$-[Fx]/i

/** What the package knows by other words. */
const foreign = new RegExp(
  [
    /"[^"]*"|\[[^\]]*\]|[\\_*]./, // stays, with all that stands in it
    /!(.)/, // escapes a sign, as "\" does
    /(上午\/下午)|(G\/通用格式)/,
    // A unit behind the digits: Excel quotes it, other programs may not, and its letters may mean a date.
    /(?<=[0#?])( ?(?!AM\/PM)(?:[A-Za-z]?\P{ASCII}|[A-Za-z]{2})[^;"\\[\]@_*0#?]*)/u,
  ]
    .map(part => part.source)
    .join('|'),
  'gu',
)

/** What a cell of this format shows, by Excel's rules. */
export function formatted(value: number | string, code: string, is1904: boolean): string {
  const known = code.replace(foreign, (part, escaped, half, general, unit) => {
    if (escaped) return `\\${escaped}`
    if (unit) return `"${unit}"`
    return half ? 'AM/PM' : general ? 'General' : part
  })
  const options = {
    locale: chinese.test(code) ? 'zh-CN' : 'en',
    dateSpanLarge: false,
    dateErrorThrows: true,
  }
  try {
    if (typeof value === 'string') return format(known, value, options)
    const { type, year, month, day } = getFormatDateInfo(known)
    if (is1904 && type !== 'none' && value < 0) return `-${formatted(-value, code, is1904)}`
    const text = format(known, is1904 && (year || month || day) ? value + 1462 : value, options)
    const kind = chineseDigits.findIndex(sign => sign.test(code))
    const look = type !== 'none' ? 'date' : /General|\]$/i.test(known) ? 'amount' : 'digits'
    return kind < 0 ? text : inChinese(text, kind, look)
  } catch {
    return format('General', value) // a broken format, or a date that Excel can't show either
  }
}

/** The usual ones, then those of cheques. Other programs ask for them by a number before the country's. */
const chineseDigits = [/\[DBNum1\]|\[\$-1E/i, /\[DBNum2\]|\[\$-1F/i]

function inChinese(text: string, kind: number, look: 'amount' | 'date' | 'digits'): string {
  const [names, places] = kind === 0 ? ['〇一二三四五六七八九', '十百千'] : ['零壹贰叁肆伍陆柒捌玖', '拾佰仟']
  const named = (digits: string) => digits.replace(/\d/g, digit => names[Number(digit)]!)
  if (look === 'digits') return named(text)
  return text.replace(/(\d+)(\.\d+)?/g, (_, whole: string, rest = '') => {
    if (look === 'date' && whole.length === 4) return named(whole)
    const groups = whole.replace(/\B(?=(\d{4})+$)/g, ' ').split(' ')
    const units = ['', '万', '亿', '万亿']
    const words = groups.map((group, index) => {
      const part = [...group].map((digit, at) =>
        digit === '0' ? '0' : digit + (places[group.length - at - 2] ?? ''),
      )
      const short = part.join('').replace(/0+$/, '').replace(/0+/g, '0')
      return short && short + units[groups.length - 1 - index]
    })
    const number = words.join('') || '0'
    return named((look === 'date' ? number.replace(/^1(?=[十拾])/, '') : number) + rest)
  })
}
