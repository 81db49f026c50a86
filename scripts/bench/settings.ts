/*
 * Finds the heaviest frame while the settings work out the size of a large cache. It fills the
 * app's own IndexedDB store, slows the processor down, and then opens the storage section
 * repeatedly, waiting each time for a size in MB. The first opening is not measured.
 */
import { startHost } from '../../practice/host'
import { heaviestFrame, slowDown } from './rig/frames'
import { openApp } from './rig/pages'
import { repeat, report } from './rig/report'

/** With the processor of a phone. */
export async function measure(): Promise<void> {
  const page = await openApp(startHost({ sessions: [{ id: 's1' }] }))
  await page.waitForSelector('#recent-sessions .row-button')
  await page.evaluate(keepConversations, 200)
  await slowDown(page)
  // A frame is drawn only when something changes: this mark turns, as one of a session at work does.
  await page.evaluate(() => {
    const mark = document.body.appendChild(document.createElement('i'))
    const turn = (time: number) => {
      mark.style.cssText = `position:fixed;top:0;width:8px;height:8px;background:gray;rotate:${time}deg`
      requestAnimationFrame(turn)
    }
    requestAnimationFrame(turn)
  })
  const measuring = async () => {
    await page.locator('[data-section="storage-settings"]').dispatchEvent('click')
    await page.locator('#cache-size', { hasText: 'MB' }).waitFor({ timeout: 120_000 })
  }
  await measuring() // the page's code has come
  const frames = await repeat(3, () => heaviestFrame(page, measuring))
  report('Measuring a cache of 200 conversations of 250 KB', frames, 'no frame over 50 ms')
}

/**
 * Playwright sends the source of this function to the page, so it can use its argument and the
 * browser's globals, but nothing else from this module.
 */
async function keepConversations(count: number): Promise<void> {
  // Each text is 47 × 7 = 329 characters after its number, nearly 1 KB in UTF-8. 250 of them make
  // about 250 KB, and 200 conversations about 50 MB.
  const items = Array.from({ length: 250 }, (_, id) => ({
    id,
    text: `${id}：${'测试全部通过。'.repeat(47)}`,
  }))
  // Without a version this opens the database as it stands. The app must have created the `cache`
  // store before, or `transaction` throws.
  const request = indexedDB.open('vantle-history')
  await new Promise(resolve => (request.onsuccess = resolve))
  const transaction = request.result.transaction('cache', 'readwrite')
  for (let index = 0; index < count; index++)
    transaction.objectStore('cache').put({ items }, `conversation:${index}`)
  await new Promise(resolve => (transaction.oncomplete = resolve))
}
