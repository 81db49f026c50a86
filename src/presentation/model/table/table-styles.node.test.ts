/*
 * Builds slides that hold one table out of markup and checks what the model reads back: style
 * parts, fills, borders, text format, background, spans and counts. The tests share `openTable`,
 * which turns row strings into a table frame and hands back its cells by row and column. Where a
 * test needs styles of the deck's own, it calls `addTableStyles` on the opened package before it
 * asks for a style.
 */
import { expect, test } from 'vitest'
import { encodeUtf8 } from '../../platform'
import { openTestSlide } from '../../test-deck'
import { Namespaces, RelationshipType } from '../package/namespaces'
import type { Package, Relationship } from '../package/package'
import { getBuiltinTableStyle } from './builtin-table-styles'
import {
  getCellParagraphs,
  getCellRunFormatEffective,
  getCellStyleParts,
  getTableBackgroundEffective,
  getTableCellStyleEffective,
} from './table-styles'
import { getCellSpan, getTableCells, getTableDimensions, getTableElement, getTableGrid } from './tables'

const mediumStyle2 = '{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}'
const cell = (text = 'x', properties = '', attrs = '') =>
  `<a:tc ${attrs}><a:txBody><a:bodyPr/><a:p><a:r><a:t>${text}</a:t></a:r></a:p></a:txBody>${properties}</a:tc>`

function openTable({
  flags = '',
  style = mediumStyle2,
  rows,
  columns = 2,
}: {
  flags?: string
  style?: string
  rows: string[]
  columns?: number
}) {
  // The id is written with spaces around it, so the tables opened here also depend on
  // `getTableStyleId` trimming it.
  const { presentation, shapes } = openTestSlide(
    `<p:graphicFrame><a:graphic><a:graphicData><a:tbl>
      <a:tblPr ${flags}><a:tableStyleId> ${style} </a:tableStyleId></a:tblPr>
      <a:tblGrid>${'<a:gridCol w="100"/>'.repeat(columns)}</a:tblGrid>
      ${rows.map(row => `<a:tr h="100">${row}</a:tr>`).join('')}
    </a:tbl></a:graphicData></a:graphic></p:graphicFrame>`,
  )
  const frame = shapes[0]!
  return { presentation, frame, cells: getTableCells(frame) }
}

/** Gives the deck a list of table styles, the default among them. */
function addTableStyles(deck: Package, styles: string): void {
  const markup = `<a:tblStyleLst xmlns:a="${Namespaces.dml}" def="${mediumStyle2}">${styles}</a:tblStyleLst>`
  deck.addPart('/ppt/tableStyles.xml', 'application/xml', encodeUtf8(markup))
  // The old items are passed along with the new one, as `setRels` is given a whole list and not an
  // addition.
  const { items = [] } = deck.getRels('/ppt/presentation.xml') ?? {}
  const link: Relationship = {
    id: 'rIdStyles',
    type: RelationshipType.tableStyles,
    target: 'tableStyles.xml',
    targetMode: 'Internal',
  }
  deck.setRels('/ppt/presentation.xml', { items: [...items, link] })
}

test('the parts of a style apply by the place of a cell, later ones over earlier ones', () => {
  const partsOf = (flags: string, rows: string[]) => {
    const { cells } = openTable({
      flags,
      rows,
      style: '{E8034E78-7F5D-4C2E-B375-FC64B27BC917}',
    })
    return cells.map(row => row.map(one => getCellStyleParts(one).map(part => part.name.localName)))
  }
  const row = cell() + cell()
  // `lastRow="on"` does not count as true, so the bottom row is an ordinary one: with the header
  // taken off it has band index 1 and asks for `band2H`, which this style lacks, leaving
  // `wholeTbl` alone.
  expect(partsOf('firstRow="1" bandRow="true" lastCol="1" lastRow="on"', [row, row, row])).toEqual([
    [
      ['wholeTbl', 'firstRow'],
      ['wholeTbl', 'lastCol', 'firstRow', 'neCell'],
    ],
    [
      ['wholeTbl', 'band1H'],
      ['wholeTbl', 'band1H', 'lastCol'],
    ],
    [['wholeTbl'], ['wholeTbl', 'lastCol']],
  ])
  // The cell spans both columns, so 0 + 2 reaches the grid's 2 and it counts as last column. The
  // one row is the last row, which leaves 1 - 1 = 0 rows to band, hence no `band1H`.
  expect(
    partsOf('lastRow="1" lastCol="1" bandRow="1"', [cell('x', '', 'gridSpan="2"') + cell()])[0]?.[0],
  ).toEqual(['wholeTbl', 'lastCol', 'lastRow', 'seCell'])
})

