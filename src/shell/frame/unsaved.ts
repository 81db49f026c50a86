type Field = HTMLInputElement | HTMLTextAreaElement

interface Writing {
  /** Whether something that has been typed still stands in the page. */
  isUnsaved(): boolean
  /** A save begins. What this gives says that it has succeeded: what is typed meanwhile remains unsaved. */
  beginSave(): () => void
}

let leaving = false

/** The browser asks before a reload takes what has been typed into a form, as long as that stands in the page. */
export function guardWriting(form: Element, signal: AbortSignal, fields = '*'): Writing {
  /** With what stood there before, if that is known: who takes back what they typed has nothing to lose. */
  const written = new Map<Field, string | undefined>()

  function note({ type, target }: Event): void {
    const field = target as Field
    if (written.has(field) || !field.matches(`${fields}:read-write:not([type="search"], .search)`)) return
    written.set(field, type === 'beforeinput' ? field.value : undefined)
  }

  function isUnsaved(): boolean {
    return [...written].some(([field, before]) => field.isConnected && field.value && field.value !== before)
  }

  function beginSave(): () => void {
    const sent = [...written.keys()].map(field => [field, field.value] as const)
    return () => {
      for (const [field, value] of sent) {
        written.delete(field)
        if (field.value !== value) written.set(field, value)
      }
    }
  }

  function askFirst(event: Event): void {
    if (!leaving && isUnsaved()) event.preventDefault()
  }

  for (const type of ['beforeinput', 'input']) form.addEventListener(type, note, { signal })
  addEventListener('beforeunload', askFirst, { signal })
  return { isUnsaved, beginSave }
}

/** Before the app loads itself anew. The native part has gone on by then: a page that stayed would be stranded. */
export function leaveUnasked(): void {
  leaving = true
}
