/** Where one writes or reads, the system's own menu is of use. Elsewhere it would cover ours. */
const ownMenuPlaces =
  'input, textarea, #messages .bubble, #reader-content, .setup-log-entry :is(code, pre, p)'

export function initSystemMenu(): void {
  // On the window, so that every handler of the page has had the event first.
  addEventListener('contextmenu', event => {
    if (!(event.target instanceof Element && event.target.closest(ownMenuPlaces))) event.preventDefault()
  })
}
