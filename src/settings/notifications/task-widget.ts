/*
 * Asks the launcher to pin the task widget and shows on a page of its own how that goes. Two
 * things run side by side: `request` reports the answer to the native call, and `look` compares
 * the number of widgets with the number at the start. They share `status`, in which a widget that
 * has been seen outranks the answer to the request.
 */
import { html } from 'lit-html'
import { errorText } from '../../shell/errors'
import { openPage } from '../../shell/frame/dialog'
import { repeatLoad } from '../../shell/frame/loads'
import { toast } from '../../shell/frame/notices'
import { commandButton } from '../../shell/frame/parts'
import { bridgeRecord } from '../../shell/host'
import { copyText } from '../../shell/text'
import { nativeCall } from '../../shell/transport'
import { answerOf, attempt } from '../section'

/** The launcher never says that it has declined: after so many looks the page gives up. */
const mostReads = 45
/**
 * Also serves as a mark: `request` compares `status` with it to learn that the widget is already
 * there.
 */
const added = '桌面任务卡片已添加'

/** Asks the phone's launcher to place the widget, and watches whether it does. */
export function showTaskWidget(): void {
  if (!globalThis.Native?.pinTaskWidget) {
    toast('桌面卡片需要 Android App')
    return
  }
  const page = openPage('task-widget', '添加桌面任务卡片')
  // Must be read before the request goes out. With one widget already placed, success means a
  // count of 2, not just any widget.
  const before = widgetCount()
  // Without a counter there is nothing to watch, and zero keeps `look` from doing anything.
  let readsLeft = globalThis.Native.taskWidgetCount ? mostReads : 0
  let requesting = false
  let status = ''
  let diagnostics = ''

  function draw(): void {
    // If a later reading is empty, the last text stays on the page and can still be copied.
    diagnostics = diagnosticsText() || diagnostics
    page.draw(html`
      <p id="task-widget-status" role="status">${status}</p>
      <pre id="task-widget-diagnostics" ?hidden=${!diagnostics}>${diagnostics}</pre>
      <div class="button-pairs">
        ${commandButton({ text: '复制诊断信息', click: () => copyText(diagnostics) })}
        ${commandButton({ text: '重新请求添加', disabled: requesting, click: request })}
        ${commandButton({
          text: '打开桌面',
          name: 'wide',
          primary: true,
          disabled: !globalThis.Native?.openHome,
          click: () => attempt(() => globalThis.Native?.openHome?.()),
        })}
      </div>`)
  }

  async function request(): Promise<void> {
    requesting = true
    status = '正在请求桌面添加任务卡片…'
    draw()
    // Success and failure both turn into a status text, so the lines below run in either case and
    // the button is enabled again.
    const outcome = await nativeCall('pinTaskWidget').then(
      () => '已向桌面发送请求，等待系统确认。若没有弹窗，请查看下方系统登记状态，可重试添加。',
      errorText,
    )
    if (status !== added) status = outcome // the widget may be faster than the answer
    requesting = false
    draw()
  }

  function look(): void {
    if (!readsLeft) return
    readsLeft--
    if (widgetCount() <= before) return
    // Ends the watching early, by the same zero that an exhausted count reaches.
    readsLeft = 0
    status = added
    draw()
  }

  // Draws the first status before it waits for the native answer, so the page has content from the
  // start.
  void request()
  repeatLoad(page.signal, look, { every: () => (readsLeft ? 1_000 : undefined) })
}

/**
 * A missing or unreadable count becomes 0, which keeps the comparison in `look` between real
 * numbers.
 */
function widgetCount(): number {
  return Number(answerOf(() => globalThis.Native?.taskWidgetCount?.())) || 0
}

function diagnosticsText(): string {
  const { version, android, registered, pinSupported, count, launcher } =
    bridgeRecord('taskWidgetDiagnostics')
  // The version decides whether there are diagnostics; without it the empty text hides the block.
  if (!version) return ''
  return [
    `应用 ${version} · Android ${android ?? ''}`,
    `系统登记：${registered ? '已识别' : '未识别'} · 直接添加：${pinSupported ? '支持' : '不支持'}`,
    `已添加：${count ?? 0} · 桌面：${launcher ?? ''}`,
  ].join('\n')
}
