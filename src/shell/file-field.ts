let last: HTMLInputElement | undefined

/** A field whose `click` opens the browser's file chooser. */
export function fileField(
  page: Document,
  options: { accept?: string; multiple?: boolean },
): HTMLInputElement {
  last?.remove()
  last = Object.assign(page.createElement('input'), { type: 'file', hidden: true, ...options })
  // While its chooser is open, WebKit forgets a field that is not in the page, and with it what is picked.
  page.body.append(last)
  return last
}
