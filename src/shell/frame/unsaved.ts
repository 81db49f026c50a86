type Field = HTMLInputElement | HTMLTextAreaElement

let leaving = false

/**
 * The browser asks before a reload takes what has been typed into a form, as long as that stands in the page.
 * The function that it gives says that all has been saved.
 */
export function guardWriting(form: Element, signal: AbortSignal, fields = '*'): () => void {
  const written = new Set<Field>()

  function note({ target }: Event): void {
    const field = target as Field
    if (field.matches(`${fields}:read-write:not([type="search"], .search)`)) written.add(field)
  }

  function askFirst(event: Event): void {
    if (!leaving && [...written].some(field => field.isConnected && field.value)) event.preventDefault()
  }

  form.addEventListener('input', note, { signal })
  addEventListener('beforeunload', askFirst, { signal })
  return () => written.clear()
}

/** Before the app loads itself anew. The native part has gone on by then: a page that stayed would be stranded. */
export function leaveUnasked(): void {
  leaving = true
}
