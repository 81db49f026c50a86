/*
 * Checks the shown width and the canvas size that `pageScale` gives for pages that run into its
 * different bounds.
 */
import { assert, test } from 'vitest'
import { pageScale } from './page-scale'

test('a page fits its area, on a canvas that a phone can bear', () => {
  const letter = { width: 612, height: 792 }
  // The third area would leave 176, so the minimum of 240 counts. In the last case a height of
  // 16,384 halves the ratio.
  const cases: [page: typeof letter, area: number, zoom: number, shown: number, canvas: number[]][] = [
    [letter, 400, 1, 376, [752, 973]],
    [letter, 1_300, 3, 3_600, [2_486, 3_217]],
    [letter, 200, 1, 240, [480, 621]],
    [{ width: 100, height: 6_400 }, 280, 1, 256, [128, 8_192]],
  ]
  for (const [page, area, zoom, width, pixels] of cases) {
    const { shown, canvas } = pageScale(page, area, zoom, 3)
    assert.deepEqual([shown.width, [canvas.width, canvas.height]], [width, pixels])
  }
})
