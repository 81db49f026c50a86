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
  await page.getByText('5000 个模型 · 已显示 100').waitFor()
  await slowDown(page)

  const frameOf = (happen: () => Promise<unknown>) =>
    heaviestFrame(page, async () => {
      await happen()
      await pause(500)
    })

  const list = (await page.$('#gateway-model-list'))!
  const steps = await repeat(10, () =>
    frameOf(() => list.evaluate(list => list.scrollTo(0, list.scrollHeight))),
  )
  await page.getByText('已显示 1100').waitFor()
  report('The next 100 of 5,000 models', steps, 'under 50 ms')

  // Most of these put other models into all the rows; the first also takes a thousand rows away.
  await page.focus('#gateway-model-search')
  const keys = [...'-3.1', ...Array(3).fill('Backspace'), ...'5.2']
  const strokes = await repeat(keys.length, () => frameOf(() => page.keyboard.press(keys.shift())))
  report('A keystroke in the search of 5,000 models', strokes, 'under 50 ms')
  await page.context().close()
}
