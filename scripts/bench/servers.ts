/*
 * Measures the servers' room on a page whose native side is played by `servers.page.ts`. It first
 * takes the heaviest frame as held probe results arrive one by one, then as the progress of an
 * unanswered deploy moves on beside a long log. Last, it builds the app with and without the room
 * and reports the difference in compressed size.
 */
import { gzipSync } from 'node:zlib'
import type { Page } from 'playwright-core'
import { build, type Plugin, type Rolldown } from 'vite'
import { startHost } from '../../practice/host'
import { heaviestFrame, slowDown } from './rig/frames'
import { openApp } from './rig/pages'
import { repeat, report } from './rig/report'

/**
 * A type for the compiler and no value here: `calls` can be used just in functions that `evaluate`
 * runs in the page.
 */
declare const calls: typeof import('./servers.page')

/**
 * Sends the event straight to the element, without the scrolling and the checks for visibility
 * that a real click makes.
 */
const press = (page: Page, selector: string) => page.locator(selector).first().dispatchEvent('click')

/** With the processor of a phone. */
export async function measure(): Promise<void> {
  const page = await openApp(startHost(), { before: 'servers.page.ts' })
  await press(page, '#nav-server')
  await page.waitForSelector('#server-refresh:enabled:visible')
  // Comes before the refresh, whose probes then wait in the queue for `probed` to let them go one
  // at a time.
  await page.evaluate(() => calls.holdProbes())
  await press(page, '#server-refresh')
  await slowDown(page)
  const probed = async () => {
    await page.evaluate(() => calls.answerProbe())
    await page.waitForTimeout(700)
  }
  const probes = await repeat(5, () => heaviestFrame(page, probed))
  report('A probe result, with 10 servers of 200 sessions', probes, 'under 50 ms')

  await press(page, '.server-card-main')
  // Runs 19 times; the twentieth entry is awaited after the press on deploy. `:enabled` makes each
  // press wait until the button can be used again.
  for (let entries = 1; entries < 20; entries++) await press(page, '#setup-detect:enabled')
  await press(page, '.workspace .segmented button:last-child')
  await press(page, '#setup-log summary')
  await press(page, '#setup-deploy:enabled')
  await page.waitForSelector('.setup-log-entry:nth-of-type(20)')
  await page.locator('.setup-progress').scrollIntoViewIfNeeded()
  await page.waitForTimeout(3_000) // the log has been laid out
  const ticks = await repeat(3, () => heaviestFrame(page, () => page.waitForTimeout(1_500)))
  report('A progress tick, with an open log of 20 entries of 200 KB', ticks, 'under 16 ms')

  const added = (await scriptsOfFirstLoad([])) - (await scriptsOfFirstLoad([withoutRoom]))
  report('What the servers add to the first load, compressed', [added], 'at most 12 KB', 'KB')
}

const withoutRoom: Plugin = {
  name: 'without-servers',
  // The stub exports the same name, so the import of it still resolves. `undefined` leaves every
  // other module to the usual loading.
  load: id => (id.endsWith('/src/servers/index.ts') ? 'export function initServers() {}' : undefined),
}

/** The entry and all that it imports at once, in KB. */
async function scriptsOfFirstLoad(plugins: Plugin[]): Promise<number> {
  const { output } = (await build({
    logLevel: 'error',
    plugins,
    build: { write: false },
  })) as Rolldown.RolldownOutput
  const chunks = output.filter(file => file.type === 'chunk')
  const needed = new Set(chunks.filter(({ moduleIds }) => moduleIds.some(id => id.endsWith('/src/main.ts'))))
  // A `Set` also visits what is added during its loop, so this follows imports of imports, and a
  // chunk already present is not added twice. `imports` holds static imports; chunks loaded on
  // demand stay out.
  for (const { imports } of needed) {
    for (const chunk of chunks) if (imports.includes(chunk.fileName)) needed.add(chunk)
  }
  return [...needed].reduce((sum, { code }) => sum + gzipSync(code).length, 0) / 1_000
}
