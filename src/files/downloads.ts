/*
 * Lists the downloads that the native side runs, and cancels, opens or locates them through its
 * bridge. The task page is handed `downloadTasks` to read the list and `taskView` to draw a card.
 * A completed task leads on to `showDownloadedFile`, whose last button leads back to the list. No
 * task is stored here: the native list is read anew, and a card's own actions end with `refresh`,
 * so that their outcome shows.
 */
import './files.css'
import { html, nothing } from 'lit-html'
import { showTaskPage } from '../conversation/attachments/background-uploads'
import { statusIcon } from '../conversation/session-events'
import { listOf } from '../shell/border'
import type { DownloadTask } from '../shell/bridge'
import { errorText } from '../shell/errors'
import { whileBusy } from '../shell/frame/busy'
import { openPage } from '../shell/frame/dialog'
import { toast } from '../shell/frame/notices'
import { actionRow, commandButton, emptyState, iconButton, note } from '../shell/frame/parts'
import { bridgeList } from '../shell/host'
import { copyText } from '../shell/text'
import { nativeCall } from '../shell/transport'
import { downloadFolder } from './browser/project-files'

const atWork = ['queued', 'downloading', 'cancelling']

/** Follows the native part's downloads. Its notification names the one that has ended. */
export function showGlobalDownloads(completedId = ''): void {
  showTaskPage({
    tab: 'downloads',
    listId: 'global-download-list',
    read: downloadTasks,
    unreadable: '暂时读不到后台下载任务，正在重试',
    empty: emptyState('download', '暂无后台下载任务'),
    card: taskView,
    // Without the native method the `&&` ends the work early, and no call goes out.
    clear: async () => globalThis.Native?.clearGlobalDownloads && nativeCall('clearGlobalDownloads'),
  })
  if (!completedId) return
  // The task is looked up afresh, since the id comes from a notification and its record may be
  // gone by now.
  const task = bridgeList('globalDownloads').find(({ id }) => id === completedId)
  if (task?.status === 'completed') showDownloadedFile(task)
  else toast('下载记录已清理，可打开系统下载目录查看')
}

/** Newest first. */
function downloadTasks(): DownloadTask[] {
  // A missing bridge counts as an empty list, but malformed JSON throws to the caller.
  const tasks: DownloadTask[] = listOf(JSON.parse(globalThis.Native?.globalDownloads?.() ?? '[]'))
  // Entries that are null or lack an id are dropped. `filter` has made a new array, so reversing
  // in place touches nothing else.
  return tasks.filter(task => task?.id).reverse()
}

function taskView(task: DownloadTask, refresh: () => void) {
  const { id, name, server, detail, status, percent } = task
  const running = atWork.includes(status)
  const completed = status === 'completed'
  const act = (work: () => Promise<unknown>) => async (event: Event) => {
    // `currentTarget` is read before anything is awaited, as the browser clears it after the
    // dispatch. The `catch` turns a failure into a toast, so `refresh` runs either way.
    await whileBusy(event.currentTarget, work).catch(error => toast(errorText(error)))
    refresh()
  }
  const cancel = act(() => nativeCall('cancelGlobalDownload', id))
  const locate = act(() => openCompletedDownload(id, true))
  // What is neither at work nor completed gets the failed icon, a cancelled task included.
  const main = html`${statusIcon(running ? 'running' : completed ? status : 'failed')}
    <span class="words"><b class="cut">${name}</b><small class="cut">${server}</small></span>`
  // `nothing` removes the attribute, which makes the bar indeterminate while the percentage is
  // unknown. A percent of 42 stays 42, and one that is not a number becomes 0.
  const share = percent === undefined || percent === null ? nothing : Number(percent) || 0

  return html`<article class="sheet card download-task">
    <header>
      ${
        completed
          ? html`<button class="download-main" type="button" title="打开下载文件操作"
              @click=${() => showDownloadedFile(task)}>${main}</button>
            ${iconButton({ icon: 'folder-open', title: '打开所在位置', click: locate })}`
          : html`<div class="download-main">${main}</div>`
      }
      ${
        running
          ? iconButton({
              icon: 'x',
              title: '取消此下载任务',
              ends: true,
              disabled: status === 'cancelling',
              click: cancel,
            })
          : nothing
      }
    </header>
    ${note(detail)}
    ${running ? html`<progress max="100" value=${share} aria-label="下载进度"></progress>` : nothing}
  </article>`
}

function showDownloadedFile({ id, name, savedName, detail }: DownloadTask): void {
  const page = openPage('download-file', '下载已完成')
  const saved = savedName || name
  // Both outcomes draw the page again: success clears the message of an earlier attempt, failure
  // puts its own there.
  const open = (location: boolean) => (event: Event) =>
    whileBusy(event.currentTarget, () => openCompletedDownload(id, location)).then(
      () => draw(''),
      error => draw(errorText(error)),
    )

  function draw(status: string): void {
    page.draw(html`<div class="facts">
        <p class="file-address">${saved}</p>
        <p class="note">${detail || downloadFolder}</p>
      </div>
      <div class="sheet file-options">
        ${actionRow({ icon: 'file', text: '打开文件', click: open(false) })}
        ${actionRow({ icon: 'folder-open', text: '打开所在位置', click: open(true) })}
        ${actionRow({ icon: 'copy', text: '复制保存路径', click: () => copyText(`${downloadFolder}/${saved}`) })}
      </div>
      <p class="file-status bad" role="status">${status}</p>
      ${commandButton({ text: '返回下载记录', click: () => showGlobalDownloads() })}`)
  }
  draw('')
}

/** With `location` it opens the file's folder. */
async function openCompletedDownload(id: string, location: boolean): Promise<void> {
  // Thrown inside an async function, this arrives as a rejection, which a card shows as a toast
  // and the file's page as its status.
  if (!globalThis.Native?.openDownloadedFile) throw new Error('请更新 App 后打开下载文件')
  await nativeCall('openDownloadedFile', id, location)
}
