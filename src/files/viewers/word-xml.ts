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

/** Leaves the content in its place. One by one: a call takes no hundred thousand arguments. */
export function unwrap(element: Element): void {
  while (element.firstChild) element.before(element.firstChild)
  element.remove()
}
