const controls = 'button, a, summary'

/**
 * A button often gives its place to another: "移除" to "确认移除", "下载更新" to "暂停下载", a folder to its first file,
 * the last row to a dialog's backdrop. The second half of a double tap was meant for none of these, and is dropped.
 * It still reaches a button that has stayed what it was, and the button next to it.
 */
export function initDoubleTaps(): void {
  let first: { control: Element; name: string; box: DOMRect } | undefined

  function clicked(event: MouseEvent): void {
    // Keys and scripts make clicks without a count.
    if (!event.detail) return
    const control = (event.target as Element).closest?.(controls)
    if (event.detail > 1 && first && isIn(first.box, event)) {
      if (control === first.control && nameOf(control) === first.name) return
      event.preventDefault()
      event.stopImmediatePropagation()
    } else {
      first = control ? { control, name: nameOf(control), box: control.getBoundingClientRect() } : undefined
    }
  }

  addEventListener('click', clicked, { capture: true })
}

const nameOf = (control: Element) => control.ariaLabel ?? control.textContent

const isIn = ({ left, right, top, bottom }: DOMRect, { clientX: x, clientY: y }: MouseEvent) =>
  x >= left && x <= right && y >= top && y <= bottom
