/** Whether a key belongs to an input method. Safari ends the composition before it tells of the key. */
export function isComposing(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === 229
}
