const sheets = () => [...document.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]')]

/** How many index.html has. They stand first; the view that the app opens with adds others, and tells when one fails. */
const ownSheets = sheets().length

/** Takes away the notice of index.html that the page is not complete, unless its look or its theme is missing. */
export function appStarted(): void {
  removeNotice()
  document.head.addEventListener('load', removeNotice, true) // WebKit runs the app before its sheets have come
}

function removeNotice(): void {
  const isWhole = 'ACCENTS' in globalThis && sheets().slice(0, ownSheets).every(hasRules)
  if (isWhole) document.getElementById('not-started')?.remove()
}

function hasRules({ sheet }: HTMLLinkElement): boolean {
  try {
    return Boolean(sheet?.cssRules.length)
  } catch {
    return false // it has not come, and the browser refuses to look into it
  }
}
