import type { Page } from 'playwright-core'

/** So much slower is a phone. */
const slowdown = 4

/** Gives a page the processor of a phone. */
export async function slowDown(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page)
  await session.send('Emulation.setCPUThrottlingRate', { rate: slowdown })
}

interface TraceEvent {
  name: string
  pid: number
  tid: number
  /** All times in µs. */
  ts: number
  dur: number
  /** What the thread itself has worked: other programs don't count. */
  tdur: number
}

/** A task, and the promises that go on after it. */
const taskNames = ['ThreadControllerImpl::RunTask', 'BlinkScheduler_PerformMicrotaskCheckpoint']
const isFrame = ({ name, dur }: TraceEvent) => name === 'ProxyMain::BeginMainFrame' && dur > 0

/** The page's work for its heaviest frame while something happens, in ms. */
export async function heaviestFrame(page: Page, happen: () => Promise<void>): Promise<number> {
  const browser = page.context().browser()!
  // Not those of DevTools: with them the browser counts all elements of the page in each frame.
  const categories = ['toplevel', 'benchmark']
  await browser.startTracing(page, { categories })
  await happen()
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as {
    traceEvents: TraceEvent[]
  }
  // The page's main thread. What changes nothing on the screen brings no frame.
  const { pid, tid } = traceEvents.find(isFrame) ?? traceEvents.find(({ name }) => name === taskNames[1])!
  const events = traceEvents.filter(event => event.pid === pid && event.tid === tid)
  const frames = events.filter(isFrame)
  const tasks = events
    .filter(({ name, tdur }) => taskNames.includes(name) && tdur)
    .sort((one, other) => one.ts - other.ts)
  let [heaviest, work, end] = [0, 0, 0]
  for (const { ts, dur, tdur } of tasks) {
    if (ts - end > 5_000) work = 0 // the page has rested
    work += tdur
    heaviest = Math.max(heaviest, work)
    end = ts + dur
    if (frames.some(frame => frame.ts >= ts && frame.ts < end)) work = 0
  }
  return heaviest / 1_000
}
