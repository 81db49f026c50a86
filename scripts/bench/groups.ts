/*
 * Measures a group conversation in three situations: a message arriving, a letter being typed, and
 * the group being opened from the stored copy. The first two use one page into which all 200
 * messages have been loaded beforehand. The last reloads that page for each round while the host
 * holds back the group's reply.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { post } from '../../practice/connector/groups/records'
import { startHost } from '../../practice/host'
import { heaviestFrame, slowDown } from './rig/frames'
import { latePagesFetched, openApp } from './rig/pages'
import { repeat, report } from './rig/report'

const aim = 'no frame over 50 ms'
const answer = (number: number) =>
  `第 ${number} 项已核对：重试沿用同一个 \`state\`。\n\n- 超时放宽到 **10 秒**\n- 只重试网络错误`

/** A group of 16 members and 200 messages, with the processor of a phone. */
export async function measure(): Promise<void> {
  const members = Array.from({ length: 16 }, (_, at) => ({ id: `s${at}` }))
  const messages = Array.from({ length: 200 }, (_, at) => answer(at))
  const sessions = members.map(({ id }) => ({ id, updated: 1 })) // the group leads the home page's list
  const host = startHost({ sessions, groups: [{ id: 'g1', members, messages }] })
  const group = host.world.groups.get('g1')!
  const page = await openApp(host)
  await page.locator('[data-id="group:g1"]').dispatchEvent('click')
  // Older messages come 50 at a time when the feed is scrolled to its top. Each round waits for
  // its last row before it scrolls, and the final one goes to the bottom instead, where new
  // messages appear: 1e6 lies far beyond the end.
  for (const rows of [50, 100, 150, 200]) {
    await page
      .locator('[data-group-message]')
      .nth(rows - 1)
      .waitFor({ state: 'attached' })
    await pause(300)
    await page.locator('#group-feed').evaluate((feed, top) => feed.scrollTo({ top }), rows < 200 ? 0 : 1e6)
  }
  await slowDown(page)

  const synced = async () => {
    let id = ''
    const frame = await heaviestFrame(page, async () => {
      // The message is put straight into the host's records, so the page doesn't know of it until
      // the event below makes it sync.
      id = post(host.world, group, group.members[1], { text: answer(0) }).id
      await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
      await pause(700)
    })
    // Makes sure that the traced sync did bring the message. It stands outside the trace, so that
    // the waiting adds no work to it.
    await page.waitForSelector(`[data-group-message="${id}"]`)
    return frame
  }
  report('A sync that brings one message, 200 in the group', await repeat(9, synced), aim)

  await page.focus('#group-text')
  const typed = () =>
    heaviestFrame(page, async () => {
      await page.keyboard.press('a')
      await pause(300)
    })
  report('A letter typed into that group', await repeat(9, typed), aim)

  // With the reply held back, the rows after a reload can only come from what the page has stored.
  // It is released when all rounds are over.
  const release = host.hold('GET /agent-groups/g1')
  const opened = await repeat(3, async () => {
    await page.evaluate(() => localStorage.setItem('view', 'home'))
    await page.reload()
    await latePagesFetched(page)
    return page.locator('[data-id="group:g1"]').evaluate(async (row: HTMLElement) => {
      const start = performance.now()
      row.click()
      const feed = () => document.querySelector('#group-feed')!.getBoundingClientRect()
      const isThere = () => {
        const texts = [...document.querySelectorAll('.group-text')]
        // Looks for the last text that is still empty: all those below it are filled.
        const lastEmpty = texts.findLast(text => !text.hasChildNodes())?.closest('article')
        // Empty texts above the view do no harm. With the feed's top at 120, an article that ends
        // at 90 is out of sight and the group counts as open, while one that ends at 150 keeps the
        // clock running.
        return texts.length === 50 && (!lastEmpty || lastEmpty.getBoundingClientRect().bottom < feed().top)
      }
      return (await whenPainted(isThere)) - start
    })
  })
  release()
  report('Opening a cached group, 50 rows', opened, '200 ms')
  await page.context().close()
}
