import type { Page } from 'playwright-core'
import { claudeProjectOf } from '../../practice/connector/config/claude-calls'
import { changedFile, diffOf } from '../../practice/connector/worlds/claude/reports'
import { startHost } from '../../practice/host'
import { slowDown } from './rig/frames'
import { openApp, openSession } from './rig/pages'
import { repeat, report } from './rig/report'

/** A diff of 500 files, one of them with 20,000 lines, with the processor of a phone. */
export async function measure(): Promise<void> {
  const host = startHost({ sessions: [{ id: 's1', title: '重构', agent: 'claude' }] })
  const lines = (count: number) =>
    Array.from({ length: count }, (_, line) => `${' +-'[line % 3]}    total += price(rows[${line}], rate)`)
  const files = Array.from({ length: 500 }, (_, file) =>
    changedFile(`src/step_${file}.py`, lines(file ? 12 : 20_000)),
  )
  claudeProjectOf(host.world, host.session('s1')).reports.diff = diffOf(files)

  const page = await openApp(host)
  await openSession(page, '重构')
  await page.locator('#quick-model').dispatchEvent('click')
  await page.getByText('工作区改动').waitFor()
  await slowDown(page)

  const drawn = await repeat(7, async () => {
    const time = await openDiff(page)
    await page.getByTitle('返回会话设置').dispatchEvent('click')
    return time
  })
  report('A diff of 500 files, from the reply to the screen', drawn, 'under 100 ms')

  await openDiff(page)
  await page.locator('.diff-file summary').first().dispatchEvent('click')
  const steps = await repeat(10, () => showMore(page))
  report('200 more lines of 20,000, the first five steps', steps.slice(0, 5), 'under 50 ms')
  report('200 more lines of 20,000, the next five steps', steps.slice(5), 'the same')
  await page.context().close()
}

function openDiff(page: Page): Promise<number> {
  return page.evaluate(async () => {
    performance.clearResourceTimings()
    document.querySelector<HTMLElement>('#modal .row:has([data-lucide="file-diff"])')!.click()
    const painted = await whenPainted(() => document.querySelector('.diff-file') !== null)
    const reply = performance.getEntriesByType('resource').find(({ name }) => name.endsWith('/native-diff'))
    return painted - (reply as PerformanceResourceTiming).responseEnd
  })
}

function showMore(page: Page): Promise<number> {
  return page.evaluate(async () => {
    await whenPainted(() => true)
    const pressed = performance.now()
    document.querySelector<HTMLElement>('.diff-file .load-more')!.click()
    return (await whenPainted(() => true)) - pressed
  })
}
