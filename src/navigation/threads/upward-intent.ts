const intentTime = 700

/**
 * Calls `reached` when the reader comes to the top of a scroller by their own gesture. A scroll that the page
 * makes, or content that is too short to scroll, doesn't count. Gives the function that forgets the last gesture.
 */
export function onReadingUp(scroller: HTMLElement, signal: AbortSignal, reached: () => void): () => void {
  let deadline = 0
  let fingerY = 0

  function look(): void {
    const { scrollTop, scrollHeight, clientHeight } = scroller
    if (performance.now() < deadline && scrollTop < 80 && scrollHeight > clientHeight + 16) reached()
  }

  function gesture(upward: boolean): void {
    deadline = upward ? performance.now() + intentTime : 0
    look()
  }

  function touch({ type, touches }: TouchEvent): void {
    if (type === 'touchmove' && touches.length !== 1) return
    const y = touches[0]?.clientY ?? 0
    gesture(type === 'touchmove' && y - fingerY > 2)
    fingerY = y
  }

  const options = { signal, passive: true }
  scroller.addEventListener('scroll', look, options)
  scroller.addEventListener('wheel', ({ deltaY }) => gesture(deltaY < 0), options)
  scroller.addEventListener('touchstart', touch, options)
  scroller.addEventListener('touchmove', touch, options)
  addEventListener(
    'keydown',
    ({ key }) => ['ArrowUp', 'PageUp', 'Home'].includes(key) && gesture(true),
    options,
  )
  return () => {
    deadline = 0
  }
}
