import { utils, type WorkSheet, write } from '@e965/xlsx'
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
    B3: { t: 's', v: '长'.repeat(10_001) },
    AN250: { t: 's', v: '末' },
  })

  const first = sheetPage(book, { sheet: 0, row: Number.NaN, column: -1 })
  assert.deepEqual(
    [first.values.length, first.headings.at(-1), first.merges],
    [100, 'AF', merges.slice(0, 2)],
  )
  assert.deepEqual(first.values[0]?.slice(0, 3), ['18.3%', '=SUM(A1)', ''])
  assert.deepEqual([first.values[1]?.join(''), first.values[2]?.[1]?.length], ['', 10_000])

  const last = sheetPage(book, { sheet: 0, row: 200, column: 32 })
  assert.deepEqual([last.values.length, last.headings[0], last.values.at(-1)?.at(-1)], [50, 'AG', '末'])
  assert.throws(() => sheetPage(book, { sheet: 1, row: 0, column: 0 }), '工作表不存在')
})

test('an empty sheet has one cell, and a long one ends after 100,000 rows, whatever range it states', () => {
  const sizeOf = (sheet: WorkSheet, range?: string) => {
    const { rows, limited } = sheetPage(bookOf(sheet, range), { sheet: 0, row: 0, column: 0 })
    return [rows, limited]
  }
  const down = (row: number) => ({
    '!ref': `A1:A${row}`,
    A1: { t: 'n', v: 1 },
    [`A${row}`]: { t: 'n', v: 1 },
  })
  assert.deepEqual(sizeOf({}), [1, false])
  assert.deepEqual(sizeOf(down(100_000)), [100_000, false])
  assert.deepEqual(sizeOf(down(100_001)), [100_000, true])
  assert.deepEqual(sizeOf(down(100_001), 'A1'), [100_000, true])
  assert.deepEqual(sizeOf(down(250), 'A1:A2'), [250, false])
})

test('a text is no workbook, and a protected one is told as such', () => {
  assert.throws(() => readWorkbook(new TextEncoder().encode('a,b\n1,2')), 'Excel 文件格式无效或已损坏')
  assert.include(workbookFailure(new Error('File is password-protected')), '已加密')
})
