type Field = HTMLInputElement | HTMLTextAreaElement

/**
 * The browser asks before a reload takes what has been typed into a form, as long as that stands in the page.
 * The function that it gives says that all has been saved.
 */
export function guardWriting(form: HTMLElement, signal: AbortSignal): () => void {
  const written = new Set<Field>()

  function note({ target }: Event): void {
    if ((target as Element).matches(':read-write:not([type="search"], .search)')) written.add(target as Field)
  }

  function askFirst(event: Event): void {
    if ([...written].some(field => field.isConnected && field.value)) event.preventDefault()
  }

  form.addEventListener('input', note, { signal })
  addEventListener('beforeunload', askFirst, { signal })
  return () => written.clear()
}
