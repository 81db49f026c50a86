/** Draws the open conversation, or the recent sessions. May be called at any time. */
export function renderMessages(): void {
  throw new Error('not drawn yet')
}
