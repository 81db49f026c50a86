/** A tick that the finger feels: by the first operation that the native part knows, else by the browser. */
export function tick(operations: ('navigationHaptic' | 'refreshHaptic')[], ms: number): void {
  try {
    const operation = operations.find(name => globalThis.Native?.[name])
    if (operation) globalThis.Native?.[operation]?.()
    else navigator.vibrate?.(ms)
  } catch {
    // Not every device can.
  }
}
