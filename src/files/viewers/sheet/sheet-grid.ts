import type { SheetPage } from './sheet-messages'

/** A page of a sheet as a table. Each page is a new one, and its 3,200 cells need no bindings. */
export function sheetGrid(page: SheetPage): HTMLTableElement {
  const table = document.createElement('table')
  const head = table.createTHead().insertRow()
  for (const letters of ['', ...page.headings]) head.append(heading(letters, 'col'))

  const body = table.createTBody()
  const cells = page.values.map((texts, index) => {
    const row = body.insertRow()
    row.append(heading(String(page.row + index + 1), 'row'))
    return texts.map(text => Object.assign(row.insertCell(), { textContent: text }))
  })

  for (const { s, e } of page.merges) {
    const [top, left, bottom, right] = [s.r - page.row, s.c - page.column, e.r - page.row, e.c - page.column]
    // A merge that crosses the page's edge stays separate cells.
    if (top < 0 || left < 0 || bottom >= cells.length || right >= page.headings.length) continue
    const [first, ...covered] = cells.slice(top, bottom + 1).flatMap(row => row.slice(left, right + 1))
    if (!first) continue
    Object.assign(first, { rowSpan: bottom - top + 1, colSpan: right - left + 1 })
    for (const cell of covered) cell.remove()
  }
  return table
}

const heading = (text: string, scope: 'col' | 'row') =>
  Object.assign(document.createElement('th'), { textContent: text, scope })
