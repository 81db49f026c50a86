/** Draws rows (a `repeat` over messages) into a read-only list, unless the reader has text selected in it. */
export function renderChildConversation(_list: HTMLElement, _rows: unknown): void {
  throw new Error('not drawn yet')
}

/** Adds the button back to the list's end. Call what it returns on every scroll and after every draw. */
export function childConversationScroll(_list: HTMLElement, _latest: () => void): () => void {
  throw new Error('not drawn yet')
}
