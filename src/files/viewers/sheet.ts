/*
 * Runs the reader's side of a talk with the sheet worker: the bytes go over once, the sheet names
 * come back, and from then on each change of sheet, row or column asks for one page. `go` merges
 * the change into the shared `place` and sends it, and `draw` shows the reply, with buttons that
 * call `go` again. Requests are numbered, so that a late reply to an older one is dropped. A
 * failure or the close of the document ends the worker.
 */
import { html } from 'lit-html'
import { choice } from '../../shell/frame/option-picker'
import { iconButton } from '../../shell/frame/parts'
import { copyText } from '../../shell/text'
import type { RichView } from './rich-view'
import { sheetGrid } from './sheet/sheet-grid'
import {
  type SheetPage,
  type SheetPlace,
  type SheetWorkerReply,
  type SheetWorkerRequest,
  sheetPageColumns,
  sheetPageRows,
} from './sheet/sheet-messages'

/** Shows a workbook in pages of rows and columns. A worker reads it and keeps it. */
export function showWorkbook(view: RichView, bytes: Uint8Array<ArrayBuffer>): void {
  const worker = new Worker(new URL('./sheet/sheet.worker.ts', import.meta.url), { type: 'module' })
  const send = (message: SheetWorkerRequest, ...moved: ArrayBuffer[]) => worker.postMessage(message, moved)
  // Covers the load and the first page together: the sheet names alone don't stop this clock, only
  // `draw` or `end` does.
  const firstPageDue = setTimeout(() => fail('工作簿解析超过 30 秒，请下载后打开'), 30_000)
  const place: SheetPlace = { sheet: 0, row: 0, column: 0 }
  let sheets: string[] = []
  let grid: SheetPage | undefined
  let request = 0
  let failed = false

  function end(): void {
    clearTimeout(firstPageDue)
    worker.terminate()
  }

  // An error on a single page also ends here. The worker is gone after that, so `failed` has to
  // keep `go` from asking again.
  function fail(message: string): void {
    end()
    failed = true
    view.update({ status: message })
  }

  function go(to: Partial<SheetPlace>): void {
    if (failed) return // it still stands in the status line
    Object.assign(place, to)
    send({ type: 'page', request: ++request, ...place })
    view.update({ status: '正在读取单元格…', toolbar: toolbarView(sheets, place, grid, go) })
  }

  function draw(page: SheetPage): void {
    clearTimeout(firstPageDue)
    grid = page
    const { row, rows, values, limited } = page
    view.content.replaceChildren(sheetGrid(page))
    view.update({
      status: limited ? '大表格仅预览前 100000 行，请下载查看完整内容' : '',
      layout: 'spreadsheet-content',
      toolbar: toolbarView(sheets, place, grid, go),
      pages: {
        text: `${row + 1}–${row + values.length} / ${rows} 行`,
        first: row === 0,
        last: row + sheetPageRows >= rows,
        // Counts from the place last asked for, not from the one drawn, so two quick taps at row 0
        // ask for 100 and then 200.
        turn: step => go({ row: stepped(place.row, step, sheetPageRows, rows) }),
      },
    })
    view.content.scrollTo(0, 0)
  }

  view.signal.addEventListener('abort', end)
  worker.addEventListener('error', () => fail('工作簿组件无法加载或文件无法解析'))
  worker.addEventListener('message', ({ data }: MessageEvent<SheetWorkerReply>) => {
    if (data.type === 'error') fail(data.message)
    else if (data.type === 'loaded') {
      sheets = data.sheets
      go({})
    } else if (data.request === request) draw(data)
  })
  // The buffer is moved, not copied, so `bytes` can't be used after this. All of the buffer goes,
  // whatever part `bytes` shows.
  send({ type: 'load', bytes: bytes.buffer }, bytes.buffer)
}

/** Where the next or the former page begins. Quick taps may ask for more steps than there are pages. */
function stepped(from: number, step: number, size: number, count: number): number {
  // With 250 rows in pages of 100, a step on from 200 stays at 200, as floor(249 / 100) is 2. A
  // count of 0 gives 0.
  return Math.max(0, Math.min(from + step * size, Math.floor((count - 1) / size) * size))
}

function toolbarView(
  sheets: string[],
  place: SheetPlace,
  grid: SheetPage | undefined,
  go: (to: Partial<SheetPlace>) => void,
) {
  const { column = 0, columns = 0, headings = [], values = [] } = grid ?? {}
  const move = (step: number) => () => go({ column: stepped(place.column, step, sheetPageColumns, columns) })
  const copy = () => copyText(values.map(row => row.join('\t')).join('\n'))
  return html`<div id="spreadsheet-toolbar">
    ${choice({
      label: '工作表',
      value: String(place.sheet),
      options: sheets.map((text, index) => ({ value: String(index), text })),
      change: sheet => go({ sheet: Number(sheet), row: 0, column: 0 }),
    })}
    <div class="sheet-columns">
      ${iconButton({ icon: 'chevron-left', title: '上一组列', disabled: column === 0, click: move(-1) })}
      <span id="sheet-column-range">${grid && `${headings[0]}–${headings.at(-1)}`}</span>
      ${iconButton({
        icon: 'chevron-right',
        title: '下一组列',
        disabled: column + sheetPageColumns >= columns,
        click: move(1),
      })}
      ${iconButton({ icon: 'copy', title: '复制当前页单元格', disabled: !grid, click: copy })}
    </div>
  </div>`
}
