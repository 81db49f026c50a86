/*
 * Shows the folders of a project as a page of rows, and opens single files from a row or from a
 * link in a conversation. The `FileBrowser` object carries path, entries and selection from view
 * to view, while each call of `showListing` keeps its own loading state and draws from both.
 * Opening a file hands over a callback that shows the same browser again, so that its entries need
 * no new read. A browser made for a link holds just the linked file, until a folder is entered and
 * it becomes an ordinary listing.
 */
import './browser.css'
import { html, nothing } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { errorText } from '../../shell/errors'
import { openPage } from '../../shell/frame/dialog'
import { $ } from '../../shell/frame/elements'
import { inBlocks } from '../../shell/frame/gradually'
import { type IconName, icon } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import { emptyState, failureBanner, iconButton, loadingState, loadMoreButton } from '../../shell/frame/parts'
import { startHold } from '../../shell/frame/touch/hold'
import { store } from '../../shell/store'
import { fileSize } from '../file-size'
import { addPage, type FileBrowser, newBrowser, readNextPage } from './browser-state'
import { type LinkedFile, resolveFileLink, withoutLine } from './file-links'
import { openFile } from './file-preview'
import { selectionBar, toggleFileSelection } from './file-selection'
import { type FileEntry, imageName } from './project-files'

const temporaryName = '临时目录'
/**
 * A row that changes has its whole block rendered again: 100 entries make four blocks, and a tick
 * costs 25 rows.
 */
const rowsInABlock = 25

/** Lists the files of the open session's project. */
export function openProjectFiles(): void {
  const project = projectOf(store.current?.project_id ?? store.selectedProject)
  // The empty string is the project's root. It must be passed, since without a folder nothing
  // would be loaded.
  if (project) showListing(newBrowser({ project: project.id, name: project.name, root: project.path }), '')
  else toast(store.projects.length ? '当前项目不可用' : '请先添加项目')
}

/** Opens the file that a link names: in its project, or only to be read where it lies outside. */
export function openConversationFile(link: string, writer?: string): void {
  const href = withoutLine(link)
  const project = projectOf(sessionOfLink(writer)?.project_id)
  const guest = globalThis.VantleShare
  if (guest && !guest.capabilities.file_resources) {
    toast('此共享未开放查看链接文件，请由主机端在共享管理中开启')
    return
  }
  // A link that cannot be resolved throws. The reader gets the reason as a toast, and no page
  // opens.
  let linked: LinkedFile
  try {
    linked = resolveFileLink(href, project?.path)
  } catch (error) {
    toast(errorText(error))
    return
  }
  const { root, temporary, parts } = linked
  // The parts `src`, `a.ts` give the name `a.ts`, the path `src/a.ts` and, for the browser below,
  // the folder `src`. The browser has no `project` if the file lies outside one, which changes its
  // titles and rules out selection by a long press.
  const entry: FileEntry = { name: parts.at(-1) ?? root, path: parts.join('/'), kind: 'file' }
  const browser = newBrowser({
    ...(project && !temporary ? { project: project.id, name: project.name } : { name: temporaryName }),
    root,
    path: parts.slice(0, -1).join('/'),
    entries: [entry],
    linked: true,
    sharedHref: guest && href,
  })
  open(browser, entry)
}

/** The session behind a group chat has nothing to do with it: its project may have another file of that name. */
function sessionOfLink(writer?: string) {
  // A named writer counts even if another session is open. If that session is unknown, the link
  // has no project, rather than the open session's.
  if (writer) return store.sessions.find(({ id }) => id === writer)
  return document.body.classList.contains('group-chat-open') ? undefined : store.current
}

const projectOf = (id: string | undefined) => store.projects.find(project => project.id === id)

/**
 * On the way back the list is drawn first, then the file's row gets the focus. If a folder has to
 * be loaded, its rows are not there yet and nothing is focused. `CSS.escape` lets names with
 * quotes or backslashes stand in the selector, and `preventScroll` keeps the list where it was put
 * back.
 */
