/**
 * A dialog often opens under the finger: "确认删除" stands where "删除会话" stood. What deletes, stops or revokes
 * therefore takes no press while its animation `unread` runs, from the moment when it appears (`controls.css`).
 * An animation's time passes with the frames that the person gets to see, however busy the page is.
 */
export function initUnreadDanger(): void {
  let early = false

  function pressed(event: MouseEvent): void {
    const unread = isUnread(event.target as Element)
    if (event.type === 'pointerdown') early = unread
    // Keys and scripts make clicks without a count.
    else if (event.detail && (early || unread)) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }

  for (const type of ['pointerdown', 'click'] as const) addEventListener(type, pressed, { capture: true })
}

export const controlOf = (element: Element) => element.closest?.('button, .switch') ?? null

/** Nobody can have read the button or the switch yet that an element is or belongs to. */
export function isUnread(element: Element): boolean {
  const animations = (controlOf(element)?.getAnimations() ?? []) as CSSAnimation[]
  // Safari goes on listing one that has ended.
  return animations.some(
    ({ animationName, playState }) => animationName === 'unread' && playState !== 'finished',
  )
}
