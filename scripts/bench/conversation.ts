/*
 * Measures the three costs of a conversation: changing a long list, opening a stored one, and
 * turning Markdown into elements. The first two run the whole app against a practice host, which
 * pushes events or holds back its history. The last calls the render function by itself in an
 * empty page. Pages are slowed down only after they have been filled, so that the preparation
 * stays quick and out of the figures.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { startHost } from '../../practice/host'
import type { TimelineItem } from '../../src/shell/types'
import type * as pageCalls from './conversation.page'
import { heaviestFrame, slowDown } from './rig/frames'
import { openApp, openFunctions, openSession } from './rig/pages'
import { repeat, report } from './rig/report'

declare const calls: typeof pageCalls

const answer =
  '测试全部通过。改动在 `src/search/index.ts`：\n\n- 只采用**最后一次**请求的结果\n- 其余照旧\n\n'
/**
 * Counts on over all calls of `longAnswer`, so that a later answer never repeats a section of an
 * earlier one.
 */
let sections = 0

/** All of it with the processor of a phone. */
export async function measure(): Promise<void> {
  for (const entries of [200, 2_000]) await measureList(entries)
  await measureOpening()
  await measureMarkdown()
}

/** A conversation in turns of four entries. */
function conversation(count: number): Partial<TimelineItem>[] {
  const turn: Partial<TimelineItem>[] = [
    { type: 'userMessage', text: '搜索结果会跳回旧的，请修好' },
    { type: 'agentMessage', text: '先看看请求的顺序。', phase: 'commentary' },
    { type: 'commandExecution', command: 'npm test', exitCode: 0, aggregatedOutput: 'ok\n'.repeat(40) },
    { type: 'agentMessage', text: answer.repeat(4) },
  ]
  // The four entries are repeated in order. With a count of 200 the last index is 199, and 199 % 4
  // is 3, so the list ends with a long answer. `measureList` waits for that answer's bubble.
  return Array.from({ length: count }, (_, index) => turn[index % turn.length]!)
}

async function measureList(entries: number): Promise<void> {
  const host = startHost({ sessions: [{ id: 's1', title: '搜索', status: 'running' }] })
  const page = await openApp(host)
  await openSession(page, '搜索')
  await page.waitForSelector('#message-list .empty') // else the history would bring only the last hundred
  for (const [index, { text, ...fields }] of conversation(entries).entries()) {
    const item = { id: `item-${index}`, text, content: [{ type: 'text', text }], ...fields }
    // `index >> 2` puts four entries into a turn, as `conversation` makes them: items 4 to 7 all
    // belong to `turn-1`.
    host.push('s1', 'item/completed', { turnId: `turn-${index >> 2}`, item })
  }
  await page.waitForSelector(`[data-item="item-${entries - 1}"] .bubble:not(:empty)`)
  await page.waitForSelector('[data-item="item-1"] .bubble:not(:empty)', { state: 'attached' }) // the last filled
  await pause(2_000) // the conversation is stored
  await slowDown(page)

  let count = 0
  // Gives a function for `repeat` to call, and each call records a trace of its own. The pause
  // belongs inside it, since the push returns before the page has drawn anything.
  const happens = (method: string, payload: object) => () =>
    heaviestFrame(page, async () => {
      host.push('s1', method, payload)
      await pause(700)
    })
  const turnId = 'turn-live'
  // Each entry needs a fresh id, so the payload is made anew for each call. The streamed piece
  // below can use one payload again and again, because it is added to the same item.
  const newEntry = () => {
    const item = { id: `new-${count++}`, type: 'agentMessage', text: answer }
    return happens('item/completed', { turnId, item })()
  }
  report(`A new entry, ${entries} in the list`, await repeat(15, newEntry), 'no frame over 50 ms')

  // The pieces name the item `live`, so it has to exist before the first of them. It starts with
  // 20 copies of the answer, which makes each piece an addition to a text that is long already.
  host.push('s1', 'item/started', {
    turnId,
    item: { id: 'live', type: 'agentMessage', text: answer.repeat(20) },
  })
  await pause(1_000)
  const delta = happens('item/agentMessage/delta', {
    turnId,
    itemId: 'live',
    delta: '然后再运行一次测试，看看结果。',
  })
  report(`A piece of streamed text, ${entries} in the list`, await repeat(15, delta), 'no frame over 50 ms')
  await page.context().close()
}