function open(browser: FileBrowser, entry: FileEntry): void {
  void openFile(browser, entry, folder => {
    showListing(browser, folder)
    const name = $('modal-body').querySelector(`.file-row [title="${CSS.escape(entry.name)}"]`)
    name?.closest('button')?.focus({ preventScroll: true })
  })
}

/** Loads a folder, or without one shows what is loaded, at the row at which it was left. */
function showListing(browser: FileBrowser, folder?: string): void {
  const page = openPage('files', browser.project ? '项目目录' : temporaryName)
  // These belong to this showing of the page, not to the browser: a page shown again starts
  // without an old failure or a load in progress.
  let loads = 0
  let loading = false
  let failure = ''

  // Also serves to refresh. The entries must be emptied before the load, because their number is
  // the offset of the next read, and rows of the former folder would stand under the new path.
  function enter(path: string): void {
    // Whoever has come to a folder by a link has a listing to return to from now on.
    Object.assign(browser, { path, entries: [], hasMore: false, selection: undefined, linked: false })
    page.moveTo('', { top: true })
    void loadPage()
    showLastCrumb()
  }

  // Serves the first page, further pages and the retry alike: with 100 entries loaded it asks for
  // what follows the 100th. A failure leaves the entries alone, so a retry goes on from the same
  // offset.
  async function loadPage(): Promise<void> {
    // Only the newest load may change the page. If folder A starts load 1 and folder B load 2, A's
    // answer finds `loads` at 2 and is dropped; so is an answer that comes after the page has
    // closed.
    const own = ++loads
    const isCurrent = () => own === loads && !page.signal.aborted
    loading = true
    failure = ''
    draw()
    try {
      const listing = await readNextPage(browser)
      if (isCurrent()) addPage(browser, listing)
    } catch (error) {
      if (isCurrent()) failure = errorText(error)
    }
    // An overtaken load must leave `loading` alone, for it now speaks of the newer one.
    if (!isCurrent()) return
    loading = false
    draw()
  }

  function pick(entry: FileEntry): void {
    if (browser.selection) toggleFileSelection(browser, entry)
    else if (entry.kind === 'directory') enter(entry.path)
    else open(browser, entry)
  }

  function draw(): void {
    page.draw(html`${toolbarView(browser, enter)}
      <div class="file-place">${crumbsView(browser, enter)}${selectionBar(browser)}</div>
      <div id="file-list" @contextmenu=${(event: Event) => event.preventDefault()}>
        ${rowsView(browser, pick)}
      </div>
      ${listEnd()}`)
  }

  function listEnd() {
    if (loading) return loadingState('加载中…', browser.entries.length ? 1 : 3)
    // Comes before `hasMore`, which is still true after a later page has failed: the retry then
    // takes the place of the button for more.
    if (failure) return failureBanner(failure, loadPage)
    if (browser.hasMore) return loadMoreButton({ click: loadPage })
    return browser.entries.length ? nothing : emptyState('folder-open', '空目录')
  }

  // In a path wider than the bar, this brings the innermost folder into view.
  function showLastCrumb(): void {
    const crumbs = page.part('file-crumbs')
    crumbs.scrollLeft = crumbs.scrollWidth
  }

  // Lets code that holds only the browser draw this page. `pick` relies on it, as it does not draw
  // after a tick.
  browser.redraw = draw
  // Compared with `undefined`, because the root's path is empty and would count as no folder.
  if (folder === undefined) draw()
  else enter(folder)
  showLastCrumb()
}

