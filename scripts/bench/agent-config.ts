/*
 * Two measurements share one page that has been slowed to a phone's speed. The first opens a large
 * diff again and again from the session's settings, and the second asks for more lines of its
 * longest file. Both pass through `frameOf`, which starts a trace, sets the work off and waits
 * until its result can be seen. The diff must be in the host's world before the page asks for it.
 */
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { claudeProjectOf } from '../../practice/connector/config/claude-calls'
import { changedFile, diffOf } from '../../practice/connector/worlds/claude/reports'
import { startHost } from '../../practice/host'
import { heaviestFrame, slowDown } from './rig/frames'
import { openApp, openSession } from './rig/pages'
import { repeat, report } from './rig/report'

/** A diff of 500 files, one of them with 20,000 lines, with the processor of a phone. */
export async function measure(): Promise<void> {
  const host = startHost({ sessions: [{ id: 's1', title: '重构', agent: 'claude' }] })
  const lines = (count: number) =>
    Array.from({ length: count }, (_, line) => `${' +-'[line % 3]}    total += price(rows[${line}], rate)`)
  // Index 0 is falsy, so the first file gets the 20,000 lines and the other 499 get 12 each. The
  // steps below rely on the long one being first.
  const files = Array.from({ length: 500 }, (_, file) =>
    changedFile(`src/step_${file}.py`, lines(file ? 12 : 20_000)),
  )
  claudeProjectOf(host.world, host.session('s1')).reports.diff = diffOf(files)

  const page = await openApp(host)
  await openSession(page, '重构')
  await page.locator('#quick-model').dispatchEvent('click')
  await page.getByText('工作区改动').waitFor()
  await slowDown(page)

  /** The reply is read, brought into shape and drawn in one frame. */
  async function openDiff(): Promise<number> {
    // The reply waits for `release`, which is called inside the trace. Thus the tap and the
    // drawing of the loading text are over before the measuring begins.
    const release = host.hold('POST /sessions/s1/native-diff')
    await page.getByText('工作区改动').dispatchEvent('click')
    await page.getByText('正在读取工作区改动…').waitFor()
    return frameOf(page, async () => release(), '.diff-file')
  }
  const drawn = await repeat(7, async () => {
    const time = await openDiff()
    await page.getByTitle('返回会话设置').dispatchEvent('click')
    return time
  })
  report('A diff of 500 files, from the reply to the screen', drawn, 'under 100 ms')

  // Each measured round ended with the way back to the settings, so the diff has to be opened once
  // more.
  await openDiff()
  await page.locator('.diff-file summary').first().dispatchEvent('click')
  await pause(1_000)
  const more = await page.$('.diff-file .load-more')
  const steps = await repeat(10, () =>
    frameOf(page, () => more!.evaluate((button: HTMLElement) => button.click()), '.diff-lines'),
  )
  report('200 more lines of 20,000, the first five steps', steps.slice(0, 5), 'under 50 ms')
  report('200 more lines of 20,000, the next five steps', steps.slice(5), 'the same')
  await page.context().close()
}

/** The work of the frame in which something that has been set off shows. */
function frameOf(page: Page, setOff: () => Promise<void>, shown: string): Promise<number> {
  return heaviestFrame(page, async () => {
    await setOff()
    // Where the selector matches already, this ends with the next frame, and the pause after it
    // keeps the trace open for the work still to come.
    await page.evaluate(shown => whenPainted(() => document.querySelector(shown) !== null), shown)
    await pause(300)
  })
}
