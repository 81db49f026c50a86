import { movesByTab, walksByTab } from './tab-key'

/** An element, and where it stood. */
interface Spot {
  element: HTMLElement
  before: Element | null
  parent: HTMLElement
}

/** For the page (null) and for each dialog: the control that last had the focus, and all that held it. */
const trails = new Map<Element | null, Spot[]>()

/** Who walks the page with Tab does not lose the focus with its control. A finger and a mouse notice none of this. */
export function initLostFocus(): void {
  // An element that is removed or hidden tells nobody, but its size changes.
  const watch = new ResizeObserver(recoverFocus)
  const onPointer = ({ isTrusted }: Event) => {
    if (!isTrusted) return
    trails.clear()
    watch.disconnect()
  }
  addEventListener('pointerdown', onPointer, { capture: true, passive: true })
  addEventListener('focusin', ({ target }) => {
    if (!walksByTab() || !(target instanceof HTMLElement)) return
    trails.set(target.closest('dialog'), trailOf(target))
    watch.disconnect()
    watch.observe(target)
  })
  addEventListener('focusout', ({ relatedTarget }) => {
    if (!walksByTab() || relatedTarget) return
    // From the last control Tab leads to the browser's own bars.
    if (movesByTab()) watch.disconnect()
    else requestAnimationFrame(recoverFocus)
  })
}

/** The control, the row that holds it, and so on up to the view. */
function trailOf(control: HTMLElement): Spot[] {
  const trail: Spot[] = []
  for (let at = control; at.parentElement && !at.matches('#app > *, dialog'); at = at.parentElement) {
    trail.push({ element: at, before: at.previousElementSibling, parent: at.parentElement })
  }
  return trail
}

/** The element itself, else what has taken its place, else its neighbours. */
function heirsOf({ element, before, parent }: Spot): HTMLElement[] {
  const inItsPlace = before?.isConnected ? before.nextElementSibling : parent.firstElementChild
  return [element, inItsPlace, element.nextElementSibling, before].filter(heir => heir instanceof HTMLElement)
}

function recoverFocus(): void {
  const focused = document.activeElement
  if (!walksByTab() || (focused !== document.body && focused?.getClientRects().length)) return
  const dialog = [...document.querySelectorAll<HTMLElement>('dialog[open]')].at(-1) ?? null
  const trail = trails.get(dialog) ?? []
  const control = trail[0]?.element
  // It is disabled, or a field that Escape has left: Tab goes on from there.
  if (control?.matches(':disabled, :read-write') && control.offsetWidth) return
  const views = document.querySelectorAll<HTMLElement>(dialog ? 'dialog[open] > header > h2' : '#app > main')
  for (const place of [...trail.flatMap(heirsOf), ...views]) if (takesFocus(place)) return
}

/** A row takes the focus itself, not its first button: a second Enter must not act on the next row. */
function takesFocus(place: HTMLElement): boolean {
  const lent = place.tabIndex < 0 && !place.hasAttribute('tabindex')
  const takeBack = () => lent && place.removeAttribute('tabindex')
  if (lent) place.tabIndex = -1
  place.focus({ preventScroll: true })
  const taken = document.activeElement === place
  if (taken) place.addEventListener('blur', takeBack, { once: true })
  else takeBack()
  return taken
}
