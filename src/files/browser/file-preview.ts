/*
 * Reads one file from the host and passes the reply to whatever can show it: a PDF, rich document
 * or text reader, the gallery, or a plain page with the size and transfer buttons. The name
 * decides before the read whether viewer bytes are asked for and whether a gallery frame stands at
 * once; the reply then decides where the file goes. Loading state, failure and fallback share one
 * page with the gallery, so a gallery must be ended before another draws there. Retries and steps
 * to a neighbour run through openFile again with the same browser and way back.
 */
import { html, nothing } from 'lit-html'
import { errorText, isCancelled } from '../../shell/errors'
import { openPage, type Page } from '../../shell/frame/dialog'
import { icon } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import { commandButton, failureBanner, loadingState } from '../../shell/frame/parts'
import { desktopClient } from '../../shell/host'
import type { DocumentPayload } from '../../shell/types'
import { fileSize } from '../file-size'
import { openPdfReader } from '../readers/pdf-reader'
import { openRichDocument } from '../readers/rich-reader'
import { openTextDocument } from '../text/text-reader'
import { textSave } from '../text/text-save'
import { type FileBrowser, reviseEntry } from './browser-state'
import { joinPath } from './file-links'
import { showGallery } from './gallery'
import {
  downloadFolder,
  downloadProjectFiles,
  type FileEntry,
  imageName,
  readFile,
  saveProjectFile,
  shareProjectFiles,
} from './project-files'

/** Brings the listing back, as it was or with this folder. */
type ToListing = (folder?: string) => void

const previewName = /\.(pdf|docx|pptx|xlsx|xlsm|xls|step|stp|iges|igs|brep|stl|obj)$/i

/** Reads a file and sends it where it can be shown. */
export async function openFile(browser: FileBrowser, entry: FileEntry, toListing: ToListing): Promise<void> {
  const page = openPage('file-preview', entry.name)
  // A linked file has no listing behind it: without this function the back button isn't drawn and
  // the readers get no onClose.
  const back = browser.linked ? undefined : () => toListing()
  const open = (other: FileEntry) => void openFile(browser, other, toListing)
  const preview = previewName.test(entry.name)
  // Kept as a function because the rich reader and the text save take it too; each call reads the
  // file anew. The entry's name replaces any name in the reply.
  const read = async () => ({ ...(await readFile(browser, entry.path, preview)), name: entry.name })

  // The gallery's frame stands from the start: the dialog keeps its size from one picture to the next.
  let gallery = imageName(entry.name) ? showGallery(page, browser, entry, { open, back }) : undefined
  if (!gallery) page.draw(loadingState('加载中…', 1))

  let file: DocumentPayload
  try {
    file = await page.reply(read())
  } catch (error) {
    // Ending comes first: a search for the next picture may still be running, and its next draw
    // would paint the gallery over the failure.
    gallery?.end()
    page.draw(html`${failureBanner(errorText(error), () => open(entry))}${backButton(back)}`)
    return
  }

  reviseEntry(browser, entry.path, file)
  // The reply outranks the entry here, so a path that proves to be a folder opens as a listing. A
  // name ending in .pdf whose reply has another format falls through to the rich reader.
  if (file.kind === 'directory') toListing(entry.path)
  else if (preview && file.format === 'pdf') await openPdfReader(file, { onClose: back })
  else if (preview) await openRichDocument(file, read, { onClose: back })
  else if (file.kind === 'text') openText(browser, entry, file, read, back)
  else if (file.kind === 'image' && file.dataUrl?.startsWith('data:image/')) {
    // The name may not have looked like a picture: "logo.bmp" gets no frame before the read, but
    // its image data still earns one now.
    gallery ??= showGallery(page, browser, entry, { open, back })
    gallery.show(file.dataUrl)
  } else {
    gallery?.end()
    showWithoutPreview(page, browser, { ...entry, size: file.size ?? entry.size }, file.truncated, back)
  }
}

function openText(
  browser: FileBrowser,
  { path }: FileEntry,
  file: DocumentPayload,
  read: () => Promise<DocumentPayload>,
  onClose?: () => void,
) {
  const { project, root } = browser
  // A temporary root gets no save callback, and its path is made absolute: "/var/log" and
  // "error.log" give "/var/log/error.log".
  if (!project) return openTextDocument({ ...file, path: joinPath(root, path) }, { onClose })
  const post = textSave(
    (content, revision) => saveProjectFile(project, file.path ?? path, content, revision),
    read,
  )
  // A failed post throws before reviseEntry runs, so the browser's entry changes only after a
  // successful save.
  const save = async (content: string, revision: string) => {
    const saved = await post(content, revision)
    reviseEntry(browser, path, saved)
    return saved
  }
  openTextDocument({ ...file, path: file.path ?? path, projectId: project }, { save, onClose })
}

/** What can't be shown can still be taken along. */
function showWithoutPreview(
  page: Page,
  { project }: FileBrowser,
  { name, path, size }: FileEntry,
  truncated: boolean | undefined,
  back: (() => void) | undefined,
): void {
  const destination = desktopClient ? '选择文件夹下载文件' : `下载到 ${downloadFolder}`
  // Holds the actions whose buttons are disabled. Buttons read it while drawing, so it has to
  // change before draw is called, not after.
  const pressed = new Set<'share' | 'download'>()

  async function share(project: string): Promise<void> {
    draw('正在准备分享…')
    await shareProjectFiles(project, [path])
    pressed.delete('share')
    draw('已打开系统分享')
  }

  /** Its button stays disabled after a success. */
  async function download(project: string): Promise<void> {
    draw(desktopClient ? '正在选择保存文件夹…' : '正在加入后台下载…')
    const { errors } = await downloadProjectFiles(project, [path])
    // Even a reported error has to throw, because only the catch in press enables the button
    // again.
    if (errors.length) throw new Error(errors[0])
    draw(desktopClient ? '文件已下载' : `已加入后台下载 · ${downloadFolder}`)
  }

  async function press(action: 'share' | 'download', project: string): Promise<void> {
    // The action is half of the native method's name, so renaming 'share' or 'download' breaks
    // this lookup. Returning before the add leaves the button enabled.
    if (!globalThis.Native?.[`${action}ProjectFiles`]) return toast('当前客户端不支持文件下载和分享')
    pressed.add(action)
    try {
      await { share, download }[action](project)
    } catch (error) {
      pressed.delete(action)
      draw(isCancelled(error) ? destination : errorText(error))
    }
  }

  const transferButtons = (project: string) => [
    commandButton({
      text: '分享文件',
      icon: 'share-2',
      disabled: pressed.has('share'),
      click: () => press('share', project),
    }),
    commandButton({
      text: '下载文件',
      icon: 'download',
      primary: true,
      disabled: pressed.has('download'),
      click: () => press('download', project),
    }),
  ]

  function draw(status: string): void {
    // A truncated "photo.png" is named as too large, while a truncated "data.zip" still counts as
    // a type without preview.
    const tooLarge = truncated && imageName(name)
    page.draw(html`<div class="empty no-preview">
        ${icon(tooLarge ? 'image' : 'file')}
        <b>${tooLarge ? '图片超过预览上限' : '此文件类型暂不支持预览'}</b>
        <span class="mono">${fileSize(size)}</span>
        <p id="file-transfer-status" role="status">${status}</p>
      </div>
      <div class="button-pairs file-actions">${project ? transferButtons(project) : nothing}${backButton(back)}</div>`)
  }

  draw(project ? destination : '')
}

const backButton = (back: (() => void) | undefined) =>
  back ? commandButton({ text: '返回目录', name: 'wide', click: back }) : nothing
