/*
 * Measures the folding of events, and how soon the app shows its lists after a reload. The first
 * needs no host and calls `foldEvents` in a page opened for it. The second opens the app once so
 * that it stores its lists, then holds back the host's answer with the sessions and reloads, so
 * what appears comes from the page's own store.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { startHost } from '../../practice/host'
import { firstLine, firstLoad, openApp, openFunctions } from './rig/pages'
import { repeat, report } from './rig/report'
import type * as pageCalls from './shell.page'

declare const calls: typeof pageCalls

export async function measure(): Promise<void> {
  await measureFold()
  await measureStart()
}

async function measureFold(): Promise<void> {
  const page = await openFunctions('shell.page.ts')
  // `evaluate` passes a single argument, so both numbers travel as an array.
  const fold = (count: number, entries = 0) =>
    repeat(15, () => page.evaluate(([count, entries]) => calls.foldEvents(count!, entries), [count, entries]))
  report('Folding 10,000 events', await fold(10_000))
  // Milliseconds for a thousand events are microseconds for one.
  report('One event, 200 entries in the store', await fold(1_000, 200), '', 'µs')
  report('One event, 5,000 entries in the store', await fold(1_000, 5_000), 'no more than with 200', 'µs')
}

async function measureStart(): Promise<void> {
  const sessions = Array.from({ length: 40 }, (_, index) => ({
    id: `s${index}`,
    title: `第 ${index} 个会话`,
  }))
  const host = startHost({ sessions })
  const lists = ['#message-list .recent-session', '#projects .session-row']
  const page = await openApp(host, { viewport: { width: 1280, height: 800 }, awaited: lists })
  await page.locator('#nav-chat').dispatchEvent('click') // where both lists are on the screen
  await page.waitForSelector('#projects .session-row')
  await pause(500) // the lists are stored

  // Stays held through all 15 reloads and the weighing of the load, and is released before the
  // page closes.
  const release = host.hold('GET /sessions')
  const times = await repeat(15, async () => {
    await page.reload()
    // The function runs in the page, where names of this module do not exist, so the name of the
    // mark is handed over as an argument. Both times are on the page's clock: lists painted at 140
    // ms and a mark at 60 ms give 80 ms.
    return page.evaluate(async firstLine => {
      return (await awaitedPainted) - performance.getEntriesByName(firstLine)[0]!.startTime
    }, firstLine)
  })
  const size = await firstLoad(page)
  release()
  await page.context().close()
  report('First line of the script to the lists, without the host', times, '100 ms')
  report('First load, compressed, without fonts', [size], 'under 180 KB', 'KB')
}
