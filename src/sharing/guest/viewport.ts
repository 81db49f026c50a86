import { app } from './app-functions'

/** A width that changes by more than this is another window: turned, or resized. */
const otherWindow = 80
/** A view that is lower than its tallest by more than this has a keyboard below it. */
const keyboardHeight = 120

/** Keeps the page within what is visible: some browsers lay a keyboard over the window and don't shrink it. */
export function followViewport(): void {
  let tallestViewportHeight = innerHeight
  let lastViewportWidth = innerWidth
  let due = false

  function update(): void {
    due = false
    const height = visualViewport?.height || innerHeight
    const top = visualViewport?.offsetTop ?? 0
    if (Math.abs(innerWidth - lastViewportWidth) > otherWindow) {
      tallestViewportHeight = innerHeight
      lastViewportWidth = innerWidth
    }
    tallestViewportHeight = Math.max(tallestViewportHeight, innerHeight, height)
    document.body.classList.toggle('shared-keyboard-open', tallestViewportHeight - height > keyboardHeight)
    document.documentElement.style.setProperty('--shared-viewport-height', `${height}px`)
    document.documentElement.style.setProperty('--shared-viewport-top', `${top}px`)
    app.followKeyboard?.()
  }

  function trackSharedViewport(): void {
    if (!due) requestAnimationFrame(update)
    due = true
  }

  for (const event of ['resize', 'scroll']) visualViewport?.addEventListener(event, trackSharedViewport)
  for (const event of ['resize', 'pageshow', 'focusin', 'focusout'])
    addEventListener(event, trackSharedViewport)
  trackSharedViewport()
}
