import type { TextRenderInput } from './records'

/** Lays a prepared text out and draws it as SVG text. Shapes and table cells share it. */
export function renderPreparedText(_input: TextRenderInput): string {
  throw new Error('not written yet')
}
