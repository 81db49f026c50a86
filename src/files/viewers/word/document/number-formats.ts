import { toRoman } from '../../../../presentation/render/text/numbering'

/** The enclosed numbers that have characters of their own: the first one, and how many there are. */
const enclosed: Record<string, [first: string, count: number]> = {
  decimalEnclosedCircle: ['①', 20],
  decimalEnclosedCircleChinese: ['①', 20],
  decimalEnclosedParen: ['⑴', 20],
  decimalEnclosedFullstop: ['⒈', 20],
  ideographEnclosedCircle: ['㊀', 10],
}

/** After the last of its letters a format doubles them: …, y, z, aa, bb. */
const letters: Record<string, string> = {
  lowerLetter: 'abcdefghijklmnopqrstuvwxyz',
  upperLetter: 'ABCDEFGHIJKLMNOPQRSTUVWXYZ',
  russianLower: 'абвгдежзиклмнопрстуфхцчшщыэюя',
  russianUpper: 'АБВГДЕЖЗИКЛМНОПРСТУФХЦЧШЩЫЭЮЯ',
  chicago: '*†‡§',
}

/** After the last of these a format goes on with digits. */
const series: Record<string, string> = {
  ideographTraditional: '甲乙丙丁戊己庚辛壬癸',
  ideographZodiac: '子丑寅卯辰巳午未申酉戌亥',
  aiueo: 'アイウエオカキクケコサシスセソタチツテトナニヌネノハヒフヘホマミムメモヤユヨラリルレロワヲン',
  iroha: 'イロハニホヘトチリヌルヲワカヨタレソツネナラムウヰノオクヤマケフコエテアサキユメミシヱヒモセスン',
  ganada: '가나다라마바사아자차카타파하',
  chosung: 'ㄱㄴㄷㄹㅁㅂㅅㅇㅈㅊㅋㅌㅍㅎ',
}

const digits: Record<string, string> = {
  decimalFullWidth: '０１２３４５６７８９',
  decimalFullWidth2: '０１２３４５６７８９',
  ideographDigital: '○一二三四五六七八九',
  japaneseDigitalTenThousand: '○一二三四五六七八九',
  taiwaneseDigital: '○一二三四五六七八九',
  koreanDigital: '영일이삼사오육칠팔구',
  koreanDigital2: '零一二三四五六七八九',
  thaiNumbers: '๐๑๒๓๔๕๖๗๘๙',
  hindiNumbers: '०१२३४५६७८९',
}

/** The ten digits, and the signs of ten, a hundred and a thousand. */
const countings: Record<string, string> = {
  chineseCounting: '零一二三四五六七八九十百千',
  chineseCountingThousand: '零一二三四五六七八九十百千',
  taiwaneseCounting: '零一二三四五六七八九十百千',
  taiwaneseCountingThousand: '零一二三四五六七八九十百千',
  japaneseCounting: '零一二三四五六七八九十百千',
  chineseLegalSimplified: '零壹贰叁肆伍陆柒捌玖拾佰仟',
  ideographLegalTraditional: '零壹貳參肆伍陸柒捌玖拾佰仟',
  japaneseLegal: '零壱弐参四五六七八九拾百千',
  koreanCounting: '영일이삼사오육칠팔구십백천',
}

const words =
  'zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen'.split(
    ' ',
  )
const tens = '- - twenty thirty forty fifty sixty seventy eighty ninety'.split(' ')
const ordinals: Record<string, string> = {
  one: 'first',
  two: 'second',
  three: 'third',
  five: 'fifth',
  eight: 'eighth',
  nine: 'ninth',
  twelve: 'twelfth',
}

/** A number as Word writes it in a list or beside a note. `pattern` is the first of a format of one's own: "001". */
export function formatNumber(value: number, format = 'decimal', pattern = ''): string {
  const decimal = String(value)
  if (format === 'none' || format === 'bullet') return ''
  if (value < 1) return decimal
  if (enclosed[format]) {
    const [first, count] = enclosed[format]
    return value > count ? decimal : String.fromCharCode(first.charCodeAt(0) + value - 1)
  }
  if (letters[format]) {
    const set = letters[format]
    return set[(value - 1) % set.length]!.repeat(Math.min(Math.ceil(value / set.length), 30))
  }
  if (series[format]) return series[format][value - 1] ?? decimal
  if (digits[format]) return decimal.replace(/\d/g, digit => digits[format]![Number(digit)]!)
  if (countings[format]) return value > 9999 ? decimal : counted(value, format)
  switch (format) {
    case 'decimalZero':
      return decimal.padStart(2, '0')
    case 'custom':
      return decimal.padStart(/^0*\d/.exec(pattern)?.[0].length ?? 0, '0')
    case 'upperRoman':
      return value > 3999 ? decimal : toRoman(value)
    case 'lowerRoman':
      return formatNumber(value, 'upperRoman').toLowerCase()
    case 'numberInDash':
      return `- ${decimal} -`
    case 'hex':
      return value.toString(16).toUpperCase()
    case 'ordinal':
      return decimal + (/(?<!1)[123]$/.test(decimal) ? ['st', 'nd', 'rd'][(value % 10) - 1] : 'th')
    case 'cardinalText':
      return capital(inWords(value))
    case 'ordinalText':
      return capital(
        inWords(value).replace(/[a-z]+$/, last => ordinals[last] ?? `${last.replace(/y$/, 'ie')}th`),
      )
    default:
      return decimal
  }
}

/** One zero stands for all that follow each other; a ten alone is 十, but 壹拾. */
function counted(value: number, format: string): string {
  const signs = countings[format]!
  const decimal = String(value)
  const text = decimal.replace(/[1-9]/g, (digit, at) => {
    const unit = decimal.length - at - 1
    return signs[Number(digit)]! + (unit ? signs[9 + unit] : '')
  })
  const whole = text.replace(/0+$/, '').replace(/0+/g, signs[0]!)
  if (format === 'japaneseCounting') return whole.replace(/零/g, '').replace(/一(?=[十百千])/g, '')
  return whole.replace(/^[一일](?=[十십])/, '')
}

function inWords(value: number): string {
  if (value < 20) return words[value]!
  if (value > 99) return String(value)
  return tens[Math.floor(value / 10)]! + (value % 10 ? `-${words[value % 10]}` : '')
}

const capital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)
