import { noChange } from 'lit-html'
import { AsyncDirective, directive, type ElementPart } from 'lit-html/async-directive.js'

/** Nobody reads a request and decides on it in less, in ms. */
const readingTime = 500

class PressGuard extends AsyncDirective {
  end = new AbortController()
  shown?: string
  restart?: () => void

  render(_request: unknown) {
    return noChange
  }
  override update({ element }: ElementPart, [request]: [unknown]) {
    const shown = JSON.stringify(request)
    this.restart ??= guard(element, this.end.signal)
    if (shown !== this.shown) this.restart()
    this.shown = shown
    return noChange
  }
  override disconnected() {
    this.end.abort()
  }
}

/**
 * For the element around a request's buttons: they ignore presses for a moment after they have appeared or moved,
 * or after the request has changed. The second tap of a double one must not answer what has taken the first's place.
 */
export const guardPresses = directive(PressGuard)

function guard(buttons: Element, signal: AbortSignal): () => void {
  let place = ''
  let since = 0
  let frame = 0

  function restart(): void {
    since = performance.now()
    buttons.ariaDisabled = 'true'
  }

  function look(): void {
    const { left, top, width } = buttons.getBoundingClientRect()
    const now = [left, top, width].map(Math.round).join()
    if (now !== place) restart()
    else if (buttons.ariaDisabled && performance.now() - since >= readingTime) buttons.ariaDisabled = null
    place = now
  }

  /** No event tells that an element has moved: it is looked at in every frame, as long as it can be seen. */
  function watch(): void {
    look()
    frame = requestAnimationFrame(watch)
  }

  const sight = new IntersectionObserver(entries => {
    cancelAnimationFrame(frame)
    restart()
    if (entries.at(-1)!.isIntersecting) watch()
  })
  sight.observe(buttons)
  signal.addEventListener('abort', () => {
    sight.disconnect()
    cancelAnimationFrame(frame)
  })

  const pressed = (event: Event) => {
    look()
    // By the time of the press itself: a busy page hears of it later.
    if (event.timeStamp - since >= readingTime) return
    event.preventDefault()
    event.stopPropagation()
  }
  buttons.addEventListener('click', pressed, { capture: true })
  return restart
}
