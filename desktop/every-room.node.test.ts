/*
 * Walks through the built app in Chromium, served by `servedApp`. The first test taps its way
 * along the table `visits` in a single page, while listeners on the browser context watch for
 * anything that fails on the way. The second opens one Word document and feeds touch and drag
 * events to Chromium itself, as the page can only imitate these.
 */
import { chromium } from 'playwright-core'
import { assert, expect, onTestFinished, test } from 'vitest'
import { demoId } from '../practice/connector/worlds/demo-id'
import { patiently } from '../practice/harness/core-page'
import { servedApp } from '../practice/harness/node/served-app'
import { findChromium } from '../scripts/programs'

// The other stories run on the sources. Only here does a late file, a worker or a font have to be in the build.

const app = servedApp()

/** What is tapped, one after the other, and what shows that the room has come. */
type Visit = [taps: string[], shown: string]

const row = (text: string) => `.row:has-text("${text}")`
/**
 * Sessions are found by an id derived from their name in the practice world.
 */
const session = (name: string) => `[data-id="${demoId(name)}"]`
const file = (name: string) => `.file-row [title="${name}"]`
const back = '#management-page-back'
/**
 * Leaves the open reader and taps another file, which must be in the same folder.
 */
const nextFile = (name: string) => ['.reader-head > button', file(name)]

/**
 * The order counts: each visit starts where the one before has ended, so its first taps often
 * close the last room. An empty `#rich-status` means that the viewer has nothing more to report,
 * neither progress nor an error.
 */
const visits: Visit[] = [
  [['.row-button:has-text("整理导入脚本的错误码")'], '#messages .katex'],
  [['#messages .md-block:has(.language-mermaid)'], '.md-diagram svg'],
  [['#quick-context'], '#modal-title:text("上下文")'],
  [['#close-modal', '#quick-model'], row('插件管理')],
  [[back, '#menu', `${session('error-codes')} ~ .session-menu`, '#menu-share-session'], '#share-create'],
  [[back, session('guide'), '#project-files', file('package.json')], '#reader-content .hljs-attr'],
  [['#reader-back', file('docs'), file('登录超时报告.pdf')], '#pdf-content canvas'],
  [nextFile('发布方案.docx'), '#rich-reader:has(#rich-status:empty) iframe'],
  [nextFile('季度回顾.pptx'), '#rich-reader:has(#rich-status:empty) #rich-pages'],
  [nextFile('登录统计.xlsx'), '#rich-content td'],
  [['#rich-back', '[title="上级目录"]', file('models'), file('圆角方块.step')], '#rich-content canvas'],
  [['#rich-back', back, '#nav-home', '[data-id^="group:"]'], '#group-feed .group-avatar'],
  [['#nav-terminal', '#terminal-new', row('练习服务器')], '.xterm-rows:has-text("deploy@")'],
  [['#nav-server', '.server-card-main', 'button:text-is("配置")', row('模型聚合')], '.gateway-supplier'],
  [['#nav-home', '#home-settings'], '#glass-transparency'],
]

test('every room and every viewer opens in the built app', async () => {
  const browser = await chromium.launch({ executablePath: findChromium() })
  onTestFinished(() => browser.close())
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, reducedMotion: 'reduce' })
  context.setDefaultTimeout(patiently.timeout)
  // Settles at the first script error, failed response or breach of the content policy, and
  // otherwise stays pending. The listeners are set before the page exists, so that they miss
  // nothing of its start.
  const fault = new Promise<string>(resolve => {
    context.on('weberror', event => resolve(String(event.error().stack)))
    context.on('response', response => response.status() >= 400 && resolve(`Missing: ${response.url()}`))
    context.on('console', line => line.text().includes('Content Security Policy') && resolve(line.text()))
  })
  const page = await context.newPage()

  async function walk(): Promise<undefined> {
    await page.goto(app().desktop)
    for (const [taps, shown] of visits) {
      // Rooms that are hidden may hold elements with the same selector. Only a visible one can be
      // tapped.
      for (const tap of taps) await page.click(`${tap} >> visible=true`)
      await page.waitForSelector(shown)
    }
  }

  // A finished walk gives undefined. A fault gives its text, which ends the test at once and
  // appears in the failure, instead of a later timeout that would not tell the cause.
  assert.isUndefined(await Promise.race([fault, walk()]))
})

test('on a laptop with a touch screen a finger scrolls a Word document, which opens nothing that is dropped on it', async () => {
  const args = ['--blink-settings=availablePointerTypes=6,primaryHoverType=2'] // the mouse hovers, a finger may come
  const browser = await chromium.launch({ executablePath: findChromium(), args })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  page.setDefaultTimeout(patiently.timeout)
  await page.goto(app().desktop)
  for (const tap of [session('guide'), '#project-files', file('docs'), file('发布方案.docx')]) {
    await page.click(`${tap} >> visible=true`)
  }
  await page.waitForSelector('#rich-reader:has(#rich-status:empty) iframe')
  // The mouse moves first, so the page has last seen a pointer that hovers when the finger comes
  // down.
  await page.hover('#rich-back')

  // Events made by a script in the page would not scroll anything. Sent through the DevTools
  // protocol, they are handled like real input.
  const hand = await page.context().newCDPSession(page)
  const { x, y, width, height } = (await page.locator('#rich-content').boundingBox())!
  const middle = { x: x + width / 2, y: y + height / 2 }
  await hand.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [middle] })
  // The finger climbs 200 pixels in four steps. More than 100 is enough below, since the browser
  // may use up part of the way to recognise the gesture.
  for (const up of [50, 100, 150, 200]) {
    const touchPoints = [{ ...middle, y: middle.y - up }]
    await hand.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints })
  }
  await hand.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  await expect.poll(() => page.evaluate<number>('frames[0].scrollY'), patiently).toBeGreaterThan(100)

  // Keeps the latest event in a global of the page, where it can be asked later whether its
  // default was prevented.
  await page.evaluate('frames[0].addEventListener("dragover", event => (dragged = event))')
  // The dragged file is this test itself; any existing file would do.
  const data = { items: [], files: [import.meta.filename], dragOperationsMask: 1 }
  await hand.send('Input.dispatchDragEvent', { type: 'dragEnter', ...middle, data })
  // A browser repeats this for as long as one drags. The first may come before the page knows of the drag.
  const refused = async () => {
    await hand.send('Input.dispatchDragEvent', { type: 'dragOver', ...middle, data })
    // Undefined until an event has arrived. True means that the document has claimed the drag, so
    // the browser will not open the file in its place.
    return page.evaluate('globalThis.dragged?.defaultPrevented')
  }
  await expect.poll(refused, patiently).toBe(true)
})
