/**
 * Marks a button as busy while its work runs: the style draws the spinner, and further clicks are ignored.
 * Templates never bind `aria-busy`.
 */
export async function whileBusy<T>(button: EventTarget | null, work: () => Promise<T>): Promise<T> {
  if (!(button instanceof HTMLElement)) return work()
  button.ariaBusy = 'true'
  try {
    return await work()
  } finally {
    button.ariaBusy = null
  }
}

export function initBusy(): void {
  const ignore = (event: Event) => {
    if (event.target instanceof Element && event.target.closest('button[aria-busy="true"]')) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }
  addEventListener('click', ignore, true)
}
