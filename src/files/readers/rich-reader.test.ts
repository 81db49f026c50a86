/*
 * Opens Word documents, slides, workbooks and models from links and checks what the reader shows,
 * refuses and releases. The usual path is to tap a link, wait with `shown` until the status is
 * empty and the wanted element exists, then inspect it. Damaged files are checked by their message
 * instead. Several tests replace a function of the app's window or the host's answer to bring
 * about failures and delays; such a change must come before the tap it is meant for.
 */
import { assert, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { projectRoot } from '../../../practice/connector/disk/contents'
import { wordDocument } from '../../../practice/connector/disk/samples/word'
import { loginWorkbook } from '../../../practice/connector/disk/samples/workbook'
import { hostWithLinks, openLinks, watchWorkers } from '../../../practice/harness/linked-files'
import { practiceNative } from '../../../practice/native'
import { type App, openApp } from '../../../practice/open-app'
import type { MeshDocument } from '../../shell/types'
// Vite has them ready when the reader asks: it waits 20 s.
import '../viewers/model'
import '../viewers/sheet'
import '../viewers/slides'
import '../viewers/word'

/**
 * While a status is displayed it gives null and the wait goes on, so an element that is there too
 * early doesn't count.
 */
const shown = <T extends HTMLElement>(app: App, selector: string) =>
  app.waitFor(() => (app.text('#rich-status') ? null : app.find<T>(`#rich-content ${selector}`)), selector)

test('a Word document cannot leave its frame, keys read on and close it, and one that would unpack to too much is refused', async () => {
  const { host, app } = await openLinks(['docs/发布方案.docx', '炸弹.docx'])
  await app.tap('docs/发布方案.docx')
  const frame = await shown<HTMLIFrameElement>(app, 'iframe')
  const inside = new DOMParser().parseFromString(frame.srcdoc, 'text/html')
  // Without `allow-scripts` nothing in the document can run, while the same origin lets the app
  // and this test reach into the frame.
  assert.equal(frame.getAttribute('sandbox'), 'allow-same-origin')
  assert.include(inside.querySelector('table')?.textContent, '灰度比例')
  // A link within the document is kept, addressed to the frame's own text; the other one has lost
  // its target.
  assert.deepEqual(
    [...inside.querySelectorAll('a')].map(link => link.getAttribute('href')),
    ['about:srcdoc#rollback', null],
  )

  // The back button has the focus, yet the key scrolls the text inside the frame.
  await userEvent.keyboard('{PageDown}')
  assert.isAbove(frame.contentWindow!.scrollY, 0)
  assert.equal(app.document.activeElement?.id, 'rich-back')
  // Tab moves the focus to the reading area, and Home still goes to the frame from there.
  await userEvent.keyboard('{Tab}{Home}')
  assert.equal(app.document.activeElement?.id, 'rich-content')
  assert.equal(frame.contentWindow!.scrollY, 0)
  // With the focus inside the frame its keys no longer arrive in the app's own document, so
  // closing by Escape is tried from here.
  await app.tap(frame)
  await app.waitFor(() => app.document.activeElement === frame, 'the focus in the document')
  await userEvent.keyboard('{Escape}')

  // 33 MiB of blanks pack down to little. The message expected is not the one about 12 MB, so it
  // is the unpacked size that is refused.
  host.world.disk.write(`${projectRoot}/炸弹.docx`, wordDocument(' '.repeat(33 * 2 ** 20)))
  await app.tap('炸弹.docx')
  await app.sees('文件无法预览', '#rich-status')
  host.world.disk.write(`${projectRoot}/炸弹.docx`, loginWorkbook('xlsx')) // sound, but no Word document
  await app.tap('#rich-back')
  await app.tap('炸弹.docx')
  await app.sees('文件无法预览', '#rich-status')
})

test('a Word document’s bullets show without their font, and a wide picture shrinks as a whole', async () => {
  const { app } = await openLinks(['docs/发布方案.docx'])
  await app.tap('docs/发布方案.docx')
  const frame = await shown<HTMLIFrameElement>(app, 'iframe')
  const page = frame.contentDocument!
  // The bullet must be an ordinary character in the text, followed by an em space.
  assert.include(page.body.textContent, '▪\u2003灰度开关能用')

  const picture = page.querySelector('img')!
  const { width, height } = picture.getBoundingClientRect()
  assert.equal(width, page.querySelector('article')!.clientWidth)
  // The picture is 6.2 wide and 4.1 high in proportion, about 0.66, and must keep that when it is
  // narrowed to the article.
  assert.closeTo(height / width, 4.1 / 6.2, 0.01)
  // The box around it must shrink too, or a gap would stay below the picture.
  assert.equal(picture.parentElement!.getBoundingClientRect().height, height)
})

test('slides carry their fonts, and one that fails leaves the others in reach', async () => {
  const { app } = await openLinks(['docs/季度回顾.pptx', 'damaged/回顾.pptx'])
  await app.tap('damaged/回顾.pptx')
  await app.sees('文件无法预览', '#rich-status')
  await app.tap('#rich-back')

  const pictures: Blob[] = []
  const addressOf = app.window.URL.createObjectURL
  // `push` gives the new length: 1 and 3 are odd and get a broken picture, 2 and 4 the real one.
  app.window.URL.createObjectURL = picture =>
    addressOf(pictures.push(picture as Blob) % 2 ? new Blob(['坏的']) : picture) // every other one won't load

  await app.tap('docs/季度回顾.pptx')
  await app.sees('此页暂时无法渲染')
  await app.tap('#rich-next')
  const second = await shown(app, '[alt^="第 2 页：失败集中在弱信号下"]')
  await app.tap('#rich-next')
  await app.sees('此页暂时无法渲染')
  // After the third slide has failed, the second stays on the screen and the count with it. The
  // next tap nevertheless goes on to the fourth.
  assert.deepEqual([second.isConnected, app.text('#rich-page-count')], [true, '2 / 4'])
  await app.tap('#rich-next')
  await shown(app, '[alt^="第 4 页"]')

  // `[^}]*` keeps a match within one rule, so a family counts only if its own rule carries the
  // font as data.
  const families = (await pictures[3]!.text()).matchAll(/@font-face\{font-family:"([^"]+)"[^}]*data:font/g)
  assert.includeMembers(
    [...families].map(([, family]) => family),
    ['Carlito', 'Caladea', 'Liberation Sans', 'Liberation Serif', 'Liberation Mono'],
  )
})

test('a workbook pages down and sideways, merges and copies; after its worker has failed it keeps saying so', async () => {
  const host = hostWithLinks(['docs/登录统计.xlsx', 'damaged/统计.xlsx'])
  const native = practiceNative(host)
  const app = await openApp(host, { session: 's1', native })
  const workers = watchWorkers(app.window)
  await app.tap('docs/登录统计.xlsx')
  await app.sees('1–100 / 250 行')
  const next = app.find('#rich-next')
  // Two taps reach the last of the three pages of 100 rows; the others must not go beyond it.
  for (let taps = 0; taps < 4; taps++) next.click()
  await app.sees('201–250 / 250 行')
  await app.tap('下一组列')
  // AG is column 33 and AN column 40, so the first group held 32 columns.
  await app.sees('AG–AN')

  await app.tap('#spreadsheet-toolbar .select-trigger')
  await app.tap('汇总')
  await app.sees('1–5 / 5 行')
  assert.equal(app.text('td[colspan="4"]'), '各种网络下的登录')
  assert.equal(app.text('td[rowspan="2"]'), '4G')
  // Five rows of four cells make 20. The title across four columns saves three cells and "4G" over
  // two rows saves one, which leaves 16.
  assert.lengthOf(app.document.querySelectorAll('#rich-content td'), 20 - 4)
  await app.tap('复制当前页单元格')
  // Cells hidden by a merge are copied as empty: three tabs follow the title, and the second row
  // of "4G" begins with a tab. The `s` flag lets `.*` run over line ends.
  assert.match(
    String(native.called('copy')[0]),
    /^各种网络下的登录\t\t\t\n网络\t信号.*\n\t弱\t4\.7\t18\.3%$/s,
  )

  // A failure of the worker while nothing is asked of it must still be reported when another sheet
  // is chosen.
  workers[0]!.dispatchEvent(new app.window.Event('error'))
  await app.tap('#spreadsheet-toolbar .select-trigger')
  await app.tap('备注')
  assert.equal(app.text('#rich-status'), '工作簿组件无法加载或文件无法解析')

  await app.tap('#rich-back')
  await app.tap('damaged/统计.xlsx')
  await app.sees('Excel 文件格式无效或已损坏')
  assert.isTrue(workers.every(({ ended }) => ended))
})

test('models are drawn, and a closed one keeps neither its worker nor its graphics context', async () => {
  const { app } = await openLinks(['models/圆角方块.step', 'models/齿轮.stl', 'damaged/零件.obj'])
  const workers = watchWorkers(app.window)
  await app.tap('models/圆角方块.step')
  await app.waitFor(() => workers.length, 'the import to begin')
  // Goes back while the import is under way, so the worker has to be ended rather than finish.
  app.window.handleBack()
  await app.waitFor(() => workers[0]?.ended, 'the worker to end')

  for (const link of ['models/圆角方块.step', 'models/齿轮.stl']) {
    await app.tap(link)
    const canvas = await shown<HTMLCanvasElement>(app, 'canvas')
    // A canvas is 300 wide until it is given a size.
    await app.waitFor(() => canvas.width > 300, 'the first drawing')
    const solid = canvas.toDataURL()
    // Wireframe is off again for the second model, though it was on when the first was closed.
    assert.equal(app.find('#rich-wire').ariaPressed, 'false')
    await app.tap('#rich-wire')
    assert.notEqual(canvas.toDataURL(), solid)
    await app.tap('#rich-back')
    // Asking again for the same kind gives the canvas's existing context, so this sees whether
    // that one was released.
    assert.isTrue(canvas.getContext('webgl2')?.isContextLost())
  }
  await app.tap('damaged/零件.obj')
  await app.sees('模型没有可显示的几何体')

  // Stands for a device without WebGL. It comes last, because no canvas of this window gets a
  // context afterwards.
  app.window.HTMLCanvasElement.prototype.getContext = () => null
  await app.tap('#rich-back')
  await app.tap('models/齿轮.stl')
  await app.sees('这台设备无法显示 3D 模型，请换一台打开')
})

test('the host goes on converting a model after the reader has closed, or while nobody reaches it', async () => {
  const link = 'models/装配体（主机转换）.stp'
  const corners = { array: [0, 0, 0, 1, 0, 0, 0, 1, 0] }
  let finish = (_model: MeshDocument) => {}
  // The conversion stays open until the test calls `finish`, which is replaced by the promise's
  // `resolve`.
  const host = hostWithLinks([link], { convertModel: () => new Promise(resolve => (finish = resolve)) })
  const app = await openApp(host, { session: 's1' })
  await app.tap(link)
  await app.sees('主机正在转换模型，关闭后仍会继续…')
  await app.tap('#rich-back')

  const wait = app.window.setTimeout.bind(app.window)
  // Shortens the reader's pause of 2,000 ms to 50 and leaves other timers as they are.
  app.window.setTimeout = ((work: TimerHandler, ms = 0) => wait(work, ms === 2_000 ? 50 : ms)) as typeof wait
  const preview = 'GET /projects/p1/files/preview'
  const asked = host.requests.filter(({ call }) => call === preview).length
  await app.tap(link)
  await host.received(preview, asked + 1)
  host.loseReply(preview)
  // The lost reply must not end the waiting: two further requests show that the reader keeps
  // asking.
  await host.received(preview, asked + 3)
  // Nine numbers are three corners, and the index joins them to one triangle, enough to be drawn.
  finish({ meshes: [{ attributes: { position: corners }, index: { array: [0, 1, 2] } }] })
  await shown(app, 'canvas')
})
