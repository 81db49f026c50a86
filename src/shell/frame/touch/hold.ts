interface HoldOptions {
  /** How long the press lasts, in ms. */
  time?: number
  /** How far the finger may stray, in px. */
  reach?: number
}

/**
 * A long press, begun by a `pointerdown`: calls `open` if the finger stays. The context menu does the same at
 * once. The click that ends the press is swallowed, wherever the page has put something new under the finger.
 */
export function startHold(
  event: PointerEvent,
  open: () => void,
  { time = 500, reach = 8 }: HoldOptions = {},
) {
  const element = event.currentTarget instanceof Element ? event.currentTarget : (event.target as Element)
  const { clientX: x, clientY: y, pointerId } = event
  if (!event.isPrimary) return
  const end = new AbortController()
  const { signal } = end

  const fire = () => {
    end.abort()
    if (!element.isConnected) return
    swallowClick(x, y)
    open()
  }
  const timer = event.button === 0 ? setTimeout(fire, time) : undefined
  signal.addEventListener('abort', () => clearTimeout(timer))

  addEventListener(
    'pointermove',
    move => {
      if (move.pointerId === pointerId && Math.hypot(move.clientX - x, move.clientY - y) > reach) end.abort()
    },
    { signal, passive: true },
  )
  addEventListener('pointercancel', () => end.abort(), { signal })
  // The context menu of a mouse follows the release on some systems: wait for it a moment.
  addEventListener(
    'pointerup',
    () => (event.button === 0 ? end.abort() : setTimeout(() => end.abort(), 50)),
    {
      signal,
    },
  )
  element.addEventListener(
    'contextmenu',
    menu => {
      menu.preventDefault()
      fire()
    },
    { signal },
  )
}

/** The press has done its work: the click that follows it must not do another. */
export function swallowClick(x: number, y: number): void {
  const end = new AbortController()
  const { signal } = end
  addEventListener(
    'click',
    click => {
      if (Math.hypot(click.clientX - x, click.clientY - y) > 24) return
      click.preventDefault()
      click.stopImmediatePropagation()
      end.abort()
    },
    { signal, capture: true },
  )
  // The system's own menu would open over ours as long as the finger rests.
  addEventListener('contextmenu', menu => menu.preventDefault(), { signal, capture: true })
  // A long touch often ends without a click, and the next press is meant.
  addEventListener('pointerdown', press => press.isPrimary && end.abort(), { signal, capture: true })
  const release = () => setTimeout(() => end.abort(), 800)
  addEventListener('pointerup', release, { signal, capture: true })
  addEventListener('pointercancel', release, { signal, capture: true })
}
