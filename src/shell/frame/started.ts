/** Takes away the notice of index.html that the page is not complete, unless its look or its theme is missing. */
export function appStarted(): void {
  const sheets = document.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]')
  if ('ACCENTS' in globalThis && [...sheets].every(hasRules)) document.getElementById('not-started')?.remove()
}

function hasRules({ sheet }: HTMLLinkElement): boolean {
  try {
    return Boolean(sheet?.cssRules.length)
  } catch {
    return false // it has not come, and the browser refuses to look into it
  }
}
