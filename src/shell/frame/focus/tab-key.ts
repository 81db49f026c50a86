const covers = new Map<string, string>()
let walking = false
let moving = false

/** Tab was used, and no finger or mouse since. */
export const walksByTab = () => walking

/** Tab is moving the focus at this moment. */
export const movesByTab = () => moving

/** While `cover` shows, Tab passes over `covered`. Both are selectors. */
export function tabSkips(covered: string, cover: string): void {
  covers.set(cover, covered)
}

/** For whoever walks the page with Tab, the focus never goes under what covers it, and the menu key is a long press. */
export function initTabKey(): void {
  const onKey = ({ key }: KeyboardEvent) => {
    moving = key === 'Tab'
    if (!moving) return
    walking = true
    setTimeout(() => (moving = false))
    skipCovered()
  }
  const onPointer = ({ isTrusted }: Event) => {
    if (isTrusted) walking = false
  }
  addEventListener('keydown', onKey, true)
  addEventListener('pointerdown', onPointer, { capture: true, passive: true })
  addEventListener('contextmenu', pressByMenuKey, true)
}

/** Inert for this one key: for good, it would cost every opening of a drawer the styles of the whole page. */
function skipCovered(): void {
  const skipped = [...covers]
    .filter(([cover]) => document.querySelector(cover)?.getClientRects().length)
    .flatMap(([, covered]) => [...document.querySelectorAll<HTMLElement>(covered)])
    .filter(element => !element.inert)
  for (const element of skipped) element.inert = true
  setTimeout(() => {
    for (const element of skipped) element.inert = false
  })
}

/** A long press begins with a pointer, and takes the context menu that follows it. The key brings none. */
function pressByMenuKey({ target, clientX, clientY }: MouseEvent): void {
  if (!walking) return
  const rightButton = { bubbles: true, isPrimary: true, pointerType: 'mouse', button: 2, clientX, clientY }
  target?.dispatchEvent(new PointerEvent('pointerdown', rightButton))
  setTimeout(() => dispatchEvent(new PointerEvent('pointerup', rightButton)))
}
