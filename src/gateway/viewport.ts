import { $ } from '../shell/frame/elements'

/** Notes which supplier is in view, and gives the way back to it after cards above have changed or gone. */
export function gatewayViewport(root: HTMLElement): () => void {
  const scroller = $('server-page')
  const { scrollTop } = scroller
  const edge = scroller.getBoundingClientRect().top
  const anchors = [...root.querySelectorAll('[data-gateway-source]')]
    .map(card => ({ card, box: card.getBoundingClientRect() }))
    .filter(({ box }) => box.bottom > edge)
  return () => {
    if (!root.isConnected) return
    scroller.scrollTop = scrollTop
    const anchor = scrollTop ? anchors.find(({ card }) => card.isConnected) : undefined
    if (anchor) scroller.scrollTop += anchor.card.getBoundingClientRect().top - anchor.box.top
  }
}
