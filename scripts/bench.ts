/**
 * Measures what must be fast, in a real Chromium: the built app, with the practice host behind it.
 *
 *   npm run bench [-- folder with PowerPoint files]
 */

import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { availableParallelism, loadavg, tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { gzipSync } from 'node:zlib'
import { chromium, type Page } from 'playwright-core'
import { build } from 'vite'
import { pairedToken } from '../practice/connector/system'
import { type PracticeHost, startHost } from '../practice/host'
import type { TimelineItem } from '../src/shell/types'
import type * as calls from './bench-page'
import { benchSlides } from './bench-slides'
import { findChromium } from './programs'

/**
 * No server is needed here: `openApp` answers the requests itself.
 */
const address = 'http://localhost/'
/**
 * The name of the mark that `buildApp` puts into the script and `measureStart` looks up.
 */
const firstLine = 'first line'
const phone = { width: 390, height: 844 }
/** So much slower is a phone. */
const slowdown = 4
const answer =
  '测试全部通过。改动在 `src/search/index.ts`：\n\n- 只采用**最后一次**请求的结果\n- 其余照旧\n\n'
/**
 * Goes on counting from one answer to the next, so that no section number comes twice in a run.
 */
let sections = 0

/**
 * Holds both builds, the app in "app" and the bare functions in "lib", until the measures are
 * over.
 */
const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const browser = await chromium.launch({ executablePath: findChromium() })
try {
  await buildApp()
  console.log(`${availableParallelism()} cores, load ${loadavg()[0]!.toFixed(1)}. Median, worst, aim:`)
  const functions = await openFunctions()
  // Runs at full speed, on the page that `measureMarkdown` slows down at the end and doesn't
  // restore. The two can't change places.
  await measureFold(functions)
  await measureStart()
  console.log(`With the processor slowed ${slowdown} times:`)
  for (const entries of [200, 2_000]) await measureList(entries)
  await measureOpening()
  await measureMarkdown(functions)
} finally {
  await browser.close()
  rmSync(folder, { recursive: true })
}
// Launches a browser of its own, so it waits until the first one is closed and doesn't compete
// with it.
await benchSlides(process.argv[2])

/**
 * Prints the median and the worst. Of 15 values the median is the one at index 7; of an even
 * number it is the upper of the middle two. A single value has no worst, and blanks keep the
 * columns in line. The aim is text for the reader and isn't checked.
 */
function report(name: string, values: number[], aim = '', unit = 'ms'): void {
  const sorted = values.toSorted((one, other) => one - other)
  const text = (value: number) => value.toFixed(value < 10 ? 1 : 0).padStart(7)
  const worst = values.length > 1 ? text(sorted.at(-1)!) : ''.padEnd(7)
  console.log(`${name.padEnd(54)}${text(sorted[sorted.length >> 1]!)}${worst} ${unit}  ${aim}`.trimEnd())
}

/**
 * One after the other, since measures that ran side by side would slow each other.
 */
async function repeat(times: number, measure: () => Promise<number>): Promise<number[]> {
  const values: number[] = []
  while (values.length < times) values.push(await measure())
  return values
}

// The pages

async function buildApp(): Promise<void> {
  // The banner heads every chunk of the output, so the mark can be set more than once in a page.
  // `measureStart` therefore takes the first.
  const banner = `performance.mark('${firstLine}');`
  const outDir = join(folder, 'app')
  await build({ logLevel: 'error', build: { outDir, rolldownOptions: { output: { banner } } } })
}

interface OpenedApp {
  page: Page
  /** What the page has loaded. */
  files: Set<string>
}

/** The app in a browser profile of its own. Its files and the host's replies come from this process. */
async function openApp(host: PracticeHost, viewport = phone, awaited: string[] = []): Promise<OpenedApp> {
  // A context has a storage of its own, so nothing cached by one measure reaches the next. The
  // route and the script below must be in place before the page goes to the address.
  const context = await browser.newContext({ viewport })
  const files = new Set<string>()
  await context.route(`${address}**`, async route => {
    const request = route.request()
    const { pathname, search } = new URL(request.url())
    // "/vantle-api/sessions" splits into "" and "/sessions", which is the call. "/assets/theme.js"
    // has no second part and is looked up in the built app.
    const [, call] = pathname.split('/vantle-api')
    if (call === undefined) {
      const path = join(folder, 'app', pathname === '/' ? 'index.html' : pathname)
      files.add(path)
      await route.fulfill({ path })
      return
    }
    const body = request.postDataJSON()
    // May wait as long as the host holds the call back; other requests are answered meanwhile.
    const reply = await host.handle({ method: request.method(), path: call + search, body })
    await route.fulfill({ status: reply.status, json: reply.body }).catch(() => {}) // the page has gone on
  })
  // The loader of this script marks each function by a helper that the page lacks.
  const values = JSON.stringify([pairedToken, awaited])
  // The function is sent as its source text, so it can use nothing of this module. What it needs
  // goes along as JSON, and the helper is defined before it.
  await context.addInitScript(`globalThis.__name = value => value; (${preparePage})(...${values})`)
  const page = await context.newPage()
  page.on('pageerror', error => console.error(error))
  await page.goto(address)
  return { page, files }
}

/**
 * Exists only in the page, where `preparePage` sets it. This lets functions that are sent there
 * name it.
 */
declare const whenPainted: (isThere: () => boolean) => Promise<number>

/** Runs in each new page before the app. */
function preparePage(token: string, awaited: string[]): void {
  sessionStorage.setItem('token', token)
  const whenPainted = (isThere: () => boolean) =>
    new Promise<number>(resolve => {
      // Looks once per frame and resolves with the time since the page's navigation began, not
      // since the call.
      const look = () => {
        if (isThere())
          setTimeout(() => resolve(performance.now())) // this frame is painted by then
        else requestAnimationFrame(look)
      }
      requestAnimationFrame(look)
    })
  // Begins to look with every load, a reload included, so a measure can ask for it late and still
  // get the right moment. With no selectors it is fulfilled at the first look.
  const awaitedPainted = whenPainted(() => awaited.every(selector => document.querySelector(selector)))
  Object.assign(globalThis, { whenPainted, awaitedPainted })
}

/**
 * Affects the page from here on, so the callers first do the preparations that aren't measured.
 */
async function slowDown(page: Page): Promise<void> {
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

/** The page's work for its heaviest frame while something happens, in ms. */
async function heaviestFrame(page: Page, happen: () => Promise<void>): Promise<number> {
  const categories = ['devtools.timeline', 'disabled-by-default-devtools.timeline']
  await browser.startTracing(page, { categories })
  await happen()
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as {
    traceEvents: TraceEvent[]
  }
  // Something must change on the page while it is traced: without such an event there is no thread
  // to take, and this throws.
  const { pid, tid } = traceEvents.find(({ name }) => name === 'UpdateLayoutTree')! // the page's main thread
  const events = traceEvents.filter(event => event.pid === pid && event.tid === tid)
  const frames = events.filter(({ name }) => name === 'Commit')
  // Tasks without a thread time are left out, as a missing one would turn the sum into NaN. The
  // loop below needs them in order of time.
  const tasks = events
    .filter(({ name, tdur }) => name === 'RunTask' && tdur)
    .sort((one, other) => one.ts - other.ts)
  let [heaviest, work, end] = [0, 0, 0]
  for (const { ts, dur, tdur } of tasks) {
    // A gap of over 5 ms since the last task ends the sum, so work from before a rest isn't
    // charged to the next frame.
    if (ts - end > 5_000) work = 0 // the page has rested
    work += tdur
    // Taken before the reset below, so that the task with the commit still counts for its own
    // frame.
    heaviest = Math.max(heaviest, work)
    end = ts + dur
    if (frames.some(frame => frame.ts >= ts && frame.ts < end)) work = 0
  }
  // From µs to ms.
  return heaviest / 1_000
}

// The measures

declare const bench: typeof calls

/** The app's functions by themselves. */
async function openFunctions(): Promise<Page> {
  const entry = fileURLToPath(new URL('bench-page.ts', import.meta.url))
  // Built as a plain script that defines the global `bench`, which the functions passed to
  // `evaluate` then call.
  const lib = { entry, formats: ['iife' as const], name: 'bench', fileName: 'functions' }
  await build({
    configFile: false,
    logLevel: 'error',
    build: { outDir: join(folder, 'lib'), minify: false, lib },
  })
  const page = await browser.newPage()
  await page.addScriptTag({ path: join(folder, 'lib/functions.iife.js') })
  return page
}

async function measureFold(page: Page): Promise<void> {
  // `evaluate` passes on a single argument, hence the array. The time is what `foldEvents`
  // returns, without the way to the page and back.
  const fold = (count: number, entries = 0) =>
    repeat(15, () => page.evaluate(([count, entries]) => bench.foldEvents(count!, entries), [count, entries]))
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
  const { page, files } = await openApp(host, { width: 1280, height: 800 }, lists)
  await page.locator('#nav-chat').dispatchEvent('click') // where both lists are on the screen
  await page.waitForSelector('#projects .session-row')
  await pause(500) // the lists are stored
  // A set, so a file that is asked for twice is weighed once. Each is compressed by itself, as it
  // would be sent.
  const code = [...files].filter(file => !file.endsWith('.woff2'))
  const size = code.reduce((sum, file) => sum + gzipSync(readFileSync(file)).length, 0)

  // The host's list is held back from here on, so what the reloads paint can only come from the
  // store. That is why the lists had to be stored first.
  const release = host.hold('GET /sessions')
  const times = await repeat(15, async () => {
    await page.reload()
    // The mark and the painting are read from the same clock, so their difference leaves out the
    // navigation and the loading before the script's first line.
    return page.evaluate(async firstLine => {
      const { awaitedPainted } = globalThis as unknown as { awaitedPainted: Promise<number> }
      return (await awaitedPainted) - performance.getEntriesByName(firstLine)[0]!.startTime
    }, firstLine)
  })
  release()
  await page.context().close()
  report('First line of the script to the lists, without the host', times, '100 ms')
  report('First load, compressed, without fonts', [size / 1_000], 'under 200 KB', 'KB')
}

/** A conversation in turns of four entries. */
function conversation(count: number): Partial<TimelineItem>[] {
  // `measureList` counts on four entries here when it numbers the turns, and `measureOpening` on
  // one command among them.
  const turn: Partial<TimelineItem>[] = [
    { type: 'userMessage', text: '搜索结果会跳回旧的，请修好' },
    { type: 'agentMessage', text: '先看看请求的顺序。', phase: 'commentary' },
    { type: 'commandExecution', command: 'npm test', exitCode: 0, aggregatedOutput: 'ok\n'.repeat(40) },
    { type: 'agentMessage', text: answer.repeat(4) },
  ]
  return Array.from({ length: count }, (_, index) => turn[index % turn.length]!)
}

async function openSession(page: Page, title: string): Promise<void> {
  // Not by a mouse: its pointer would hover over the list, which a finger doesn't.
  await page.locator('#recent-sessions .row-button', { hasText: title }).dispatchEvent('click')
}

async function measureList(entries: number): Promise<void> {
  const host = startHost({ sessions: [{ id: 's1', title: '搜索', status: 'running' }] })
  const { page } = await openApp(host)
  await openSession(page, '搜索')
  // Entries 0 to 3 get "turn-0", 4 to 7 "turn-1": the shift by two divides by the four entries of
  // a turn.
  for (const [index, { text, ...fields }] of conversation(entries).entries()) {
    const item = { id: `item-${index}`, text, content: [{ type: 'text', text }], ...fields }
    host.push('s1', 'item/completed', { turnId: `turn-${index >> 2}`, item })
  }
  // Both counts are multiples of four, so the last entry is an answer and has a bubble to wait
  // for.
  await page.waitForSelector(`[data-item="item-${entries - 1}"] .bubble:not(:empty)`)
  await pause(2_000) // the other bubbles are filled
  await slowDown(page)

  let count = 0
  // Returns a function, as `repeat` needs one to call. The pause lies within the trace, so that
  // work which follows the event later is counted too.
  const happens = (method: string, payload: object) => () =>
    heaviestFrame(page, async () => {
      host.push('s1', method, payload)
      await pause(700)
    })
  const turnId = 'turn-live'
  // Each round makes a new id, so the list grows by an entry instead of getting the same one
  // again.
  const newEntry = () => {
    const item = { id: `new-${count++}`, type: 'agentMessage', text: answer }
    return happens('item/completed', { turnId, item })()
  }
  report(`A new entry, ${entries} in the list`, await repeat(15, newEntry), 'no frame over 50 ms')

  host.push('s1', 'item/started', {
    turnId,
    item: { id: 'live', type: 'agentMessage', text: answer.repeat(20) },
  })
  // The long entry is drawn before the first piece is measured.
  await pause(1_000)
  // The same piece each time, added to the same entry, whose text therefore grows from round to
  // round.
  const delta = happens('item/agentMessage/delta', {
    turnId,
    itemId: 'live',
    delta: '然后再运行一次测试，看看结果。',
  })
  report(`A piece of streamed text, ${entries} in the list`, await repeat(15, delta), 'no frame over 50 ms')
  await page.context().close()
}

async function measureOpening(): Promise<void> {
  // Of 200 entries 50 are commands; the last 100 of the other 150 are kept.
  const items = conversation(200)
    .filter(({ type }) => type !== 'commandExecution')
    .slice(-100)
  const host = startHost({ sessions: [{ id: 's1', title: '搜索', items }] })
  const { page } = await openApp(host)
  await openSession(page, '搜索')
  await page.waitForSelector('.message.assistant .bubble:not(:empty)')
  await pause(2_000) // the conversation is stored
  await slowDown(page)
  // With the history held back, the messages have to come from what the page stored in the pause
  // above.
  const release = host.hold('GET /sessions/s1/history')
  const times = await repeat(11, async () => {
    // Each round has to begin at the list of conversations, where the row to click is.
    await page.evaluate(() => localStorage.setItem('view', 'home'))
    await page.reload()
    const row = page.locator('#recent-sessions .row-button')
    await row.waitFor()
    // The work of starting up ends before the click, so it isn't counted as opening.
    await pause(500)
    // The click and both times are taken inside the page, so the way between this process and the
    // browser doesn't count.
    return row.evaluate(async (row: HTMLElement) => {
      const start = performance.now()
      row.click()
      const view = document.querySelector('#messages')!
      const isThere = () => {
        const { top, bottom } = view.getBoundingClientRect()
        const bubbles = [...view.querySelectorAll('.bubble')].slice(-12) // more than the view shows
        // A bubble that is partly in view counts: in a view from 100 to 700, one from 680 to 760
        // does, one that begins at 700 doesn't.
        const shown = bubbles.filter(bubble => {
          const box = bubble.getBoundingClientRect()
          return box.bottom > top && box.top < bottom
        })
        // `every` is true of an empty list, so without the first condition a view with no bubbles
        // yet would pass as painted.
        return shown.length > 0 && shown.every(bubble => bubble.hasChildNodes())
      }
      return (await whenPainted(isThere)) - start
    })
  })
  release()
  await page.context().close()
  report('Opening a cached conversation of 100 entries', times, '200 ms')
}

async function measureMarkdown(page: Page): Promise<void> {
  await slowDown(page)
  // The answer is written anew for each run. With the same text again, the blocks would already
  // have been rendered and the later runs would measure next to nothing.
  const render = () => page.evaluate(text => bench.renderMarkdown(text), longAnswer())
  report('Markdown of an answer of 20 KB', await repeat(15, render))
}

/** No two have a block in common, since each block is rendered once. */
function longAnswer(): string {
  // The number stands in the heading, the paragraph, the list, the table and the code, which makes
  // each of these blocks a new one.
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
  // Counted in bytes, of which a Chinese character takes three. The last section may carry the
  // text somewhat past 20,000.
  while (Buffer.byteLength(text) < 20_000) text += section(sections++)
  return text
}
