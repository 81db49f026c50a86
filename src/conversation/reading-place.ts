import { $ } from '../shell/frame/elements'

/** The row at the top edge of the view. */
function topRow(): Element | undefined {
  const rows = $('message-list').children
  const edge = $('messages').getBoundingClientRect().top
  let first = 0
  let end = rows.length
  while (first < end) {
    const middle = (first + end) >> 1
    if (rows[middle]!.getBoundingClientRect().bottom > edge) end = middle
    else first = middle + 1
  }
  return rows[first]
}

/** Notes what the reader sees. The returned function brings it back to its place after a change of the list. */
export function holdReadingPlace(): () => void {
  const row = topRow()
  const top = row?.getBoundingClientRect().top ?? 0
  return () => {
    const moved = row?.isConnected ? row.getBoundingClientRect().top - top : 0
    if (Math.abs(moved) >= 1) $('messages').scrollTop += moved
  }
}
