const namespace = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'

/** An element such as `<w:name>`. */
export function wordElement(part: Document, name: string, ...content: (Node | string)[]): Element {
  const created = part.createElementNS(namespace, `w:${name}`)
  created.append(...content)
  return created
}

export function wordText(part: Document, text: string): Element {
  return wordElement(part, 't', text)
}

export function childOf(parent: Element | null | undefined, name: string): Element | undefined {
  for (let child = parent?.firstElementChild; child; child = child.nextElementSibling) {
    if (child.localName === name) return child
  }
  return undefined
}

/** Whatever the prefix of its name. */
export function attributeOf(element: Element | null | undefined, name: string): string | undefined {
  for (const attribute of element?.attributes ?? []) if (attribute.localName === name) return attribute.value
  return undefined
}

/** What `<w:name w:val="…"/>` says in the parent. */
export const valueIn = (parent: Element | null | undefined, name: string): string | undefined =>
  attributeOf(childOf(parent, name), 'val')

/** A switch such as `<w:vanish/>`; undefined where it is not set. */
export function switchIn(parent: Element | null | undefined, name: string): boolean | undefined {
  const found = childOf(parent, name)
  return found && !/^(0|false|off)$/.test(attributeOf(found, 'val') ?? '')
}

/**
 * Puts what a wrapper holds in its place, and what the wrappers in it hold. To move an element costs as much as there
 * is in it, so each is moved but once, however deep it lies.
 */
export function unwrap(wrapper: Element, isWrapper = (element: Element) => element === wrapper): void {
  const pending = [wrapper]
  for (let element = pending.pop(); element; element = pending.pop()) {
    if (element !== wrapper && !isWrapper(element)) wrapper.before(element)
    else
      for (let child = element.lastElementChild; child; child = child.previousElementSibling)
        pending.push(child)
  }
  wrapper.remove()
}
