import { decodeDocument } from '../../src/files/readers/decode'

let largest = ''

/** Apart from the measuring: making the text is the host's work, and an app has its fonts by then. */
export function makeLargest(): void {
  document.body.textContent = '0123456789.'
  largest = btoa('x'.repeat(12 * 2 ** 20))
}

/** The page has something to draw in each frame, so that the trace tells them apart. */
export async function decodeLargest(): Promise<void> {
  let turning = true
  const turn = (time: number) => {
    document.body.textContent = String(time)
    if (turning) requestAnimationFrame(turn)
  }
  turn(0)
  await decodeDocument(largest, new AbortController().signal)
  turning = false
}
