export type SelectionEnd = 'start' | 'end'

/** All places are pixels of the viewport. */
export interface Place {
  x: number
  y: number
}

export interface Bounds {
  left: number
  right: number
  top: number
  bottom: number
}

/** Who keeps the selection and scrolls its content. The handles only ask, and report what the finger does. */
export interface SelectionOwner {
  /** Each end's place at the bottom of its text line; null for one that has none. */
  places(): Record<SelectionEnd, Place | null>
  /** Puts an end at the text under a place. */
  move(end: SelectionEnd, x: number, y: number): void
  /** Scrolls on while an end is held at an edge: fractions of pixels, positive towards the content's end. */
  scroll(end: SelectionEnd, pixels: number): void
  scrollSideways?(end: SelectionEnd, pixels: number): void
  /** Where the ends can be seen, or one that is dragged can be taken. By default the whole area. */
  bounds?(dragged: SelectionEnd | null): Bounds
  /** Runs after the handles have found their places. */
  updated?(): void
}

export interface SelectionHandles {
  /** To be called when the selection or the layout has changed. */
  update(): void
  destroy(): void
}

interface Drag {
  end: SelectionEnd
  /** The place that the finger moves: the text's, not that of the handle below it. */
  x: number
  y: number
  /** How far the finger is below that place. */
  grip: number
}

const ends = ['start', 'end'] as const
const labels = { start: '调整选区起点', end: '调整选区终点' }
const handleHeight = 40
/** Pixels in a second, at the very edge. */
const scrollSpeed = 100
/** A frame that came late doesn't make the content jump. */
const longestFrame = 32

/** Shows a handle at each end of a selection in `area`, in place of those of the system. */
export function showSelectionHandles(area: HTMLElement, owner: SelectionOwner): SelectionHandles {
  const buttons = { start: createHandle('start'), end: createHandle('end') }
  const observer = new ResizeObserver(update)
  let drag: Drag | null = null
  let frame = 0

  for (const end of ends) {
    const button = buttons[end]
    button.addEventListener('pointerdown', event => begin(event, end))
    button.addEventListener('pointermove', follow)
    // Else Chromium takes a quick drag for a fling, and spends the next tap on stopping it.
    button.addEventListener('touchmove', event => event.preventDefault(), { passive: false })
    for (const type of ['pointerup', 'pointercancel', 'lostpointercapture']) {
      button.addEventListener(type, stop)
    }
  }
  document.body.append(buttons.start, buttons.end)
  observer.observe(area)
  update()

  function boundsOf(dragged: SelectionEnd | null): Bounds {
    return owner.bounds?.(dragged) ?? area.getBoundingClientRect()
  }

  function update(): void {
    const places = owner.places()
    const bounds = boundsOf(null)
    for (const end of ends) {
      const place = places[end]
      const button = buttons[end]
      button.hidden = !place || !contains(bounds, place)
      if (!place) continue
      button.style.left = `${clamp(place.x, 18, innerWidth - 18)}px`
      button.style.top = `${Math.min(place.y, innerHeight - 30)}px`
      button.classList.toggle('handle-above', place.y + handleHeight > bounds.bottom)
    }
    owner.updated?.()
  }

  function begin(event: PointerEvent, end: SelectionEnd): void {
    event.preventDefault()
    event.stopPropagation()
    buttons[end].setPointerCapture(event.pointerId)
    const { clientX: x, clientY } = event
    const place = owner.places()[end]
    const grip = place ? clientY - place.y : 16
    drag = { end, x, y: clientY - grip, grip }
    // What floats over the text must not hide it from the finger.
    document.body.classList.add('dragging-selection')
    cancelAnimationFrame(frame)
    let previous = performance.now()
    const tick = (now: number) => {
      if (!drag || !area.isConnected) {
        stop()
        return
      }
      scrollAtEdges(drag, Math.min(longestFrame, Math.max(0, now - previous)))
      previous = now
      frame = requestAnimationFrame(tick)
    }
    frame = requestAnimationFrame(tick)
  }

  function follow(event: PointerEvent): void {
    if (!drag) return
    event.preventDefault()
    drag.x = event.clientX
    drag.y = event.clientY - drag.grip
    moveEnd(drag)
  }

  function moveEnd({ end, x, y }: Drag): void {
    const { left, right, top, bottom } = boundsOf(end)
    owner.move(end, clamp(x, left + 2, right - 2), clamp(y - 2, top + 2, bottom - 2))
    update()
  }

  function scrollAtEdges(held: Drag, elapsed: number): void {
    const { left, right, top, bottom } = boundsOf(held.end)
    const edge = Math.min(44, (bottom - top) / 4)
    const distance = (scrollSpeed * elapsed) / 1_000
    const down = edgeDepth(held.y, top, bottom, edge) * distance
    const sideways = owner.scrollSideways ? edgeDepth(held.x, left, right, edge) * distance : 0
    if (down) owner.scroll(held.end, down)
    if (sideways) owner.scrollSideways?.(held.end, sideways)
    if (down || sideways) moveEnd(held)
  }

  function stop(): void {
    cancelAnimationFrame(frame)
    drag = null
    document.body.classList.remove('dragging-selection')
  }

  return {
    update,
    destroy() {
      stop()
      observer.disconnect()
      buttons.start.remove()
      buttons.end.remove()
    },
  }
}

function createHandle(end: SelectionEnd): HTMLButtonElement {
  const button = document.createElement('button')
  button.type = 'button'
  button.className = 'selection-handle'
  button.dataset.side = end
  button.ariaLabel = labels[end]
  return button
}

/** How deep a place lies in the zone at either edge: from -1 at the first one to 1 at the last one. */
function edgeDepth(at: number, first: number, last: number, edge: number): number {
  if (at < first + edge) return -Math.min(1, (first + edge - at) / edge)
  if (at > last - edge) return Math.min(1, (at - last + edge) / edge)
  return 0
}

function contains({ left, right, top, bottom }: Bounds, { x, y }: Place): boolean {
  return x >= left && x <= right && y >= top && y <= bottom
}

function clamp(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(most, value))
}
