/*
 * Builds the list page that kinds of background transfers share, and fills it with the uploads.
 * showTaskPage draws the toolbar and a card for each task and repeats this every second, while a
 * TaskList supplies the reading, the cards and the clearing. showGlobalUploads joins the native
 * part's tasks with those in store.uploadTasks. No list is kept between draws: each draw reads it
 * anew, so a card gets a refresh function to call after an action.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { listOf, withoutNulls } from '../../shell/border'
import type { NativeUploadTask } from '../../shell/bridge'
import { errorText } from '../../shell/errors'
import { whileBusy } from '../../shell/frame/busy'
import { openPage } from '../../shell/frame/dialog'
import type { IconName } from '../../shell/frame/icons'
import { icon } from '../../shell/frame/icons'
import { repeatLoad } from '../../shell/frame/loads'
import { toast } from '../../shell/frame/notices'
import { commandButton, emptyState, failureBanner, iconButton, note } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { hooks } from '../../shell/hooks'
import { activeServerProfile } from '../../shell/host'
import { store } from '../../shell/store'
import { nativeCall } from '../../shell/transport'
import { savedPath, statusIcon, timeOfDay } from '../session-events'
import { addAttachment } from './draft-attachments'

type TaskTab = 'server' | 'uploads' | 'downloads' | 'updates'

/**
 * The order here is the order of the buttons. Each name also gives a button its id, such as
 * tasks-uploads, and picks its page in backgroundTaskToolbar.
 */
const taskTabs: { name: TaskTab; symbol: IconName; label: string }[] = [
  { name: 'server', symbol: 'server-cog', label: '服务器' },
  { name: 'uploads', symbol: 'upload', label: '上传' },
  { name: 'downloads', symbol: 'download', label: '下载' },
  { name: 'updates', symbol: 'download-cloud', label: '更新' },
]

/** The head of each page on background work: the other pages, and what clears the list of this one. */
export function backgroundTaskToolbar(
  active: TaskTab,
  clearId: string,
  clear: (event: Event) => void,
): TemplateResult {
  // Pages from elsewhere are reached through optional hooks: a tap does nothing while the hook
  // isn't set.
  const pages: Record<TaskTab, () => unknown> = {
    server: () => hooks.showBackgroundTasks?.(),
    uploads: showGlobalUploads,
    downloads: () => hooks.showGlobalDownloads?.(),
    updates: () => hooks.showAppUpdate?.(),
  }
  // The updates button appears only where the native part offers appUpdateState, so a plain
  // browser doesn't get it.
  const shown = taskTabs.filter(({ name }) => name !== 'updates' || globalThis.Native?.appUpdateState)
  return html`<nav class="toolbar task-toolbar" aria-label="后台任务类型">
    <div class="segmented">${shown.map(
      ({
        name,
        symbol,
        label,
      }) => html`<button id="tasks-${name}" type="button" aria-pressed=${name === active}
        ?disabled=${name === active} @click=${() => pages[name]()}>${icon(symbol)}${label}</button>`,
    )}</div>
    ${iconButton({ id: clearId, icon: 'list-x', title: '清除已结束任务', ends: true, click: clear })}
  </nav>`
}

/**
 * What showTaskPage has to know about one kind of task. The tab also forms ids: 'uploads' gives
 * the page global-uploads and the button uploads-clear.
 */
interface TaskList<Task> {
  tab: 'uploads' | 'downloads'
  listId: string
  /** Throws while the native part's list can't be read. */
  read(): Task[]
  unreadable: string
  empty: unknown
  card(task: Task, refresh: () => void): unknown
  /** Takes away the tasks that have ended. */
  clear(): Promise<unknown>
}

/** A page that follows the native part's transfers, every second while the app is in front. */
export function showTaskPage<Task extends { id: string }>(list: TaskList<Task>): void {
  const page = openPage(`global-${list.tab}`, '后台任务')

  function draw(): void {
    page.draw(html`${backgroundTaskToolbar(list.tab, `${list.tab}-clear`, clear)}
      <div id=${list.listId}>${cards()}</div>`)
  }

  function cards() {
    let tasks: Task[]
    // A failed read is caught here so that the toolbar is still drawn. The next draw, a second
    // later, reads again and replaces the banner if it succeeds.
    try {
      tasks = list.read()
    } catch {
      return failureBanner(list.unreadable, draw)
    }
    if (!tasks.length) return list.empty
    // The id is the key of a card. This is why a task must have one, and why uploadTasks leaves
    // out doubles.
    return repeat(
      tasks,
      task => task.id,
      task => list.card(task, draw),
    )
  }

  async function clear(event: Event): Promise<void> {
    // currentTarget is read before anything is awaited, since the browser resets it once the event
    // is handled. A failure ends as a notice, and the draw follows either way, as part of the list
    // may be gone.
    await whileBusy(event.currentTarget, list.clear).catch(error => toast(errorText(error)))
    draw()
  }

  draw() // a notification may open it before the app counts as in front
  repeatLoad(page.signal, draw, { every: 1_000 })
}

