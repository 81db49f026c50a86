/** Writes a number under a format code of the file; without a code, or with one we don't know, shortened. */
export function formatChartNumber(value: number, code?: string): string {
  if (!code) return formatShortNumber(value)
  let rest = code
  let prefix = ''
  let suffix = ''
  const opening = /^"((?:[^"\\]|\\.)*)"/.exec(rest)
  if (opening) {
    prefix = unescapeQuoted(opening[1]!)
    rest = rest.slice(opening[0].length)
  } else if (/^[$¥£€]/.test(rest)) {
    prefix = rest[0]!
    rest = rest.slice(1)
  }
  const closing = /"((?:[^"\\]|\\.)*)"$/.exec(rest)
  if (closing) {
    suffix = unescapeQuoted(closing[1]!)
    rest = rest.slice(0, closing.index)
  }
  return prefix + formatPlain(value, rest) + suffix
}

function formatPlain(value: number, code: string): string {
  if (code.includes('%')) {
    const decimals = /0\.(0+)%/.exec(code)?.[1]?.length ?? 0
    return `${(value * 100).toFixed(Math.min(decimals, 20))}%`
  }
  if (code.includes('#,##') || code.includes('.0') || /^0+$/.test(code)) return formatThousands(value, code)
  return formatShortNumber(value)
}

function unescapeQuoted(text: string): string {
  return text.replace(/\\(.)/g, '$1')
}

/** Groups the digits by thousands, with as many decimals as the code has zeros after its point. */
function formatThousands(value: number, code: string): string {
  const decimals = /\.(0+)/.exec(code)?.[1]?.length ?? 0
  const [whole = '', fraction] = Math.abs(value).toFixed(Math.min(decimals, 20)).split('.')
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, ',')
  return (value < 0 ? '-' : '') + grouped + (fraction ? `.${fraction}` : '')
}

export function formatShortNumber(value: number): string {
  const size = Math.abs(value)
  if (size >= 1e9) return `${(value / 1e9).toFixed(1)}B`
  if (size >= 1e6) return `${(value / 1e6).toFixed(1)}M`
  if (size >= 1e4) return `${(value / 1000).toFixed(0)}K`
  if (size >= 1000) return `${(value / 1000).toFixed(1)}K`
  if (Number.isInteger(value)) return String(Math.abs(value) === 0 ? 0 : value)
  return value.toFixed(size < 1 ? 2 : 1)
}
