/** Lets a key that reads on move a text, while a button or a title beside it has the focus. */
export function readByKey(event: KeyboardEvent, text: HTMLElement): void {
  const { key, shiftKey, ctrlKey, altKey, metaKey } = event
  const place = text.querySelector('iframe')?.contentDocument?.scrollingElement ?? text
  const page = text.clientHeight - 40
  const steps: Record<string, number | undefined> = {
    ' ': shiftKey ? -page : page,
    PageDown: page,
    PageUp: -page,
    ArrowDown: 40,
    ArrowUp: -40,
    End: place.scrollHeight,
    Home: -place.scrollHeight,
  }
  const step = steps[key]
  if (step === undefined || ctrlKey || altKey || metaKey) return
  event.preventDefault()
  place.scrollBy(0, step)
}
