const controls = 'button, a, summary'
/** Nobody means these twice, and a quick host has answered before the finger is back. */
const once = '.command.primary, .command.danger'

/**
 * A button often gives its place to another: "移除" to "确认移除", "下载更新" to "暂停下载", a folder to its first file,
 * the last row to a dialog's backdrop. The second half of a double tap was meant for none of these, and is dropped.
 * It still reaches a button that has stayed what it was, and the button next to it.
 */
export function initDoubleTaps(): void {
  let first: { control: Element; name: string; box: DOMRect } | undefined

  function pressed(event: MouseEvent): void {
    // Keys and scripts make clicks without a count.
    if (!event.detail) return
    const control = (event.target as Element).closest?.(controls)
    if (event.detail > 1 && first && isIn(first.box, event)) {
      if (control === first.control && nameOf(control) === first.name && !control.matches(once)) return
      event.preventDefault()
      event.stopImmediatePropagation()
    } else if (event.type === 'click') {
      first = control ? { control, name: nameOf(control), box: control.getBoundingClientRect() } : undefined
    }
  }

  // Its mousedown would select a word of whatever stands there now.
  for (const type of ['mousedown', 'click'] as const) addEventListener(type, pressed, { capture: true })
}

const nameOf = (control: Element) => control.ariaLabel ?? control.textContent

const isIn = ({ left, right, top, bottom }: DOMRect, { clientX: x, clientY: y }: MouseEvent) =>
  x >= left && x <= right && y >= top && y <= bottom
