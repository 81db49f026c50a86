import { $ } from '../frame/elements'
import { isTouched } from '../frame/touch/touches'
import { pause } from '../pause'

/** In ms. */
const restTime = 150

/**
 * The row at the top edge of the conversation's view. It looks at the turns first: measuring a row would lay out
 * its turn, and those out of view aren't.
 */
export function topRow(): HTMLElement | undefined {
  const edge = $('messages').getBoundingClientRect().top
  const first = firstBelow($('message-list').children, edge)
  // The mark of older messages goes up when they come.
  const turn = first?.matches('.load-history') ? (first.nextElementSibling as HTMLElement | null) : first
  return (turn && firstBelow(turn.children, edge)) ?? turn ?? undefined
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

/**
 * Notes what the reader sees. The returned function brings it back to its place after a change of the list. Rows
 * that are still empty aren't read: with `isEmpty`, the first other one in view keeps its place.
 */
export function holdReadingPlace(isEmpty: (row: Element) => boolean = () => false): () => void {
  const { bottom } = $('messages').getBoundingClientRect()
  const first = topRow()
  let row: Element | null | undefined = first
  while (row && isEmpty(row))
    row = row.nextElementSibling ?? row.parentElement?.nextElementSibling?.firstElementChild
  const held = row && row.getBoundingClientRect().top < bottom ? row : first
  return holdElement($('messages'), held)
}

/**
 * Notes where an element stands in a scrolling view, and gives the function that brings it back there. Browsers do
 * the same by themselves, at the next frame: meanwhile they must not, or the view would move twice.
 */
export function holdElement(
  view: HTMLElement,
  element: Element | undefined,
  edge: 'top' | 'bottom' = 'top',
): () => void {
  view.style.overflowAnchor = 'none'
  const place = element?.getBoundingClientRect()[edge] ?? 0
  return () => {
    const moved = element?.isConnected ? element.getBoundingClientRect()[edge] - place : 0
    // By a distance, not to a place: Firefox would drop the rest of a turn of the wheel. Safari cuts fractions off.
    if (Math.abs(moved) >= 0.5) view.scrollBy({ top: Math.round(moved), behavior: 'instant' })
    view.style.overflowAnchor = ''
  }
}

/** Waits until nothing has moved a scrolling view for a moment, and no finger is about to. */
export async function atRest(view: Element): Promise<void> {
  let top: number
  do {
    top = view.scrollTop
    await pause(restTime)
  } while (isTouched() || view.scrollTop !== top)
}
