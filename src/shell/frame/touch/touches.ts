let fingers = 0

/** A finger is on the screen. */
export function isTouched(): boolean {
  return fingers > 0
}

/**
 * A finger tells only the element that it began on how it goes on. When a draw takes that element away, its events go
 * to the part of the page that it stood in: else no gesture would hear that the finger has been lifted.
 */
export function initTouches(): void {
  const count = ({ touches }: TouchEvent) => (fingers = touches.length)
  const options = { capture: true, passive: true }
  addEventListener('touchend', count, options)
  addEventListener('touchcancel', count, options)
  addEventListener(
    'touchstart',
    event => {
      count(event)
      if (event.targetTouches.length > 1) return // followed already
      const [target, ...around] = event.composedPath() as Node[]
      const end = new AbortController()
      const follow = (late: TouchEvent) => {
        if (!late.targetTouches.length) end.abort()
        if (!target!.isConnected) passOn(late, around.find(node => node.isConnected) ?? document)
      }
      for (const type of ['touchmove', 'touchend', 'touchcancel'] as const) {
        ;(target as HTMLElement).addEventListener(type, follow, { signal: end.signal, passive: false })
      }
    },
    options,
  )
}

function passOn(event: TouchEvent, target: Node): void {
  const { type, cancelable, touches, targetTouches, changedTouches } = event
  const copy = new Event(type, { bubbles: true, cancelable })
  Object.assign(copy, { touches, targetTouches, changedTouches })
  if (!target.dispatchEvent(copy)) event.preventDefault()
}
