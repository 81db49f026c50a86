import { pagerView } from '../page-parts'
import type { Cursor, ListPage } from './work-host'

/** The cursors that have led to a page, the last of which is its own. The first page has none. */
export type Trail = Cursor[]

export function cursorPager(trail: Trail, { next_before }: ListPage<unknown>, open: (trail: Trail) => void) {
  return pagerView(
    trail.length ? () => open(trail.slice(0, -1)) : undefined,
    next_before ? () => open([...trail, next_before]) : undefined,
  )
}
