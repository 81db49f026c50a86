// What the reader and the workbook's worker say to each other. Rows and columns count from 0.

export const sheetPageRows = 100
export const sheetPageColumns = 32

/** Where a page begins. */
export interface SheetPlace {
  sheet: number
  row: number
  column: number
}

export interface SheetPage {
  row: number
  column: number
  /** Of the whole sheet. */
  rows: number
  columns: number
  values: string[][]
  /** The letters of the page's columns. */
  headings: string[]
  /** The sheet has more rows than were read. */
  limited: boolean
  /** Those that touch the page, from their first cell to their last. */
  merges: { s: { r: number; c: number }; e: { r: number; c: number } }[]
}

export type SheetWorkerRequest =
  { type: 'load'; bytes: ArrayBuffer } | ({ type: 'page'; request: number } & SheetPlace)

export type SheetWorkerReply =
  | { type: 'loaded'; sheets: string[] }
  | ({ type: 'page'; request: number } & SheetPage)
  | { type: 'error'; message: string }
