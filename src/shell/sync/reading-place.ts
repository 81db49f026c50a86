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
  const view = $('messages')
  const edge = view.getBoundingClientRect().top
  const first = firstBelow($('message-list').children, edge)
  const turn = belowMarker(view, first) ?? first
  return (turn && firstBelow(turn.children, edge)) ?? turn ?? undefined
}

/**
 * Missing messages come in where their mark stands. While it is in the upper half of a view, most of what is read is
 * below: gives the first element there. `first` is the first element in view.
 */
export function belowMarker(view: Element, first?: Element): HTMLElement | undefined {
  const { top, height } = view.getBoundingClientRect()
  for (let next = first; next; next = next.nextElementSibling ?? undefined) {
    if (next.getBoundingClientRect().top > top + height / 2) return
    if (next.matches('.load-history')) return (next.nextElementSibling as HTMLElement | null) ?? undefined
  }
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
  const view = $('messages')
  const { top, bottom } = view.getBoundingClientRect()
  const first = topRow()
  const read: Element[] = []
  for (let row: Element | null | undefined = first; row && row.getBoundingClientRect().top < bottom; ) {
    // An open group of steps may be longer than the view, and older ones come in at its beginning.
    const steps = row.querySelector(':scope > .line')?.children
    const step = steps && firstBelow(steps, top)
    if (step) read.push(step)
    if (!isEmpty(row)) read.push(row)
    row = row.nextElementSibling ?? row.parentElement?.nextElementSibling?.firstElementChild
  }
  return holdFirst(view, read.length || !first ? read : [first])
}

/**
 * Notes where an element stands in a scrolling view, and gives the function that brings it back there. With a `share`
 * of 0 its top edge is held, with 1 its bottom edge.
 */
export function holdElement(view: HTMLElement, element: Element | undefined, share = 0): () => void {
  return holdFirst(view, element ? [element] : [], share)
}

/** Notes what is read at a height of the screen. The returned function brings it back there, whatever its new size. */
export function holdTextAt(view: HTMLElement, y: number): () => void {
  const text = textAt(view, y)
  const { top, height } = text.getBoundingClientRect()
  const keepPlace = holdElement(view, text, (y - top) / height)
  if (text === view || !scrolls(text)) return keepPlace
  const keepInside = holdTextAt(text, y)
  return () => {
    keepPlace()
    keepInside()
  }
}

/** The innermost element there, or the one next to it, but nothing inside of what scrolls by itself. */
function textAt(parent: HTMLElement, y: number): HTMLElement {
  if ([...parent.childNodes].some(node => node instanceof Text && node.data.trim())) return parent
  const shown = [...parent.children].filter(child => child.getBoundingClientRect().height)
  const inner = shown.find(child => child.getBoundingClientRect().bottom > y) ?? shown.at(-1)
  if (!(inner instanceof HTMLElement)) return parent
  return scrolls(inner) ? inner : textAt(inner, y)
}

const scrolls = (element: Element) => /auto|scroll/.test(getComputedStyle(element).overflowY)

/**
 * Holds the first of some elements that is still there after the change. Browsers do the same by themselves, at the
 * next frame: meanwhile they must not, or the view would move twice.
 */
function holdFirst(view: HTMLElement, elements: Element[], share = 0): () => void {
  const placeOf = (element: Element) => {
    const { top, height } = element.getBoundingClientRect()
    return top + share * height
  }
  view.style.overflowAnchor = 'none'
  const places = elements.map(placeOf)
  return () => {
    let moved = 0
    for (const [index, element] of elements.entries()) {
      const now = element.isConnected ? element : drawnAnew(view, element)
      if (!now) continue
      moved = placeOf(now) - places[index]!
      break
    }
    // By a distance, not to a place: Firefox would drop the rest of a turn of the wheel. Safari cuts fractions off.
    if (Math.abs(moved) >= 0.5) view.scrollBy({ top: Math.round(moved), behavior: 'instant' })
    view.style.overflowAnchor = ''
  }
}

/** A row gets another element when the turn that the mark of missing messages had split is whole again. */
function drawnAnew(view: Element, row: Element): Element | null {
  const item = row instanceof HTMLElement && row.dataset.item
  return item ? view.querySelector(`[data-item="${CSS.escape(item)}"]`) : null
}

/** Waits until nothing has moved a scrolling view for a moment, and no finger is about to. */
export async function atRest(view: Element): Promise<void> {
  let top: number
  do {
    top = view.scrollTop
    await pause(restTime)
  } while (isTouched() || view.scrollTop !== top)
}
