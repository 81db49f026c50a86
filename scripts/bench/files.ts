/*
 * Measures the file reader and the file list: opening and pinching a long source file, ticking a
 * file among 1,000, decoding a large document, and opening real documents if a folder is given.
 * Except for the decoding, each part starts a host of its own, writes or links its files and
 * reaches them through `openListing`. Times to a finished view are taken inside the page by
 * `timeOpening`, while the smoothness of a step comes from the heaviest frame of a trace.
 */
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { projectRoot } from '../../practice/connector/disk/contents'
import { type PracticeHost, startHost } from '../../practice/host'
import { addFolderProject } from '../../practice/real-files'
import type * as pageCalls from './files.page'
import { heaviestFrame, slowDown } from './rig/frames'
import { openApp, openFunctions, openSession } from './rig/pages'
import { repeat, report } from './rig/report'

declare const calls: typeof pageCalls

const smooth = 'no frame over 50 ms'
/**
 * The optional letters cover the variants: `xls`, `xlsx` and `xlsm`, `stp` and `step`, `igs` and
 * `iges`, in capitals too.
 */
const documentName = /\.(pdf|docx|pptx|xls[xm]?|ste?p|ige?s|brep|stl|obj)$/i

/** All of it with the processor of a phone. */
export async function measure(documents?: string): Promise<void> {
  await measureSource()
  await measureSelection()
  await measureDecoding()
  if (documents) await measureDocuments(documents)
}

const oneSession = () => startHost({ sessions: [{ id: 's1', title: '文件' }] })
const row = (page: Page, name: string) => page.locator(`.file-row [title="${name}"]`)

async function openListing(host: PracticeHost, title = '文件'): Promise<Page> {
  const page = await openApp(host)
  await openSession(page, title)
  await page.click('#project-files')
  await page.waitForSelector('.file-row')
  return page
}

/** From the tap on a file to the first frame in which a selector matches and no status line is at work. */
async function timeOpening(page: Page, name: string, selector: string): Promise<number> {
  return row(page, name).evaluate(async (row: HTMLElement, selector) => {
    // A notice is at work as long as its text ends with an ellipsis. If there is no notice, the
    // comparison gives `undefined`, which counts as not at work.
    const atWork = () => document.querySelector('.reader-notice > p')?.textContent.endsWith('…')
    const start = performance.now()
    row.click()
    // Both conditions are needed. For documents the selector is the notice itself, which may match
    // while it still reports progress.
    return (await whenPainted(() => Boolean(document.querySelector(selector)) && !atWork())) - start
  }, selector)
}

async function measureSource(): Promise<void> {
  const host = oneSession()
  const lines = ['function f(a) {', '  // 注释', "  return a + 'b' + 1", '}', 'const x = f(20)']
  // Five lines repeated 1,000 times make the 5,000 of the report.
  host.world.disk.write(`${projectRoot}/long.ts`, `${lines.join('\n')}\n`.repeat(1_000))
  const page = await openListing(host)
  await slowDown(page)
  const opening = async () => {
    const time = await timeOpening(page, 'long.ts', '.hljs-keyword')
    await page.click('#reader-back')
    return time
  }
  report('Opening 5,000 highlighted lines', await repeat(5, opening), '1,000 ms')

  // Each measured opening ended with the way back to the list, so the file is opened once more for
  // the pinch.
  await timeOpening(page, 'long.ts', '.hljs-keyword')
  await page.locator('[data-line="2500"]').scrollIntoViewIfNeeded()
  const session = await page.context().newCDPSession(page)
  // The distance between the fingers in px. One stays at y 300, the other starts at 430 and is at
  // 440 after the first step. There is a single `touchStart` and no end, so all steps belong to
  // one pinch.
  let spread = 130
  const touch = (type: 'touchStart' | 'touchMove') =>
    session.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: [0, 1].map(id => ({ id, x: 200, y: 300 + id * spread })),
    })
  await touch('touchStart')
  const step = () =>
    heaviestFrame(page, async () => {
      spread += 10
      await touch('touchMove')
      await pause(400)
    })
  report('A step of the pinch in them', await repeat(12, step), smooth)
  await page.waitForSelector('#reader-content[style*="25px"]') // else the fingers have missed
  await page.context().close()
}

async function measureSelection(): Promise<void> {
  const host = oneSession()
  // Names from 1000 to 1999 have the same length, so sorting them as text or as numbers gives the
  // same order.
  for (let number = 1_000; number < 2_000; number++)
    host.world.disk.write(`${projectRoot}/many/${number}.txt`, '')
  const page = await openListing(host)
  await row(page, 'many').click()
  // Nine clicks bring in the rest of the rows. The two files ticked below are the last ones and
  // have no row until then.
  for (let pages = 1; pages < 10; pages++) await page.click('.load-more')
  await page.getByText('多选文件').click()
  // This file is ticked before the measuring, so that a click on the other never starts from an
  // empty selection.
  await row(page, '1999.txt').click()
  await slowDown(page)
  const last = await row(page, '1998.txt').elementHandle()
  const tick = () =>
    heaviestFrame(page, async () => {
      await last!.evaluate((row: HTMLElement) => row.click())
      await pause(400)
    })
  report('Ticking one of 1,000 files', await repeat(9, tick), smooth)
  await page.context().close()
}

async function measureDecoding(): Promise<void> {
  const page = await openFunctions('files.page.ts')
  // Has to come before the decoding, which reads the text that this leaves in the page. The 12 MB
  // become 16,777,216 characters of base64, made before the page is slowed down.
  await page.evaluate(() => calls.makeLargest())
  await slowDown(page)
  const decoding = () => heaviestFrame(page, () => page.evaluate(() => calls.decodeLargest()))
  report('Decoding 12 MB', await repeat(3, decoding), smooth)
  await page.close()
}

/** The first file of a format also waits for its viewer. */
async function measureDocuments(folder: string): Promise<void> {
  const host = oneSession()
  // The project must exist before the app opens, since `openListing` looks for a session with its
  // name.
  const project = addFolderProject(host.world, folder)
  const page = await openListing(host, project.name)
  await slowDown(page)
  for (const path of host.world.disk.walk(project.path).filter(path => documentName.test(path))) {
    const folders = path.split('/')
    const name = folders.pop()!
    // For `a/b/c.pdf` this clicks `a`, then `b`, whose row appears only when `a` is open.
    for (const folder of folders) await row(page, folder).click()
    const time = await timeOpening(page, name, '.reader-notice')
    // The final status stands in the report where others have their aim, so a document that
    // couldn't be shown is recognised by its text.
    const status = await page.innerText('.reader-notice > p')
    report(`First page of ${name}`, [time], status)
    await page.click('.reader-head > button')
    // Opens the list anew for the next file, whose folders are clicked from the top again.
    await page.click('#project-files')
  }
  await page.context().close()
}
