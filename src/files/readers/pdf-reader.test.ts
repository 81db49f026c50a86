/*
 * Opens PDFs from links in a conversation and checks what the reader draws, how it pages and
 * zooms, and what it leaves behind. `drawn` is the common wait: paging, zooming and unlocking are
 * asynchronous, so the tests go on from the canvas it returns.
 */
import { assert, test } from 'vitest'
import { openLinks, watchWorkers } from '../../../practice/harness/linked-files'
import type { App } from '../../../practice/open-app'
import '../viewers/pdf' // Vite has it ready when the reader asks: it waits 15 s

/**
 * An empty status alone is not enough: the canvas labelled with the wanted page must be there too.
 */
const drawn = (app: App, page: number) =>
  app.waitFor(() => !app.text('#pdf-status') && app.find<HTMLCanvasElement>(`[aria-label="第 ${page} 页"]`))

/** Some of the heading's pixels are dark: without the character maps, Chinese is left out. */
function hasHeading(canvas: HTMLCanvasElement): boolean {
  // The heading lies in the top eighth of the page.
  const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height * 0.125)
  // The data holds four values a pixel, so every fourth one from 0 is the red, which is low where
  // the print is dark.
  return data.some((value, index) => index % 4 === 0 && value < 160)
}

test('a Chinese PDF pages and zooms, and leaves neither canvas nor worker behind', async () => {
  const { app } = await openLinks(['docs/登录超时报告.pdf'])
  const workers = watchWorkers(app.window)
  await app.tap('docs/登录超时报告.pdf')
  const first = (await drawn(app, 1)) as HTMLCanvasElement
  assert.isTrue(hasHeading(first))
  await app.waitFor(
    () => first.textContent.startsWith('登录超时分析报告\n'),
    'the words, for a screen reader',
  )

  // The clicks don't wait for a drawing: page 1 goes to 3, and zoom 1 + 2 × 0.25 to 150%.
  for (const id of ['#pdf-next', '#pdf-next', '#pdf-zoom-in', '#pdf-zoom-in']) app.find(id).click()
  const last = (await drawn(app, 3)) as HTMLCanvasElement
  const area = app.find('#pdf-content')
  area.scrollLeft = 0
  // A width of 0 shows that the replaced canvas has given up its pixels.
  assert.deepEqual([first.width, area.children.length, app.text('#pdf-zoom-value')], [0, 1, '150%'])
  // Scrolled fully left, the page must begin at the edge, or part of a page wider than the screen
  // would be out of reach.
  assert.deepEqual([last.getBoundingClientRect().left, area.scrollWidth > area.clientWidth], [0, true])

  // 0 is no page, and the reader takes it as 1.
  await app.type('#pdf-page', '0')
  app.find('#pdf-page').dispatchEvent(new app.window.Event('change'))
  const shown = (await drawn(app, 1)) as HTMLCanvasElement
  await app.tap('#pdf-back')
  // An empty list would satisfy `every`, so the length is asked first.
  await app.waitFor(() => workers.length && workers.every(({ ended }) => ended), 'the worker to end')
  assert.equal(shown.width, 0)
})

test('a protected PDF asks until the password is right, and a damaged one says so', async () => {
  const { app } = await openLinks(['docs/合同（加密）.pdf', 'damaged/报告.pdf'])
  await app.tap('docs/合同（加密）.pdf')
  await app.sees('此 PDF 需要密码')
  await app.type('#pdf-password-input', '错的')
  await app.tap('解锁')
  await app.sees('密码错误，请重试')
  await app.type('#pdf-password-input', 'vantle')
  await app.tap('解锁')
  await drawn(app, 1)

  await app.tap('#pdf-back')
  await app.tap('damaged/报告.pdf')
  await app.sees('PDF 无法打开，文件可能已损坏或格式不支持')
})
