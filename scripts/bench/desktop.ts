/*
 * Starts the app and an SSH server as real processes and measures the page, the bridge and the
 * memory in one run. The timings come first, while no terminal is open. Then a remote command
 * floods a terminal with output, and the sizes of the process and of the page's heap are compared
 * over time. Both servers are stopped whether or not the measuring succeeds.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { startOpenSsh } from '../../practice/harness/node/openssh'
import { callBridge, connect, npmStart } from '../../practice/harness/node/start'
import { benchBrowser } from './rig/pages'
import { repeat, report } from './rig/report'

// What the native part costs, measured on the process of `npm start`.

export async function measure(): Promise<void> {
  const home = mkdtempSync(join(tmpdir(), 'vantle-data-'))
  const [app, sshd] = await Promise.all([npmStart(home), startOpenSsh()])
  try {
    const page = await (await benchBrowser()).newPage()
    await page.goto(app.desktop)
    report('the bridge adds to a start of the page', await repeat(7, () => startTime(page)), 'under 30')
    report('a request through the bridge, there and back', await requestTimes(page), 'under 5')

    const { profiles } = await callBridge(
      page,
      'profiles',
      'save',
      JSON.stringify({ name: 'yes', ...sshd.form }),
    )
    // The reply to the saving lists the profiles, and the one just saved is taken from its end.
    const channel = await connect(page, profiles.at(-1)!.id)
    // The remote `yes` prints without end. Reading every 50 ms keeps its output flowing through
    // the bridge while the sizes are taken.
    await page.evaluate(
      `Native.sshInput('${channel}', 'yes\\n'); setInterval(Native.sshRead, 50, '${channel}')`,
    )
    // The least of ten looks: in between, garbage comes and goes.
    const sizes = async () => {
      // Ten looks, each after a pause of one second, make a call last about 10 s. That is the span
      // the reports name.
      const looks = await repeat(10, () => pause(1_000).then(() => residentSize(app.pid)))
      return { process: Math.min(...looks), page: await heapSize(page) }
    }
    // The result of this first round is dropped: buffers that fill once at the beginning would
    // otherwise look like growth.
    await sizes()
    // The elements are awaited in order, so the late round begins after the early one has ended.
    const [early, late] = [await sizes(), await sizes()]
    report('a remote yes: the process grows in 10 s by', [late.process - early.process], 'flat', 'MB')
    report('a remote yes: the page grows in 10 s by', [late.page - early.page], 'flat', 'MB')
  } finally {
    await app.stop()
    await sshd.stop()
    // The folder is the app's home, so it goes only after the app has stopped.
    rmSync(home, { recursive: true })
  }
}

/** From the script's request to the end of the blocking request that it makes. */
async function startTime(page: Page): Promise<number> {
  await page.reload()
  return page.evaluate(() => {
    const entries = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
    const [script, copy] = ['/practice.js', '/begin'].map(
      end => entries.find(({ name }) => name.includes(end))!,
    )
    // If the script is requested at 12 ms and the reply to `/begin` ends at 30 ms, the result is
    // 18 ms. The reload before has cleared the entries of the previous start.
    return copy!.responseEnd - script!.startTime
  })
}

/** The practice connector's own time is next to none. */
function requestTimes(page: Page): Promise<number[]> {
  // Each request waits for the reply to the one before, so the 200 times don't overlap. `before`
  // is read once, ahead of the loop: the handlers replace each other instead of nesting, and
  // replies with other ids still reach the page's own.
  return page.evaluate(`(async () => {
    const [times, before] = [[], nativeReply]
    while (times.length < 200) {
      const began = performance.now()
      await new Promise(resolve => {
        nativeReply = (id, ...reply) => (id === 'bench' ? resolve() : before(id, ...reply))
        Native.requestForProfile('bench', 'practice', 'GET', '/health', '{}')
      })
      times.push(performance.now() - began)
    }
    return times
  })()`)
}

/**
 * `rss=` leaves out the heading, so that the output is a bare number. `ps` gives it in KB: 204,800
 * becomes 200 MB.
 */
const residentSize = (pid: number) => Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)])) / 1_024

async function heapSize(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page)
  // Without this, objects that are merely waiting to be collected would count as growth.
  await session.send('HeapProfiler.collectGarbage')
  return (await session.send('Runtime.getHeapUsage')).usedSize / 2 ** 20
}
