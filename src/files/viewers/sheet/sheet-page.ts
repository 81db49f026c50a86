import { type CellObject, utils, type WorkBook, type WorkSheet } from '@e965/xlsx'
import { formatted } from './number-format'
import { readOld, readZipped } from './sheet-formats'
import { type SheetPage, type SheetPlace, sheetPageColumns, sheetPageRows } from './sheet-messages'

const sheetRowLimit = 100_000
const columnLimit = 16_384
const longestText = 10_000
const mostMerges = 3_200

/** The package would read any text as a table. */
const signatures = {
  zip: [0x50, 0x4b, 0x03, 0x04],
  /** The compound file of the old format. */
  old: [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1],
}

export function readWorkbook(bytes: Uint8Array): WorkBook {
  if (bytes.length > 12 * 2 ** 20) throw new Error('文件超过 12 MB 预览上限')
  const has = (signature: number[]) => signature.every((byte, index) => bytes[index] === byte)
  const isZip = has(signatures.zip)
  if (!isZip && !has(signatures.old)) throw new Error('Excel 文件格式无效或已损坏')
  const book = (isZip ? readZipped : readOld)(bytes, {
    type: 'array',
    dense: true,
    sheetRows: sheetRowLimit + 1, // the one too many tells that there are more
    sheetStubs: isZip, // else formulas without a stored result are left out; in old files it erases values
    cellFormula: true,
    cellNF: true,
    cellText: false, // that of a page is made when it is shown
    cellHTML: false,
    cellStyles: false,
    bookVBA: false,
    bookDeps: false,
  })
  if (!book.SheetNames.length || book.SheetNames.length > 1_000) {
    throw new Error('工作簿为空或超过 1000 个工作表')
  }
  return book
}

/** Cuts one page out of a sheet. */
export function sheetPage(book: WorkBook, place: SheetPlace): SheetPage {
  const sheet = book.Sheets[book.SheetNames[place.sheet] ?? '']
  if (!sheet) throw new Error('工作表不存在')
  const last = lastCell(sheet)
  const rows = Math.min(sheetRowLimit, last.r + 1)
  const columns = Math.min(columnLimit, last.c + 1)
  const row = within(place.row, rows)
  const column = within(place.column, columns)
  const is1904 = Boolean(book.Workbook?.WBProps?.date1904)
  const pageColumns = stretch(column, sheetPageColumns, columns)
  const cells: (CellObject[] | undefined)[] = sheet['!data'] ?? [] // an empty row is missing
  const merges = (sheet['!merges'] ?? []).filter(
    ({ s, e }) => e.r >= row && s.r < row + sheetPageRows && e.c >= column && s.c < column + sheetPageColumns,
  )
  return {
    row,
    column,
    rows,
    columns,
    values: stretch(row, sheetPageRows, rows).map(r => pageColumns.map(c => cellText(cells[r]?.[c], is1904))),
    headings: pageColumns.map(c => utils.encode_col(c)),
    limited: last.r >= sheetRowLimit,
    merges: merges.slice(0, mostMerges),
  }
}

export function workbookFailure(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error ?? '')
  if (/password|encrypt/i.test(message)) return '此工作簿已加密，请下载后使用支持密码的应用打开'
  if (/too large/.test(message)) return '文件无法预览：解压后超过 512 MB'
  if (/not a readable ZIP/.test(message)) return 'Excel 文件格式无效或已损坏'
  return message || '工作簿无法解析'
}

/** Some programs state a smaller range than they have filled. */
function lastCell(sheet: WorkSheet): { r: number; c: number } {
  const last = utils.decode_range(sheet['!fullref'] ?? sheet['!ref'] ?? 'A1').e
  const cells: CellObject[][] = sheet['!data'] ?? []
  cells.forEach((row, r) => {
    const c = row.findLastIndex(cell => cell && (cell.t === 'z' ? cell.f : cell.v !== ''))
    if (c >= 0) Object.assign(last, { r: Math.max(last.r, r), c: Math.max(last.c, c) })
  })
  return last
}

const within = (wanted: number, count: number) => Math.max(0, Math.min(count - 1, Math.trunc(wanted) || 0))

/** At most `length` numbers from `first` on, all below `end`. */
const stretch = (first: number, length: number, end: number) =>
  Array.from({ length: Math.min(length, end - first) }, (_, index) => first + index)

function cellText(cell: CellObject | undefined, is1904: boolean): string {
  if (!cell) return ''
  const { t, v, f, z = 'General' } = cell
  let text = f ? `=${f}` : '' // of a formula that was never calculated
  // The package knows Excel's errors, but not those of other programs.
  if (t === 'e' || t === 'b') text = utils.format_cell(cell) ?? '#ERROR!'
  else if (t !== 'z' && v !== undefined) text = formatted(v as number | string, String(z), is1904)
  return text.slice(0, longestText)
}
