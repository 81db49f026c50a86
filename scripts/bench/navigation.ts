/*
 * Measures the sidebar in two situations: filtering 400 sessions by a typed letter and adding a
 * page to a long list of threads. Both begin with `openTree`, which starts a host with the given
 * data and slides the sidebar in before anything is traced. The page is slowed down only when the
 * starting state has been reached. The figures are the heaviest frames of the single steps.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { madeUpThread } from '../../practice/connector/threads/threads'
import { startHost } from '../../practice/host'
import { heaviestFrame, slowDown } from './rig/frames'
import { openApp } from './rig/pages'
import { repeat, report } from './rig/report'

const aim = 'no frame over 50 ms'
const many = <T>(length: number, make: (index: number) => T) =>
  Array.from({ length }, (_, index) => make(index))

/** All of it with the processor of a phone. */
export async function measure(): Promise<void> {
  await measureSearch()
  await measureThreadList()
}

async function openTree(options: Parameters<typeof startHost>[0]) {
  const page = await openApp(startHost(options))
  await page.waitForSelector('#recent-sessions .row')
  await page.locator('#home-all').dispatchEvent('click')
  await pause(500) // the sidebar has slid in
  return page
}

async function measureSearch(): Promise<void> {
  // The titles begin with a, b, c and d in turn, so the letter typed below picks out 100 of the
  // 400. Each project gets ten sessions: number 57 belongs to `p5`.
  const page = await openTree({
    projects: many(40, index => ({ id: `p${index}`, name: `project-${index}`, path: `/srv/apps/${index}` })),
    sessions: many(400, index => ({
      id: `s${index}`,
      title: `${'abcd'[index % 4]} 的第 ${index} 个任务`,
      completion_seq: 7,
      project_id: `p${Math.floor(index / 10)}`,
    })),
  })
  await page.focus('#session-search')
  await slowDown(page)
  const press = (key: string) =>
    heaviestFrame(page, async () => {
      await page.keyboard.press(key)
      await pause(500)
    })
  // Filled from within the `repeat` below, as each round makes two measurements. Erasing also
  // restores the full list, from which the next round has to start.
  const erased: number[] = []
  const typed = await repeat(9, async () => {
    const frame = await press('a') // three rows of four go
    erased.push(await press('Backspace'))
    return frame
  })
  report("A letter typed into the sidebar's search, 400 sessions", typed, aim)
  report('That letter erased again', erased, aim)
  await page.context().close()
}

async function measureThreadList(): Promise<void> {
  // The times fall as the index rises, so `t0` is the newest and the threads are listed by their
  // number. The waiting for certain rows below depends on that.
  const threads = many(800, index => {
    const nativeProject = { id: `p${index % 5}`, name: `project-${index % 5}` }
    return madeUpThread(`t${index}`, { nativeProject, updatedAt: 1_790_000_000 - index })
  })
  const page = await openTree({ sessions: [{ id: 's1' }], threads })
  await page.locator('.native-all').dispatchEvent('click')
  // Counts the rows read so far, which is also the number of the next thread. After a click the
  // wait is for `t50`, then for `t100` and `t150`, which leaves 200 rows.
  let read = 50
  const nextPage = async () => {
    // `:enabled` makes the click wait until the button can be used again after the page before.
    await page.locator('#native-more:enabled').dispatchEvent('click')
    await page.waitForSelector(`.thread-row[data-id="t${read}"]`, { state: 'attached' })
    read += 50
  }
  while (read < 200) await nextPage()
  // Brings the end of the list into view, so that the new rows are added close to what is on the
  // screen.
  await page.locator('.thread-row[data-id="t197"]').scrollIntoViewIfNeeded()
  await slowDown(page)
  // Nine more pages of 50 lead from 200 to 650 rows. The 800 threads are enough for each of them
  // to be full.
  const frames = await repeat(9, () =>
    heaviestFrame(page, async () => {
      await page.evaluate(() => document.querySelector<HTMLElement>('#native-more')!.click())
      await pause(700)
    }),
  )
  report('The next page of a thread list of 200 rows', frames, aim)
  await page.context().close()
}
