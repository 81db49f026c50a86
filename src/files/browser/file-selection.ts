/*
 * Keeps the set of files picked in a listing and draws the bar that shares or downloads them. The
 * selection is undefined while nobody is selecting and a set, even an empty one, while somebody
 * is; the bar takes its form from that. Changes made here go through select, which puts a new set
 * in place and redraws.
 */
import { html } from 'lit-html'
import { errorText, isCancelled } from '../../shell/errors'
import { whileBusy } from '../../shell/frame/busy'
import { toast } from '../../shell/frame/notices'
import { commandButton, iconButton } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { desktopClient } from '../../shell/host'
import type { FileBrowser } from './browser-state'
import { downloadFolder, downloadProjectFiles, type FileEntry, shareProjectFiles } from './project-files'

const mostSelected = 100

/** Adds a file to the selection or takes it out. The first one begins the selecting. */
export function toggleFileSelection(browser: FileBrowser, { kind, path }: FileEntry): void {
  if (kind !== 'file' || !browser.project) return
  const selection = new Set(browser.selection)
  // delete returns false for a path that wasn't in the set, which is then added. Taking out the
  // last file leaves an empty set, so selecting goes on.
  if (!selection.delete(path)) selection.add(path)
  // The limit is tested on the copy: a 101st file is refused and the browser keeps its 100.
  if (selection.size > mostSelected) toast('单次最多选择 100 个文件')
  else select(browser, selection)
}

export function selectionBar(browser: FileBrowser) {
  const { project, selection } = browser
  if (!project) return html`<p class="file-selection note">临时访问 · 只读</p>`
  if (!selection) {
    const begin = () => select(browser, new Set())
    const downloads = () => hooks.showGlobalDownloads?.()
    return html`<div class="file-selection">
      ${commandButton({ text: '多选文件', icon: 'list-checks', small: true, click: begin })}
      ${commandButton({ text: '后台下载任务', icon: 'download', small: true, click: downloads })}
    </div>`
  }

  const disabled = !selection.size
  const selectLoaded = () => {
    const files = browser.entries.filter(({ kind }) => kind === 'file').slice(0, mostSelected)
    select(browser, new Set(files.map(({ path }) => path)))
  }
  // currentTarget is read at once, since the browser clears it after the event. Cancelling stays
  // silent; other errors become a toast.
  const busy = (work: typeof share) => (event: Event) =>
    whileBusy(event.currentTarget, () => work(browser, project)).catch(
      error => isCancelled(error) || toast(errorText(error)),
    )
  return html`<div class="file-selection toolbar">
    <b role="status">已选 ${selection.size} 项</b>
    ${iconButton({ icon: 'check-check', title: '选择已加载文件', click: selectLoaded })}
    ${iconButton({ icon: 'share-2', title: '分享所选文件', disabled, click: busy(share) })}
    ${iconButton({ icon: 'download', title: '下载所选文件', disabled, click: busy(download) })}
    ${iconButton({ icon: 'x', title: '取消多选', click: () => select(browser, undefined) })}
  </div>`
}

function select(browser: FileBrowser, selection: Set<string> | undefined): void {
  browser.selection = selection
  browser.redraw()
}

async function share({ selection = new Set() }: FileBrowser, project: string): Promise<void> {
  if (!globalThis.Native?.shareProjectFiles) return toast('当前客户端不支持系统文件分享')
  toast('正在准备分享文件…')
  await shareProjectFiles(project, [...selection])
}

async function download(browser: FileBrowser, project: string): Promise<void> {
  if (!globalThis.Native?.downloadProjectFiles) return toast('当前客户端不支持文件下载')
  const { selection = new Set() } = browser
  const { count, errors } = await downloadProjectFiles(project, [...selection])
  // Files may be ticked while the download runs. Sets are replaced rather than changed, so the one
  // from the start still tells them apart: with a and b sent and c added meanwhile, only c stays
  // selected. Files that failed leave the selection as well.
  const since = [...(browser.selection ?? [])].filter(path => !selection.has(path))
  select(browser, since.length ? new Set(since) : undefined)
  const failed = errors.length ? `，${errors.length} 个失败` : ''
  toast(
    desktopClient
      ? `已下载 ${count} 个文件${failed}`
      : `已加入 ${count} 个后台下载任务 · ${downloadFolder}${failed}`,
  )
}