test('a built-in style colours cells, lines and text; what the cell says itself wins', () => {
  const own =
    '<a:tcPr><a:lnL><a:noFill/></a:lnL><a:lnB w="5"><a:prstDash val="dash"/></a:lnB><a:noFill/></a:tcPr>'
  const { cells } = openTable({
    flags: 'firstRow="1"',
    style: mediumStyle2.toLowerCase(),
    rows: [cell() + cell(), cell() + cell('x', own)],
  })
  const [head, plain, special] = [cells[0]![0]!, cells[1]![0]!, cells[1]![1]!].map(one =>
    getTableCellStyleEffective(one),
  )
  const thin = { color: '#FFFFFF', widthEmu: 12700, dash: null }
  expect(head?.fill).toEqual({ kind: 'solid', color: '#4472C4' })
  expect(head?.borders).toMatchObject({ left: thin, bottom: { ...thin, widthEmu: 38100 }, tlToBr: null })
  expect(plain?.fill.color).toBe('#E9EBF5')
  expect(special?.fill).toEqual({ kind: 'none' })
  // A cell's own line replaces the style's as a whole: `lnB` gives a width and a dash but no
  // colour, so the colour is null and not one taken from the style.
  expect(special?.borders).toMatchObject({
    left: null,
    right: thin,
    bottom: { color: null, widthEmu: 5, dash: 'dash' },
  })
  expect(getCellRunFormatEffective(cells[0]![0]!, 0, 0)).toEqual({
    bold: true,
    color: '#FFFFFF',
    font: 'Calibri',
  })
})

test("the deck's own styles come first, and their lines differ inside and at the edge", () => {
  const line = (side: string, width: number) => `<a:${side}><a:ln w="${width}"/></a:${side}>`
  const { presentation, frame, cells } = openTable({ flags: 'bandRow="1"', rows: [cell() + cell()] })
  addTableStyles(
    presentation.package,
    `<a:tblStyle styleId="${mediumStyle2}">
      <a:tblBg><a:fillRef idx="1"><a:schemeClr val="accent2"/></a:fillRef></a:tblBg>
      <a:wholeTbl><a:tcStyle><a:tcBdr>${line('left', 1)}${line('insideV', 2)}
        <a:top><a:lnRef idx="2"><a:schemeClr val="accent1"/></a:lnRef></a:top></a:tcBdr></a:tcStyle></a:wholeTbl>
      <a:band1H><a:tcStyle><a:tcBdr>${line('insideV', 3)}</a:tcBdr></a:tcStyle></a:band1H>
    </a:tblStyle>`,
  )
  // The cell is at the left edge but not at the right one. Its left line is therefore `left` with
  // 1, and its right line is `insideV`, where the band's 3 comes after the whole table's 2.
  const { borders } = getTableCellStyleEffective(cells[0]![0]!)
  expect([borders.left?.widthEmu, borders.right?.widthEmu]).toEqual([1, 3])
  // `band1H` has no top line, so the whole table's stays; the theme's line gives the width and the
  // reference its accent colour.
  expect(borders.top).toEqual({ color: '#4472C4', widthEmu: 12700, dash: null })
  expect(getTableBackgroundEffective(frame)).toEqual({
    fill: { kind: 'solid', color: '#ED7D31' },
  })

  const plain = openTable({ style: '', rows: [cell()] })
  addTableStyles(plain.presentation.package, '')
  const style = getTableCellStyleEffective(plain.cells[0]![0]!)
  expect(style.fill.kind, 'the default is for new tables').toBe('inherit')
})

test('merged cells keep their places, and the grid may have more columns than the first row has cells', () => {
  const { frame, cells } = openTable({
    columns: 4,
    rows: [
      cell('a', '', 'gridSpan="2" rowSpan="0"') +
        cell('b', '', 'hMerge="true"') +
        cell('c', '', 'vMerge="yes"'),
    ],
  })
  expect(getTableDimensions(frame)).toEqual({ rows: 1, cols: 3 })
  expect(getTableGrid(getTableElement(frame)!)).toEqual({ rows: 1, cols: 4 })
  // `rowSpan="0"` is raised to 1, and "yes" does not count as true for `vMerge`.
  expect(cells[0]!.map(getCellSpan)).toMatchObject([
    { gridSpan: 2, rowSpan: 1 },
    { hMerge: true, vMerge: false },
    { hMerge: false, vMerge: false },
  ])
  expect(getCellParagraphs(cells[0]![2]!)).toMatchObject([{ elements: [{ text: 'c' }] }])
})

test('only the 74 built-in ids are known, in braces and in any case', () => {
  // `toBe` compares identity, so both spellings have to lead to the very same element, not to
  // equal copies.
  expect(getBuiltinTableStyle(` ${mediumStyle2.toLowerCase()} `)).toBe(getBuiltinTableStyle(mediumStyle2))
  expect(getBuiltinTableStyle(mediumStyle2.slice(1, -1))).toBeNull()
  expect(getBuiltinTableStyle('{undefined}')).toBeNull()
})
