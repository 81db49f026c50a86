type Field = HTMLInputElement | HTMLTextAreaElement

interface Writing {
  /** Whether something that has been typed still stands in the page. */
  isUnsaved(): boolean
  markSaved(): void
}

let leaving = false

/** The browser asks before a reload takes what has been typed into a form, as long as that stands in the page. */
export function guardWriting(form: Element, signal: AbortSignal, fields = '*'): Writing {
  const written = new Set<Field>()

  function note({ target }: Event): void {
    const field = target as Field
    if (field.matches(`${fields}:read-write:not([type="search"], .search)`)) written.add(field)
  }

  function isUnsaved(): boolean {
    return [...written].some(field => field.isConnected && field.value)
  }

  function askFirst(event: Event): void {
    if (!leaving && isUnsaved()) event.preventDefault()
  }

  form.addEventListener('input', note, { signal })
  addEventListener('beforeunload', askFirst, { signal })
  return { isUnsaved, markSaved: () => written.clear() }
}

/** Before the app loads itself anew. The native part has gone on by then: a page that stayed would be stranded. */
export function leaveUnasked(): void {
  leaving = true
}
