import { CFB, type ParsingOptions, parse_zip, read, SSF, set_cptable, type WorkBook } from '@e965/xlsx'
import { strFromU8, strToU8 } from 'fflate'
import { readZipEntries } from '../../../presentation/model/package/package'

// What the package leaves to its caller: the texts of old files, the size of new ones, and the formats that
// each system has for itself.

declare module '@e965/xlsx' {
  /** What `read` does with an archive, once that is unpacked. */
  export function parse_zip(archive: unknown, options: ParsingOptions): WorkBook
}

const encodings: Record<number, string> = {
  932: 'shift_jis',
  936: 'gbk',
  949: 'euc-kr',
  950: 'big5',
  1200: 'utf-16le',
  10000: 'macintosh',
  65001: 'utf-8',
}

const [month, day] = ['yyyy"年"m"月"', 'm"月"d"日"']
const [minute, second] = ['h"时"mm"分"', 'h"时"mm"分"ss"秒"']
const half = '上午/下午'
const [whole, exact] = ['#,##0', '#,##0.00']

/** A workbook may name a format by its number alone, and each system has its own for these. */
const formats = Object.entries({
  ...{ 5: `"¥"${whole}`, 6: `"¥"${whole}`, 7: `"¥"${exact}`, 8: `"¥"${exact}` },
  14: 'yyyy/m/d',
  22: 'yyyy/m/d h:mm',
  ...{ 27: month, 28: day, 29: day, 30: 'yyyy/m/d', 31: `${month}d"日"` },
  ...{ 32: minute, 33: second, 34: half + minute, 35: half + second, 36: month, 47: 'mm:ss.0' },
  ...{ 41: `${whole};-${whole};"-"`, 42: `"¥"${whole};"¥"-${whole};"¥-"` },
  ...{ 43: `${exact};-${exact};"-"`, 44: `"¥"${exact};"¥"-${exact};"¥-"` },
  ...{ 50: month, 51: day, 52: month, 53: day, 54: day, 55: half + minute, 56: half + second },
  ...{ 57: month, 58: day },
})

/** Reads a file of the old format. What it says itself of a number comes later, and counts. */
export function readOld(bytes: Uint8Array, options: ParsingOptions): WorkBook {
  set_cptable({ utils: { decode } })
  for (const [id, format] of formats) SSF.load(format, Number(id))
  return read(bytes, options)
}

/** Before Excel 97 a file held its texts in the code page of the system that wrote it. */
function decode(page: number, bytes: ArrayLike<number>): string {
  const isWindows = page === 874 || (page >= 1250 && page <= 1258)
  const encoding = encodings[page] ?? `windows-${isWindows ? page : 1252}`
  return new TextDecoder(encoding).decode(Uint8Array.from(bytes))
}

/** Reads one of the new formats, which are archives. The package would unpack whatever they hold. */
export function readZipped(bytes: Uint8Array, options: ParsingOptions): WorkBook {
  const archive = CFB.utils.cfb_new()
  const { entries } = readZipEntries(bytes, { largestXml: Number.POSITIVE_INFINITY })
  for (const { name, data } of entries) {
    const content = name === 'xl/styles.xml' ? strToU8(withFormats(strFromU8(data))) : data
    CFB.utils.cfb_add(archive, name, content, { unsafe: true }) // else each is sorted in by itself
  }
  return parse_zip(archive, options)
}

/** The file's own ones stand behind, and count. */
function withFormats(xml: string): string {
  const rows = formats.map(([id, format]) => `<numFmt numFmtId="${id}" formatCode='${format}'/>`)
  const end = /<\/(?:\w+:)?numFmts>/.test(xml) ? '' : '</numFmts>'
  return xml.replace(/<(?:\w+:)?styleSheet\b[^>]*>/, root => `${root}<numFmts>${rows.join('')}${end}`)
}
