/*
 * Checks the way from a file's bytes to the texts of a page, through `readWorkbook` and
 * `sheetPage`. The books are written in memory, and several are then changed to hold what the
 * writer would not produce: another stated range, other format numbers, another code page or a
 * false size. `bookOf` does so for the range and `patch` for raw bytes, while `firstRow` gives the
 * filled cells of the first row.
 */
import { utils, type WorkBook, type WorkSheet, write } from '@e965/xlsx'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { assert, test } from 'vitest'
import { readWorkbook, sheetPage, workbookFailure } from './sheet-page'

/** The sheet after a round through its file, in which it may state another range than it has. */
function bookOf(sheet: WorkSheet, range = sheet['!ref'] ?? 'A1') {
  const book = utils.book_new(sheet, '表')
  const parts = unzipSync(new Uint8Array(write(book, { bookType: 'xlsx', type: 'array' })))
  const path = 'xl/worksheets/sheet1.xml'
  const xml = strFromU8(parts[path]!).replace(/<dimension .*?>/, `<dimension ref="${range}"/>`)
  return readWorkbook(zipSync({ ...parts, [path]: strToU8(xml) }))
}

test('a page holds what its cells show, also where rows are missing, and the merges that touch it', () => {
  const merges = ['B2:C3', 'A100:A101', 'AH1:AI1'].map(range => utils.decode_range(range))
  const book = bookOf({
    '!ref': 'A1:AN250',
    '!merges': merges,
    A1: { t: 'n', v: 0.183, z: '0.0%' },
    B1: { t: 'z', f: 'SUM(A1)' }, // never calculated
    C1: { t: 'b', v: true },
    D1: { t: 'e', v: 0x2a },
    B3: { t: 's', v: '长'.repeat(10_001) },
    AN250: { t: 's', v: '末' },
  })

  // `NaN` and -1 both become 0. The page ends at AF, its 32nd column, so the merge at AH1 is left
  // out, while A100:A101 stays, though its second row is on the next page.
  const first = sheetPage(book, { sheet: 0, row: Number.NaN, column: -1 })
  assert.deepEqual(
    [first.values.length, first.headings.at(-1), first.merges],
    [100, 'AF', merges.slice(0, 2)],
  )
  assert.deepEqual(first.values[0]?.slice(0, 5), ['18.3%', '=SUM(A1)', 'TRUE', '#N/A', ''])
  assert.deepEqual([first.values[1]?.join(''), first.values[2]?.[1]?.length], ['', 10_000])

  // From index 200, 50 of the 250 rows are left, and from AG to AN 8 of the 40 columns.
  const last = sheetPage(book, { sheet: 0, row: 200, column: 32 })
  assert.deepEqual([last.values.length, last.headings[0], last.values.at(-1)?.at(-1)], [50, 'AG', '末'])
  assert.throws(() => sheetPage(book, { sheet: 1, row: 0, column: 0 }), '工作表不存在')
})

test('an empty sheet has one cell, and a long one ends after 100,000 rows, whatever range it states', () => {
  const sizeOf = (sheet: WorkSheet, range?: string) => {
    const { rows, limited } = sheetPage(bookOf(sheet, range), { sheet: 0, row: 0, column: 0 })
    return [rows, limited]
  }
  // The last cell holds 0, which counts as filled. So `lastCell` finds its row even where the
  // stated range ends earlier.
  const down = (row: number) => ({
    '!ref': `A1:A${row}`,
    A1: { t: 'n', v: 1 },
    [`A${row}`]: { t: 'n', v: 0 },
  })
  assert.deepEqual(sizeOf({}), [1, false])
  assert.deepEqual(sizeOf(down(100_000)), [100_000, false])
  assert.deepEqual(sizeOf(down(100_001)), [100_000, true])
  assert.deepEqual(sizeOf(down(100_001), 'A1'), [100_000, true])
  assert.deepEqual(sizeOf(down(250), 'A1:A2'), [250, false])
})

const written = (cells: WorkSheet, bookType: 'biff5' | 'biff8' | 'xlsx') =>
  new Uint8Array(write(utils.book_new({ '!ref': 'A1:J1', ...cells }, 'name'), { bookType, type: 'array' }))
const firstRow = (book: WorkBook) =>
  sheetPage(book, { sheet: 0, row: 0, column: 0 }).values[0]!.filter(Boolean)

