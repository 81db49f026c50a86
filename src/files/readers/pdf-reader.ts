/*
 * Shows a PDF in a panel that covers the app, with paging, zoom and a password form.
 * `openPdfReader` loads the viewer and decodes the bytes side by side, opens the document and then
 * draws through `go`, which the footer's controls call as well. The variables `pdf`, `unlock`,
 * `page` and `zoom` are the state, and `draw` builds the screen from them, so they must be set
 * before it runs. The panel's signal ends the work when the reader closes.
 */
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { hideKeyboard } from '../../shell/frame/focus/leave-field'
import { toast } from '../../shell/frame/notices'
import { commandButton, iconButton } from '../../shell/frame/parts'
import { provide } from '../../shell/hooks'
import type { DocumentPayload, ReaderOptions } from '../../shell/types'
import type { PdfDocument } from '../viewers/pdf'
import { decodeDocument } from './decode'
import { openPanel, readerHead } from './panel'
import { viewerCode } from './viewer-code'

const loadPdfLibrary = viewerCode(() => import('../viewers/pdf'), 15_000)
/**
 * Factors of the width that fits the screen, which is 1.
 */
const zooms = { least: 0.5, most: 3, step: 0.25 }

/** Shows a PDF, one page at a time. */
export async function openPdfReader(data: DocumentPayload, options?: ReaderOptions): Promise<void> {
  const panel = openPanel('pdf-reader', options)
  const { signal } = panel
  provide({ closePdfReader: panel.close })
  let pdf: PdfDocument | undefined
  // Set while the document waits for a password; the form is hidden without it.
  let unlock: ((password: string) => void) | undefined
  let page = 1
  let zoom = 1

  // `#pdf-content` has no binding inside, so drawing again leaves the viewer's canvas there alone.
  function draw(status: string): void {
    panel.draw(html`${readerHead('pdf', data.name || 'Claude 原生 PDF', panel.close)}
      <div id="pdf-content" class="reader-area" tabindex="0"></div>
      <div class="reader-notice">
        <p id="pdf-status" role="status">${status}</p>
        <form id="pdf-password" class="field" ?hidden=${!unlock} @submit=${submitPassword}>
          <input id="pdf-password-input" type="password" aria-label="PDF 密码" placeholder="PDF 密码"
            autocomplete="off">
          ${commandButton({ text: '解锁', primary: true })}
        </form>
      </div>
      ${footerView(pdf?.pageCount, page, zoom, go)}`)
  }

  // Called by the viewer, and again after a wrong password. The form must be drawn before its
  // field can take the focus.
  function askPassword(answer: typeof unlock, wasWrong: boolean): void {
    if (signal.aborted) return
    unlock = answer
    draw(wasWrong ? '密码错误，请重试' : '此 PDF 需要密码')
    panel.part('pdf-password-input').focus()
  }

  function submitPassword(event: Event): void {
    event.preventDefault()
    const field = panel.part<HTMLInputElement>('pdf-password-input')
    const password = field.value
    // The password doesn't stay in the field, so a second attempt starts empty.
    field.value = ''
    if (!password) return
    unlock?.(password)
    // One answer for one question: clearing this also hides the form at the next `draw`.
    unlock = undefined
    hideKeyboard()
    draw('加载中…')
  }

  // Page and zoom are clamped and stored before the first wait, so quick taps add up. Of 4 pages,
  // a wanted 9 gives 4 and a wanted 0 gives 1. Without arguments it draws the current page again.
  async function go(wantedPage = page, wantedZoom = zoom): Promise<void> {
    if (!pdf || signal.aborted) return
    page = Math.max(1, Math.min(pdf.pageCount, wantedPage))
    zoom = Math.max(zooms.least, Math.min(zooms.most, wantedZoom))
    draw('加载中…')
    try {
      // If `show` doesn't report success, the status is left as it is.
      if (await pdf.show(page, zoom)) draw('')
    } catch {
      draw('PDF 页面加载失败')
      toast('PDF 页面加载失败，请重新打开文档')
    }
  }

  // A keyboard changes the height alone: drawing again for it would take the number that is being typed.
  let [width, resized] = [innerWidth, undefined as ReturnType<typeof setTimeout> | undefined]
  const refit = () => {
    if (innerWidth === width) return
    width = innerWidth
    clearTimeout(resized)
    // Waits until the width has been still for 150 ms. The timer may outlive the reader, but `go`
    // returns at once when the signal is aborted.
    resized = setTimeout(() => go(), 150)
  }
  addEventListener('resize', refit, { signal })

  draw('加载中…')
  panel.part('pdf-back').focus()
  try {
    const [{ openPdf }, bytes] = await panel.reply(
      Promise.all([loadPdfLibrary(), decodeDocument(data.base64, signal)]),
    )
    pdf = await panel.reply(openPdf(bytes, panel.part('pdf-content'), askPassword, signal))
  } catch {
    // A document that fails while it asks for a password must not leave the form standing.
    unlock = undefined
    draw('PDF 无法打开，文件可能已损坏或格式不支持')
  }
  // After a failure `pdf` is still undefined, so this returns without drawing over the message.
  await go()
}

/** Without a count the document is not there yet. */
function footerView(count = 0, page: number, zoom: number, go: (page: number, zoom?: number) => void) {
  // An empty field parses to NaN and 0 is falsy, so both give page 1; -2 is passed on, and `go`
  // clamps it.
  const typed = (event: Event) => go(Number.parseInt((event.target as HTMLInputElement).value, 10) || 1)
  const off = !count
  // `live` compares with what the field really holds: 99 typed on page 4 of 4 goes back to 4,
  // though `page` hasn't changed.
  return html`<footer class="reader-foot">
    ${iconButton({
      id: 'pdf-prev',
      icon: 'chevron-left',
      title: '上一页',
      disabled: page <= 1,
      click: () => go(page - 1),
    })}
    <label class="pdf-place">
      <input id="pdf-page" type="number" inputmode="numeric" aria-label="页码" min="1" max=${count || 1}
        .value=${live(String(page))} ?disabled=${off} @change=${typed}>
      <span id="pdf-page-count">${off ? '' : `/ ${count}`}</span>
    </label>
    ${iconButton({
      id: 'pdf-next',
      icon: 'chevron-right',
      title: '下一页',
      disabled: page >= count,
      click: () => go(page + 1),
    })}
    ${iconButton({
      id: 'pdf-zoom-out',
      icon: 'zoom-out',
      title: '缩小',
      disabled: off || zoom <= zooms.least,
      click: () => go(page, zoom - zooms.step),
    })}
    <span id="pdf-zoom-value">${Math.round(zoom * 100)}%</span>
    ${iconButton({
      id: 'pdf-zoom-in',
      icon: 'zoom-in',
      title: '放大',
      disabled: off || zoom >= zooms.most,
      click: () => go(page, zoom + zooms.step),
    })}
    ${iconButton({
      id: 'pdf-fit',
      icon: 'move-horizontal',
      title: '适合宽度',
      disabled: off,
      click: () => go(page, 1),
    })}
  </footer>`
}