function toolbarView(browser: FileBrowser, enter: (path: string) => void) {
  const { name, root, path, hidden } = browser
  // From `a/b` this leads to `a`, and from `a` to the empty path of the root, where the button is
  // disabled.
  const up = () => enter(path.split('/').slice(0, -1).join('/'))
  const switchHidden = () => {
    // Set before `enter`, whose read takes the flag from the browser. The listing starts over, as
    // an offset counted without hidden files does not fit one with them.
    browser.hidden = !hidden
    enter(path)
  }
  return html`<div class="toolbar">
    <span class="project-option-label file-root" data-full-path=${root}>
      <span class="project-option-name cut">${name}</span>
      <span class="project-option-path cut">${root}</span>
    </span>
    ${iconButton({ icon: 'arrow-up', title: '上级目录', disabled: !path, click: up })}
    ${iconButton({ icon: hidden ? 'eye' : 'eye-off', title: '显示隐藏文件', pressed: hidden, click: switchHidden })}
    ${iconButton({ icon: 'refresh-cw', title: '刷新', click: () => enter(path) })}
  </div>`
}

function crumbsView({ project, path }: FileBrowser, enter: (path: string) => void) {
  // The root's empty path splits into one empty string, which the filter removes.
  const segments = path.split('/').filter(Boolean)
  // The root's crumb comes first, so a crumb's index is also the number of segments it keeps: in
  // `a/b/c`, `b` has index 2 and leads to `a/b`.
  const crumbs = [project ? '项目' : temporaryName, ...segments].map(
    (name, depth) => html`${depth ? html`<span aria-hidden="true">/</span>` : nothing}<button type="button"
      aria-current=${depth === segments.length ? 'page' : nothing}
      @click=${() => enter(segments.slice(0, depth).join('/'))}>${name}</button>`,
  )
  return html`<nav id="file-crumbs" aria-label="目录路径">${crumbs}</nav>`
}

/** Of a thousand rows a tick changes one, and the browser lays out only the blocks in view. */
function rowsView(browser: FileBrowser, pick: (entry: FileEntry) => void) {
  const { entries, selection } = browser
  return inBlocks(entries, rowsInABlock).map(own => {
    // `guard` compares the entries and ticks of a block one by one, and calls `rows` only if one
    // differs. Whatever else a row comes to depend on must join these values, or the row would go
    // stale.
    const selected = own.map(({ path }) => selection?.has(path))
    const rows = () => own.map((entry, place) => rowView(browser, entry, selected[place], pick))
    return html`<div class="file-block" style="--rows: ${own.length}">
      ${guard([...own, ...selected], rows)}
    </div>`
  })
}

/** `selected` is absent while nobody selects. */
function rowView(
  browser: FileBrowser,
  entry: FileEntry,
  selected: boolean | undefined,
  pick: (entry: FileEntry) => void,
) {
  const { name, kind, size } = entry
  const isFile = kind === 'file'
  // Only files of a project begin a selection; folders and files outside a project ignore the
  // hold.
  const hold = (event: PointerEvent) =>
    isFile && browser.project && startHold(event, () => toggleFileSelection(browser, entry), { reach: 10 })
  const end =
    kind === 'directory'
      ? icon('chevron-right')
      : html`<span class="note">${kind === 'blocked' ? '不可访问' : fileSize(size)}</span>`
  // An unticked file has `aria-pressed` false, while folders, and files when nobody selects, lack
  // the attribute. Folders are disabled during a selection, since `pick` would tick them instead
  // of entering them.
  return html`<button class="row file-row" type="button"
    aria-pressed=${(isFile ? selected : undefined) ?? nothing}
    ?disabled=${kind === 'blocked' || (!isFile && selected !== undefined)}
    @pointerdown=${hold} @click=${() => pick(entry)}>
    ${icon(symbolOf(entry, selected))}<span class="cut" title=${name}>${name}</span>${end}
  </button>`
}

function symbolOf({ name, kind }: FileEntry, selected: boolean | undefined): IconName {
  if (kind === 'file' && selected !== undefined) return selected ? 'circle-check' : 'circle'
  // Asked before the name, so that a folder called `a.png` keeps its folder icon.
  if (kind === 'directory') return 'folder'
  if (imageName(name)) return 'image'
  return kind === 'blocked' ? 'lock' : 'file-code'
}