/** Follows the uploads of the native part and of this page. */
export function showGlobalUploads(): void {
  showTaskPage({
    tab: 'uploads',
    listId: 'global-upload-list',
    read: uploadTasks,
    unreadable: '暂时读不到后台上传任务，正在重试',
    empty: emptyState('upload', '暂无后台上传任务'),
    card: taskView,
    async clear() {
      // The native list goes first. If that call fails, the page's own tasks stay too, and clear
      // in showTaskPage shows the error.
      if (globalThis.Native?.clearGlobalUploads) await nativeCall('clearGlobalUploads')
      // A Map allows an entry to be deleted while it is being walked through. Whatever isn't
      // 'running' counts as ended here.
      for (const [key, task] of store.uploadTasks)
        if (task.status !== 'running') store.uploadTasks.delete(key)
    },
  })
}

/** Newest first. What the page has handed over to the native part is listed once. */
function uploadTasks(): NativeUploadTask[] {
  // Without the native part the text is '[]' and only the page's own tasks remain. Unreadable JSON
  // throws, which cards turns into the banner.
  const native = listOf<NativeUploadTask>(
    withoutNulls(JSON.parse(globalThis.Native?.globalUploads?.() ?? '[]')),
  )
  // A page task can be known to the native part under its own id or under its uploadId. One with
  // id 'a' and uploadId 'n7' is dropped as soon as the native list holds either 'a' or 'n7'.
  const known = new Set(native.map(task => task.id))
  const own = [...store.uploadTasks.values()].filter(
    ({ id, uploadId = '' }) => !known.has(id) && !known.has(uploadId),
  )
  // A task without a time counts as 0 and so sorts to the end.
  return [...native, ...own].sort((one, other) => (other.time ?? 0) - (one.time ?? 0))
}

/**
 * The states of a task that hasn't ended. They all get the 'running' symbol and allow a cancel
 * button and a progress bar; another state is shown by its own symbol.
 */
const atWork = ['queued', 'preparing', 'uploading', 'running', 'cancelling']

function taskView(task: NativeUploadTask, refresh: () => void) {
  const { id, status, server, title, time, detail, percent, paths = [] } = task
  const running = atWork.includes(status)
  // The paths in the result take precedence, the absolute one first. The task's own paths serve
  // only while the result has no items at all: an empty list of items yields no paths.
  const saved = task.result?.items?.map(item => item.absolutePath ?? item.path) ?? paths
  // The list is refreshed after a failed cancellation too, so the card shows the state that the
  // task really has.
  const cancel = async (event: Event) => {
    const cancelled = whileBusy(event.currentTarget, () => nativeCall('cancelGlobalUpload', id))
    await cancelled.catch(error => toast(errorText(error)))
    refresh()
  }
  const cancelling = status === 'cancelling'
  const cancelButton = () =>
    iconButton({ icon: 'x', title: '取消此上传任务', ends: true, spinning: cancelling, click: cancel })
  // Compared with undefined, so that a task at 0 percent already has its bar.
  const measured = running && percent !== undefined

  return html`<article class="sheet card upload-task">
    <header>
      ${statusIcon(running ? 'running' : status)}
      <b class="cut">${server || title || '文件上传'}</b>
      ${time ? timeOfDay(time) : nothing}
      ${running && globalThis.Native?.cancelGlobalUpload ? cancelButton() : nothing}
    </header>
    ${note(detail)}
    ${measured ? html`<progress max="100" value=${Number(percent) || 0} aria-label="上传进度"></progress>` : nothing}
    ${saved.filter(path => path !== undefined).map(savedPath)}
    ${attachButton(task, refresh)}
  </article>`
}

/** Files that were sent to the open session can be added to what is being written there. */
function attachButton({ session, profile, target, result }: NativeUploadTask, refresh: () => void) {
  // An item marked directoryOnly lies in a folder of the host and can't join a message;
  // addAttachment would refuse it.
  const files = result?.items?.filter(item => !item.directoryOnly) ?? []
  // The server profile has to match as well as the session, because target is an id on the server
  // that the files were sent to.
  const here = session && profile === activeServerProfile && target === store.current?.id
  if (!here || !target || !files.length) return nothing
  // Compared by path: of three files with one already in the draft, two are added. With none left
  // the button stays but is disabled.
  const missing = files.filter(({ path }) => !store.attachments.some(item => item.path === path))
  const add = () => {
    // The filter is used for its effect: each file is offered to addAttachment in turn and those
    // it accepts are kept. Each call reads the draft anew, so the limit on images also holds
    // within this loop.
    const added = missing.filter(item => addAttachment(target, item))
    if (added.length) toast('已添加到会话草稿') // else the refusal has its own notice
    refresh()
  }
  return commandButton({
    text: '添加到当前会话草稿',
    icon: 'paperclip',
    name: 'upload-attach',
    small: true,
    disabled: !missing.length,
    click: add,
  })
}