async function measureOpening(): Promise<void> {
  // The 200 entries are 50 turns. Without the commands three entries of each are left, 150 in all,
  // and the last 100 of these are kept.
  const items = conversation(200)
    .filter(({ type }) => type !== 'commandExecution')
    .slice(-100)
  const host = startHost({ sessions: [{ id: 's1', title: '搜索', items }] })
  const page = await openApp(host)
  await openSession(page, '搜索')
  await page.waitForSelector('.message.assistant .bubble:not(:empty)')
  await pause(2_000) // the conversation is stored
  await slowDown(page)
  // From here on the history isn't answered, so what a reload shows must come from the stored
  // copy. The hold can't come earlier: the first opening needs the reply in order to have
  // something to store.
  const release = host.hold('GET /sessions/s1/history')
  const times = await repeat(11, async () => {
    // The reload then starts on the home page, where the row to click is.
    await page.evaluate(() => localStorage.setItem('view', 'home'))
    await page.reload()
    const row = page.locator('#recent-sessions .row-button')
    await row.waitFor()
    await pause(500)
    // The clock starts and stops inside the page, so the way between this process and the browser
    // isn't counted.
    return row.evaluate(async (row: HTMLElement) => {
      const start = performance.now()
      row.click()
      const view = document.querySelector('#messages')!
      const isThere = () => {
        const { top, bottom } = view.getBoundingClientRect()
        const bubbles = [...view.querySelectorAll('.bubble')].slice(-12) // more than the view shows
        const shown = bubbles.filter(bubble => {
          const box = bubble.getBoundingClientRect()
          // A bubble counts if it overlaps the view. In a view from 100 to 700, one from 650 to
          // 800 does, while one that begins at 700 doesn't.
          return box.bottom > top && box.top < bottom
        })
        // `every` is true for an empty list, so without the check of the length a view that has no
        // bubbles yet would pass as finished.
        return shown.length > 0 && shown.every(bubble => bubble.hasChildNodes())
      }
      return (await whenPainted(isThere)) - start
    })
  })
  release()
  await page.context().close()
  report('Opening a cached conversation of 100 entries', times, '200 ms')
}

async function measureMarkdown(): Promise<void> {
  const page = await openFunctions('conversation.page.ts')
  await slowDown(page)
  // The text is made in this process before the call, and the clock runs inside `renderMarkdown`,
  // so neither the making nor the transfer is counted.
  const render = () => page.evaluate(text => calls.renderMarkdown(text), longAnswer())
  report('Markdown of an answer of 20 KB', await repeat(15, render))
}

/** No two have a block in common, since each block is rendered once. */
function longAnswer(): string {
  const section = (number: number) => `## ${number}. 搜索 (search)

较早的请求 \`fetch(${number})\` 后返回，覆盖了**新的结果**。Only the *last* request counts, see [the notes](docs/${number}.md).

- 第 ${number} 项：取消旧的请求
- 第 ${number + 1} 项：补上测试

| 文件 | 行数 | 说明 |
| --- | --- | --- |
| src/search/${number}.ts | ${number} | 只采用最后一次请求的结果 |
| src/search/${number}.test.ts | ${number + 3} | 新的测试 |

\`\`\`ts
export async function search${number}(words: string): Promise<Result[]> {
  const request = ++latest
  const results = await load(words, ${number})
  return request === latest ? results : []
}
\`\`\`

`
  let text = ''
  // Bytes are counted, not characters: a Chinese character takes three in UTF-8. Only whole
  // sections are added, so the text ends somewhat above 20,000 bytes.
  while (Buffer.byteLength(text) < 20_000) text += section(sections++)
  return text
}
