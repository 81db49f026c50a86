/*
 * Weighs the terminal's code with a build of its own, then starts the app on a temporary folder
 * and works in a shell through a page with touch. The three timings share that page and shell, so
 * their order counts: each has to leave a prompt for the next, and the slowing comes last because
 * it would also burden the timings of keys. Keys are timed inside the page by watching the
 * terminal's rows, flings by their heaviest frame.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'
import type { Page } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import { npmStart } from '../../practice/harness/node/start'
import { heaviestFrame, slowDown } from './rig/frames'
import { benchBrowser } from './rig/pages'
import { repeat, report } from './rig/report'

// A real shell of this computer, through the process of `npm start`.

export async function measure(): Promise<void> {
  report('terminals add to the first load', [await firstLoadShare()], 'at most 6', 'KB')
  const home = mkdtempSync(join(tmpdir(), 'vantle-data-'))
  const app = await npmStart(home)
  try {
    const page = await (await benchBrowser()).newPage({
      viewport: { width: 390, height: 844 },
      hasTouch: true,
    })
    await page.goto(app.desktop)
    await openShell(page)

    await run(page, 'cat')
    let typed = ''
    // The awaited text grows with each key: the third press waits for `qqq`, which the two letters
    // before it cannot have produced.
    const typeKey = () => timeKey(page, 'q', (typed += 'q'))
    report('a typed key shows', await repeat(15, typeKey), 'under 100')
    // Ends `cat`, so that what is typed next reaches the shell again.
    await page.keyboard.press('Control+c')

    // Two seconds of output push the earlier prompt off the screen. `ready>` can then show up
    // again just when `yes` has ended.
    const stopYes = async () => {
      await run(page, 'yes')
      await pause(2_000)
      return timeKey(page, 'Control+c', 'ready>')
    }
    report('Ctrl-C ends a running yes on screen', await repeat(3, stopYes), 'under 1000')

    await run(page, `seq -f '%g 一行带中文的输出 with some more words' 5000`)
    // The echoed command holds `%g 一行` and a separate 5000, so this text matches the last line of
    // the output and not the command itself.
    await page.locator('.xterm-rows', { hasText: '5000 一行' }).waitFor()
    await slowDown(page)
    const flings = await repeat(5, () => timeFling(page))
    report('a fling through 5,000 lines: heaviest frame, slowed', flings, 'under 50')
  } finally {
    // Runs after a failure too. The process ends first, since it was started on the folder that is
    // removed next.
    await app.stop()
    rmSync(home, { recursive: true })
  }
}

async function openShell(page: Page): Promise<void> {
  await page.click('#nav-terminal')
  await page.click('#terminal-new')
  await page.locator('#modal .row', { hasText: '这台电脑' }).click()
  await page.getByText('信任此主机并连接').click()
  await page.locator('.xterm-rows', { hasText: '真实的 shell' }).waitFor()
  await page.click('#terminal-keyboard')
  // The shell joins the two quoted parts into `ready>`, but the typed line shows `ready''>`. The
  // wait below therefore finds the new prompt and not the echo of this command.
  await run(page, `PS1='ready''>'`)
  await page.locator('.xterm-rows', { hasText: 'ready>' }).waitFor()
}

/**
 * The newline is typed as Enter. The keys go to whatever has the focus, so the terminal must have
 * it.
 */
const run = (page: Page, command: string) => page.keyboard.type(`${command}\n`)

/** From a key to the frame in which the screen shows a text. */
async function timeKey(page: Page, key: string, text: string): Promise<number> {
  await pause(Math.random() * 80) // anywhere between two reads of the pump
  // The watch must be set before the key is pressed. `void` keeps `evaluate` from waiting for the
  // promise, which is left in `timed` and awaited after the press. The clock starts at the first
  // `keydown`, which for `Control+c` is that of Control. `text` is pasted between single quotes
  // and so must not contain one.
  await page.evaluate(`void (globalThis.timed = new Promise(resolve => {
    let pressed
    addEventListener('keydown', () => (pressed = performance.now()), { capture: true, once: true })
    const rows = document.querySelector('.xterm-rows')
    const observer = new MutationObserver(() => {
      if (!pressed || !rows.textContent.includes('${text}')) return
      observer.disconnect()
      resolve(performance.now() - pressed)
    })
    observer.observe(rows, { childList: true, subtree: true })
  }))`)
  await page.keyboard.press(key)
  return page.evaluate('timed')
}

/** It fails where nothing has scrolled. */
async function timeFling(page: Page): Promise<number> {
  // The lines of `seq` begin with their numbers, so the first row tells the position: `4970 一行…`
  // gives 4970.
  const topLine = async () => Number.parseInt(await page.locator('.xterm-rows > div').first().innerText(), 10)
  const before = await topLine()
  const heaviest = await heaviestFrame(page, () => fling(page))
  // Going back lowers the number: from 4970 to 4900 is 70 lines, which is enough. Written as a
  // negation so that it also throws when a row has no number and the difference is `NaN`.
  if (!(before - (await topLine()) > 20)) throw new Error('the terminal was not flung')
  return heaviest
}

/** As fast as a fling can be, back into the history. */
async function fling(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page)
  const began = Date.now() / 1_000
  const touches = ['touchStart', 'touchMove', 'touchMove', 'touchMove', 'touchEnd'] as const
  // The finger goes down the screen from 200 to 380, 60 pixels a step. The timestamps set the
  // steps 16 ms apart, however long the sending really takes. The end of a touch carries no
  // points.
  for (const [step, type] of touches.entries()) {
    const touchPoints = type === 'touchEnd' ? [] : [{ x: 200, y: 200 + 60 * step }]
    await session.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp: began + step * 0.016 })
  }
  // Keeps the action open while the terminal rolls on, so those frames are measured too.
  await pause(2_000)
}

/** The room's own code and styles that its entry needs at once: compressed, in KB. */
async function firstLoadShare(): Promise<number> {
  const room = join(import.meta.dirname, '../../src/terminal')
  // A relative import is resolved against the folder of the file that asks for it. Whatever lies
  // outside the room, packages included, stays external and is not weighed.
  const external = (id: string, from?: string) => {
    const path = id.startsWith('.') ? join(from ?? '', '..', id) : id
    return !path.startsWith(room)
  }
  const { output } = (await build({
    configFile: false,
    logLevel: 'error',
    build: {
      write: false,
      modulePreload: false,
      rolldownOptions: {
        input: join(room, 'index.ts'),
        external,
        preserveEntrySignatures: 'allow-extension',
      },
    },
  })) as Rolldown.RolldownOutput
  const needed = new Set([output[0].fileName])
  const text = { code: '', styles: '' }
  // The set grows while it is walked, so imports and styles of imported chunks are reached as
  // well. Externals are named in `imports` but have no file in the output; they are found as
  // `undefined` and skipped.
  for (const name of needed) {
    const file = output.find(({ fileName }) => fileName === name)
    if (file?.type === 'asset') text.styles += file.source
    if (file?.type !== 'chunk') continue
    text.code += file.code
    for (const next of [...file.imports, ...(file.viteMetadata?.importedCss ?? [])]) needed.add(next)
  }
  return (gzipSync(text.code).length + gzipSync(text.styles).length) / 1_000
}
