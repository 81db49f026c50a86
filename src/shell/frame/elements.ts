const elements = new Map<string, HTMLElement>()

/**
 * Notes the elements of index.html. It runs before any message is drawn: markup in an agent's answer can carry
 * any id, and must never be taken for a part of the app.
 */
export function findElements(): void {
  elements.clear()
  for (const element of document.querySelectorAll<HTMLElement>('[id]')) elements.set(element.id, element)
}

/** An element of index.html. */
export function $<T extends HTMLElement = HTMLElement>(id: string): T {
  const element = elements.get(id)
  if (!element) throw new Error(`index.html has no element "${id}"`)
  return element as T
}

/**
 * Sets properties of an element, but only those that differ: what is drawn several times a second must cost
 * nothing while it stays the same.
 */
export function update<T extends HTMLElement>(element: T, properties: Partial<T>): void {
  for (const name of Object.keys(properties) as (keyof T)[]) {
    if (element[name] !== properties[name]) element[name] = properties[name] as T[typeof name]
  }
}

/** Whether a click on a dialog meant the page behind it: the backdrop has the dialog as its target too. */
export function onBackdrop(dialog: HTMLElement, { target, clientX, clientY }: MouseEvent): boolean {
  const { left, right, top, bottom } = dialog.getBoundingClientRect()
  return target === dialog && (clientX < left || clientX > right || clientY < top || clientY > bottom)
}

/** How far a list is scrolled from its end. */
export function fromEnd({ scrollHeight, scrollTop, clientHeight }: Element): number {
  return scrollHeight - scrollTop - clientHeight
}
