import { html, nothing } from 'lit-html'
import { listOf } from '../shell/border'
import { errorText } from '../shell/errors'
import { $, fromEnd } from '../shell/frame/elements'
import { mergeById } from '../shell/frame/loads'
import { failureBanner } from '../shell/frame/parts'
import { afterPaint } from '../shell/later'
import { holdElement } from '../shell/sync/reading-place'

/** One page of a list that the host gives piece by piece. */
export interface CursorPage<T> {
  data?: T[]
  /** Absent on the last page. */
  nextCursor?: string
  /** The host has looked only at its most recent records. */
  truncated?: boolean
}

/** What has been read of such a list. */
export interface ReadPages<T> {
  rows: T[]
  cursor?: string
  truncated?: boolean
}

export interface CursorList<T> extends ReadPages<T> {
  loading: boolean
  /** Why the last read failed; else empty. */
  error: string
  /** Begins again with the first page. What is on its way no longer counts. */
  reload(): Promise<void>
  /** Reads the next page, if there is one and no read is under way. */
  more(): Promise<void>
}

interface ListOptions<T> {
  /** Beyond so many rows, those that were read first are dropped. */
  cap?: number
  /** A further page comes in steps of so many rows. */
  inOneFrame?: number
  /** What an earlier visit has read. */
  held?: ReadPages<T>
}

export function cursorList<T extends { id: string }>(
  signal: AbortSignal,
  read: (cursor?: string) => Promise<CursorPage<T>>,
  draw: () => void,
  { cap = Number.POSITIVE_INFINITY, inOneFrame = Number.POSITIVE_INFINITY, held }: ListOptions<T> = {},
): CursorList<T> {
  let latest = 0

  async function load(): Promise<void> {
    const number = ++latest
    Object.assign(list, { loading: true, error: '' })
    draw()
    const counts = () => number === latest && !signal.aborted
    const outcome = await read(list.cursor)
      .then(async ({ data, nextCursor, truncated }) => {
        const fresh = [...listOf(data)]
        const withRows = (rows: T[]) => mergeById(list.rows, rows).slice(-cap)
        while (list.cursor && fresh.length > inOneFrame && counts()) {
          list.rows = withRows(fresh.splice(0, inOneFrame))
          draw()
          await new Promise<void>(afterPaint)
        }
        return { rows: withRows(fresh), cursor: nextCursor || undefined, truncated }
      })
      .catch(error => ({ error: errorText(error) }))
    if (!counts()) return
    Object.assign(list, { loading: false }, outcome)
    draw()
  }

  const list: CursorList<T> = {
    rows: held?.rows ?? [],
    cursor: held?.cursor,
    truncated: held?.truncated,
    loading: false,
    error: '',
    async reload() {
      Object.assign(list, { rows: [], cursor: undefined, truncated: false })
      if (!signal.aborted) await load()
    },
    async more() {
      if (list.cursor && !list.loading && !signal.aborted) await load()
    },
  }
  return list
}

/** Stands below the rows: what has gone wrong, or the host's reason for leaving some out. */
export function listTrouble(list: CursorList<unknown>, id: string, truncatedNote: string) {
  if (!list.error) return list.truncated ? html`<p id=${id} class="note">${truncatedNote}</p>` : nothing
  // A further page is tried again by its own button.
  if (list.cursor) return html`<p id=${id} class="form-error" role="alert">${list.error}</p>`
  return html`<div id=${id}>${failureBanner(list.error, list.reload)}</div>`
}

/** Calls `more` when the dialog's body is scrolled close to its end. */
export function onScrollToEnd(signal: AbortSignal, more: () => unknown): void {
  const body = $('modal-body')
  const nearEnd = () => body.scrollTop > 0 && fromEnd(body) < 100
  body.addEventListener('scroll', () => nearEnd() && more(), { signal, passive: true })
}

/**
 * Notes the first element in view that stands for one of these rows by its `data-id`, and gives the function that
 * brings it back to its place after a draw.
 */
export function holdRow(rows: { id: string }[]): () => void {
  const body = $('modal-body')
  const staying = new Set(rows.map(({ id }) => id))
  const edge = body.getBoundingClientRect().top
  const first = [...body.querySelectorAll<HTMLElement>('[data-id]')].find(
    row => staying.has(row.dataset.id!) && row.getBoundingClientRect().bottom > edge,
  )
  return holdElement(body, first)
}