/** Changes the file where these bytes stand. */
function patch(file: Uint8Array, from: number[], to: number[]): void {
  // Only the first match changes. Nothing is shifted, so `to` should be as long as `from`.
  const at = file.findIndex((_, start) => from.every((byte, index) => file[start + index] === byte))
  assert.isAtLeast(at, 0)
  file.set(to, at)
}

test('dates that a workbook only names by a number are written as here, the others as there', () => {
  const day = 45_356.5
  const looks = [
    '0',
    '0.00',
    '#,##0',
    '#,##0.00',
    '0%',
    '0.00%',
    'm/d/yy;@',
    'yyyy年m月d日',
    'm/d aaaa',
    'General"元"',
  ]
  const cells = looks.map((z, column) => [utils.encode_cell({ r: 0, c: column }), { t: 'n', v: day, z }])
  const parts = unzipSync(written(Object.fromEntries(cells), 'xlsx'))
  // Swaps the numbers of the first six formats for ones that `withFormats` explains: "0" has
  // number 1 and becomes 14, so 45,356.5 shows as 2024/3/5.
  const ids: Record<string, number> = { 1: 14, 2: 22, 3: 31, 4: 57, 9: 58, 10: 27 }
  const styles = strFromU8(parts['xl/styles.xml']!).replace(/(?<=<xf numFmtId=")\d+/g, id =>
    String(ids[id] ?? id),
  )
  assert.deepEqual(firstRow(readWorkbook(zipSync({ ...parts, 'xl/styles.xml': strToU8(styles) }))), [
    '2024/3/5',
    '2024/3/5 12:00',
    '2024年3月5日',
    '2024年3月',
    '3月5日',
    '2024年3月',
    '3/5/24',
    '2024年3月5日',
    '3/5 星期二',
    '45356.5元',
  ])

  const old = written({ A1: { t: 'n', v: day, z: '0' }, B1: { t: 'n', v: 1.5, z: '▲￥0.00元' } }, 'biff8')
  // The number of the format stands near the end of this pattern. Changing 1 to 31 turns A1 into a
  // date, while B1 keeps the format that the file itself spells out.
  const format = (id: number) => [0xe0, 0, 20, 0, 0, 0, id, 0]
  patch(old, format(1), format(31))
  assert.deepEqual(firstRow(readWorkbook(old)), ['2024年3月5日', '▲￥1.50元'])
})

test('a workbook of Excel 95 is read in its own code page', () => {
  const file = written({ A1: { t: 's', v: 'text' } }, 'biff5')
  const codes = (text: string) => [...new TextEncoder().encode(text)]
  // The last two bytes are the code page, low byte first: 0x04e4 is 1252, and 0x03a8 is 936, which
  // `decode` reads as GBK. The texts below are swapped for others of four bytes, so no stored
  // length changes.
  patch(file, [0x42, 0, 2, 0, 0xe4, 0x04], [0x42, 0, 2, 0, 0xa8, 0x03])
  patch(file, codes('name'), [0xb1, 0xed, 0xb8, 0xf1])
  patch(file, codes('text'), [0xd6, 0xd0, 0xce, 0xc4])
  const book = readWorkbook(file)
  assert.deepEqual([book.SheetNames, firstRow(book)], [['表格'], ['中文']])
})

test('an archive that would unpack to more than 512 MB is refused before any of it is unpacked', () => {
  const file = zipSync({ a: new Uint8Array(9), b: [new Uint8Array(1), { level: 0 }] })
  // A local header has 30 bytes and the name "a" one, so packed data begins at 31. Unpacking it
  // first would bring another error than the one expected.
  file[31] = 0xff // now the first part can't be unpacked
  const view = new DataView(file.buffer)
  const directory = view.getUint32(file.length - 6, true)
  // The directory entry of "a" takes 46 bytes and its name one. In the next entry, that of "b",
  // the unpacked size stands at 24.
  view.setUint32(directory + 47 + 24, 513 * 2 ** 20, true)
  try {
    // The `catch` below takes this failure too, but its words differ from those expected, so the
    // test still fails.
    assert.fail(`read ${readWorkbook(file).SheetNames}`)
  } catch (error) {
    assert.equal(workbookFailure(error), '文件无法预览：解压后超过 512 MB')
  }
})

test('a text is no workbook, and a protected one is told as such', () => {
  assert.throws(() => readWorkbook(new TextEncoder().encode('a,b\n1,2')), 'Excel 文件格式无效或已损坏')
  assert.include(workbookFailure(new Error('File is password-protected')), '已加密')
})
