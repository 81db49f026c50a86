/*
 * Measures a very long list of models in two ways: scrolling on to further rows and typing into
 * its search. The catalogue comes from a script that runs in the page before the app. The list is
 * opened as a user would, and the page is slowed down once its first 100 rows are there. The
 * searching starts from the 1,100 rows that the scrolling leaves behind.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { startHost } from '../../practice/host'
import { heaviestFrame, slowDown } from './rig/frames'
import { openApp } from './rig/pages'
import { repeat, report } from './rig/report'

/** A catalogue of 5,000 models, with the processor of a phone. */
export async function measure(): Promise<void> {
  const page = await openApp(startHost(), { before: 'gateway.page.ts' })
  for (const way of ['#nav-server', '.server-card-main', 'text="配置"', 'text=Vantle 模型聚合']) {
    await page.click(way)
  }
  await page.locator('.gateway-supplier').getByText('模型 5000').dispatchEvent('click')
  await page.locator('.gateway-model').nth(99).waitFor({ state: 'attached' })
  await slowDown(page)

  const frameOf = (happen: () => Promise<unknown>) =>
    heaviestFrame(page, async () => {
      await happen()
      await pause(500)
    })

  const list = (await page.$('#gateway-model-list'))!
  // Runs in the page. The rows lie in blocks, so the children of the blocks are counted, not the
  // blocks. With 100 rows there, it scrolls to the end and waits for 200.
  const nextRows = (list: Element) => {
    const rows = () => [...list.children].reduce((sum, block) => sum + block.childElementCount, 0)
    const [start, wanted] = [performance.now(), rows() + 100]
    list.scrollTo(0, list.scrollHeight)
    return whenPainted(() => rows() >= wanted).then(end => end - start)
  }
  const untilLast: number[] = []
  // One run gives two figures: `repeat` collects the heaviest frames, while the time until the
  // rows are there is put aside in `untilLast`.
  const steps = await repeat(10, () => frameOf(async () => untilLast.push(await list.evaluate(nextRows))))
  // 100 rows and ten steps of 100 make 1,100. This fails if a step has brought nothing.
  await page.getByText('已显示 1100').waitFor()
  report('The next 100 of 5,000 models: heaviest frame', steps, 'under 50 ms')
  report('Until the last of them is there, far below the view', untilLast)

  // Most of these put other models into all the rows; the first also takes a thousand rows away.
  await page.focus('#gateway-model-search')
  // Ten strokes: the search grows to `-3.1`, shrinks to `-` and grows to `-5.2`.
  const keys = [...'-3.1', ...Array(3).fill('Backspace'), ...'5.2']
  // `keys.length` is read once, before the first stroke, so taking keys from the array doesn't
  // shorten the run.
  const strokes = await repeat(keys.length, () => frameOf(() => page.keyboard.press(keys.shift())))
  report('A keystroke in the search of 5,000 models', strokes, 'under 50 ms')
  await page.context().close()
}
