import { $ } from '../frame/elements'

/**
 * The row at the top edge of the conversation's view. It looks at the turns first: measuring a row would lay out
 * its turn, and those out of view aren't.
 */
export function topRow(): HTMLElement | undefined {
  const edge = $('messages').getBoundingClientRect().top
  const turn = firstBelow($('message-list').children, edge)
  return (turn && firstBelow(turn.children, edge)) ?? turn
}

function firstBelow(elements: HTMLCollection, edge: number): HTMLElement | undefined {
  let first = 0
  let end = elements.length
  while (first < end) {
    const middle = (first + end) >> 1
    if (elements[middle]!.getBoundingClientRect().bottom > edge) end = middle
    else first = middle + 1
  }
  return elements[first] as HTMLElement | undefined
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
