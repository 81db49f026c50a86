/**
 * A pinch in a Word document, say, has enlarged the whole page, also for the time after a reload. Only the browser can
 * move it then and bring it back, so the fingers are left to it.
 */
export function isEnlarged(): boolean {
  return document.documentElement.classList.contains('enlarged')
}

/** The style sheet must know before a finger comes. */
export function initEnlargedPage(): void {
  const viewport = globalThis.visualViewport
  const note = () => document.documentElement.classList.toggle('enlarged', Number(viewport?.scale) > 1.01)
  note()
  viewport?.addEventListener('resize', note)
}
