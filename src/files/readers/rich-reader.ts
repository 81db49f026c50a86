/*
 * Shows office files and 3D models in one panel, while a separate viewer for the kind of file
 * fills its content. `openRichDocument` draws the frame first, waits in `converted` while the host
 * works on the file, and then lets `show` choose the viewer. The `RichView` it hands over is the
 * link back: a viewer reports status, toolbar, pages or model through `update`, which merges them
 * into `frame` and draws again. The panel's signal runs through the steps and stops them when the
 * document closes.
 */
import { html, nothing } from 'lit-html'
import { iconButton } from '../../shell/frame/parts'
import { provide } from '../../shell/hooks'
import { pause } from '../../shell/pause'
import { failureStatus, waitsForUser } from '../../shell/transport'
import type { DocumentPayload, ReaderOptions } from '../../shell/types'
import type { RichFrame, RichView } from '../viewers/rich-view'
import { decodeDocument } from './decode'
import { openPanel, readerHead } from './panel'
import { viewerCode } from './viewer-code'

/**
 * The viewers are separate imports, so opening a file loads the code for its own kind.
 */
const wordViewer = viewerCode(() => import('../viewers/word'))
const slideViewer = viewerCode(() => import('../viewers/slides'))
const sheetViewer = viewerCode(() => import('../viewers/sheet'))
const modelViewer = viewerCode(() => import('../viewers/model'))

type Refresh = () => Promise<DocumentPayload>

const parsing = '正在解析文件…'

/** Shows a Word document, slides, a workbook or a model. `refresh` asks again while the host converts it. */
export async function openRichDocument(
  data: DocumentPayload,
  refresh?: Refresh,
  options?: ReaderOptions,
): Promise<void> {
  const panel = openPanel('rich-reader', options)
  provide({ closeRichDocument: panel.close })
  // What surrounds the content is drawn from this one object.
  const frame: RichFrame = { status: parsing }
  let wire = false

  function draw(): void {
    const { status, layout = '', toolbar, pages, model } = frame
    // The model is switched first; drawing again then sets the button's pressed state.
    const switchWire = () => {
      wire = !wire
      model?.wire(wire)
      draw()
    }
    const modelButtons = model && [
      iconButton({ id: 'rich-fit', icon: 'scan', title: '重置视角', click: model.fit }),
      iconButton({ id: 'rich-wire', icon: 'grid-3x3', title: '线框模式', pressed: wire, click: switchWire }),
    ]
    // `#rich-content` has no binding inside, so what a viewer puts there outlasts the redrawing.
    panel.draw(html`${readerHead('rich', data.name ?? '', panel.close, modelButtons)}
      ${toolbar}
      <div id="rich-content" class="reader-area ${layout}" tabindex="0"></div>
      <div class="reader-notice"><p id="rich-status" role="status">${status}</p></div>
      ${pages ? pagesView(pages) : nothing}`)
  }

  // The elements must exist before `panel.part` can find them for the focus and the view.
  draw()
  panel.part('rich-back').focus()
  const view: RichView = {
    name: data.name,
    signal: panel.signal,
    content: panel.part('rich-content'),
    // Merging keeps what isn't named: a change of `status` alone leaves toolbar and pages
    // standing. To remove one, a viewer must pass it as undefined.
    update(changes) {
      Object.assign(frame, changes)
      draw()
    },
  }
  try {
    await show(view, await converted(view, data, refresh))
  } catch (error) {
    // Errors are shown by their own message. After a close this draws nothing, as the panel
    // ignores an aborted document.
    view.update({ status: (error as Error | undefined)?.message || '文件无法预览' })
  }
}

/** Waits for the host, if it is at work on the file. */
async function converted(view: RichView, first: DocumentPayload, refresh?: Refresh) {
  let data = first
  // A payload without `conversion` passes straight through, as does one that is ready.
  while (data.conversion && data.conversion !== 'ready') {
    // Without `refresh` the state could not change, and the loop would not end.
    if (!refresh) throw new Error('请重新打开模型以检查转换进度')
    const waits = data.conversion === 'queued'
    view.update({ status: `${waits ? '等待主机转换模型' : '主机正在转换模型'}，关闭后仍会继续…` })
    await pause(2_000, view.signal)
    try {
      data = await refresh()
    } catch (error) {
      // When the error is swallowed, `data` keeps its earlier state, so the loop pauses and asks
      // again.
      if (failureStatus(error) || waitsForUser(error)) throw error // else the host is at work, only out of reach
    }
  }
  view.update({ status: parsing })
  return data
}

async function show(view: RichView, { format = '', base64, model }: DocumentPayload): Promise<void> {
  /** The viewer's code comes while the bytes are decoded. */
  async function withBytes<M>(viewer: () => Promise<M>) {
    const both = await Promise.all([viewer(), decodeDocument(base64, view.signal)])
    // The viewer's code may arrive after the close; this keeps a viewer from starting on a
    // document that is gone.
    view.signal.throwIfAborted()
    return both
  }

  // `refresh` isn't given the signal, so its answer too can come after the close.
  view.signal.throwIfAborted()
  // Meshes from the host are ready to draw, so there are no bytes to decode.
  if (model) return (await modelViewer()).showMeshes(view, model)
  if (format === 'docx') {
    const [{ showWordDocument }, bytes] = await withBytes(wordViewer)
    return showWordDocument(view, bytes)
  }
  if (format === 'pptx') {
    const [{ showSlides }, bytes] = await withBytes(slideViewer)
    return showSlides(view, bytes)
  }
  // Matches xls, xlsx and xlsm; xlsb does not match and falls through.
  if (/^xls[xm]?$/.test(format)) {
    const [{ showWorkbook }, bytes] = await withBytes(sheetViewer)
    return showWorkbook(view, bytes)
  }
  // Any format left over is tried as a model file, and the viewer is told which it is.
  const [{ showModelFile }, bytes] = await withBytes(modelViewer)
  return showModelFile(view, bytes, format)
}

/**
 * The viewer owns the position: it supplies the text and both ends, and `turn` gets just the
 * direction, -1 or 1.
 */
function pagesView({ text, first, last, turn }: NonNullable<RichFrame['pages']>) {
  return html`<footer id="rich-pages" class="reader-foot">
    ${iconButton({
      id: 'rich-prev',
      icon: 'chevron-left',
      title: '上一页',
      disabled: first,
      click: () => turn(-1),
    })}
    <span id="rich-page-count">${text}</span>
    ${iconButton({
      id: 'rich-next',
      icon: 'chevron-right',
      title: '下一页',
      disabled: last,
      click: () => turn(1),
    })}
  </footer>`
}
