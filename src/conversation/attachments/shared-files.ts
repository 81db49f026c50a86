/*
 * Asks where files shared into the app should go and hands them to the native part for upload.
 * showSharedFiles looks for a pending batch, prevents a second dialog and waits while a message is
 * being sent. destinationDialog keeps the answers in variables of its own, outside the page, so
 * they outlast a visit to the folder picker. Sessions and projects are loaded for the active
 * server; submit checks what stands in the way, upload starts the native task, and follow opens
 * the list of uploads.
 */
import { html, nothing } from 'lit-html'
import type { ServerProfile, SharedFilesBatch } from '../../shell/bridge'
import { errorText, isAbort } from '../../shell/errors'
import { closeModal, openPage, type Page } from '../../shell/frame/dialog'
import { $ } from '../../shell/frame/elements'
import { choiceField, tabs, textField } from '../../shell/frame/fields'
import { icon } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import type { ChoiceOption } from '../../shell/frame/option-picker'
import { commandButton, failureBanner, iconButton } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { activeServerProfile, bridgeRecord } from '../../shell/host'
import { isSending, store } from '../../shell/store'
import { dotted } from '../../shell/text'
import { api, nativeCall } from '../../shell/transport'
import type { ProjectRecord, SessionState } from '../../shell/types'
import { showGlobalUploads } from './background-uploads'
import { pickUploadDirectory } from './upload-directory-picker'

/** Larger files are saved into a folder instead of joining a message. */
const largestAttachment = 12 * 2 ** 20
/** The target that is no project, but any folder of the host. */
const anyFolder = 'directory'
const modes = { session: html`${icon('messages-square')}会话`, folder: html`${icon('folder')}服务器目录` }

/**
 * True while the servers are being asked for. isShown can't prevent a second dialog in that time,
 * as the first isn't open yet.
 */
let opening = false
let retry: ReturnType<typeof setTimeout> | undefined
/**
 * Keeps its value after the dialog has closed, so isShown also looks at what the modal shows now.
 */
let shownBatch = ''

/** Opens the dialog for the pending batch, if there is one. */
export async function showSharedFiles(): Promise<void> {
  const batch = pendingBatch()
  if (opening || !batch || isShown(batch)) return
  // Calls that come during a sending replace each other's timer, so one retry is left at most.
  clearTimeout(retry)
  if (isSending()) {
    // Goes through the hook, which begins with the checks again: by then the batch may be gone or
    // another message on its way.
    retry = setTimeout(() => hooks.receiveSharedFiles?.(), 500)
    return
  }
  opening = true
  try {
    const { profiles } = await nativeCall('profiles', 'list', '{}')
    // Another part of the app may have taken the files meanwhile.
    if (pendingBatch()?.id !== batch.id) return
    shownBatch = batch.id
    destinationDialog(
      batch,
      profiles.filter(profile => profile.paired),
    )
  } finally {
    // Also reached when the call fails or the batch has changed; otherwise no dialog could open
    // any more.
    opening = false
  }
}

function pendingBatch(): SharedFilesBatch | null {
  // The defaults turn a record without these fields into a count of 0, and so into no batch. A
  // busy batch isn't offered either.
  const { id = '', count = 0, busy = false, largest = 0 } = bridgeRecord('pendingSharedFiles')
  return count > 0 && !busy ? { id, count, busy, largest } : null
}

function isShown({ id }: SharedFilesBatch): boolean {
  const { open, dataset } = $<HTMLDialogElement>('modal')
  // The folder picker belongs to the dialog: a further call must not replace it while the user is
  // looking for a folder.
  return open && ['shared-files', 'upload-directory'].includes(dataset.view ?? '') && shownBatch === id
}

function destinationDialog(batch: SharedFilesBatch, profiles: ServerProfile[]): void {
  // Tells whether the active server is among the paired ones. If it isn't, no lists are loaded and
  // the dialog offers only the choice of a server.
  const paired = profiles.some(({ id }) => id === activeServerProfile)
  let page: Page
  let server = paired ? activeServerProfile : ''
  // null means that the lists aren't here yet, which disables the fields and the submit button. An
  // empty list is a real answer.
  let sessions: SessionState[] | null = null
  let projects: ProjectRecord[] = []
  let toSession = true
  // The id of a session or a project, or anyFolder.
  let target = ''
  let path = ''
  /** What the dialog is doing. It takes no other answers meanwhile. */
  let busy = ''
  let listError = ''

  // Also the way back from the folder picker: a new page is opened and drawn from the answers kept
  // so far.
  const show = () => {
    page = openPage('shared-files', '分享文件', { back: dismiss })
    draw()
  }
  /** However the dialog is closed, the files are given up. One that another page replaces comes back later. */
  const dismiss = () => {
    globalThis.Native?.dismissSharedFiles?.(batch.id)
    closeModal()
  }

  const loadLists = async () => {
    listError = ''
    draw()
    try {
      // Both lists are needed, so if one request fails the banner takes the place of the fields,
      // and its action asks for both again.
      const lists = Promise.all([api<SessionState[]>('/sessions'), api<ProjectRecord[]>('/projects')])
      const [allSessions, allProjects] = await page.reply(lists)
      // Sessions that are archived or being deleted aren't offered as a destination.
      sessions = allSessions.filter(({ status }) => status !== 'archived' && status !== 'deleting')
      projects = allProjects
      chooseMode(true)
    } catch (error) {
      if (isAbort(error)) return
      listError = errorText(error)
      draw()
    }
  }

  const changeServer = async (id: string) => {
    if (id === server) return
    server = id
    busy = '正在切换服务器…'
    draw()
    await hooks.activateServer?.(id, 'home')
    // A change of server loads the page anew. Still here: it was refused, and the files would go to the old one.
    server = paired ? activeServerProfile : ''
    busy = ''
    draw()
  }

  const chooseMode = (session: boolean) => {
    // Has to come before targets(), which builds its options from it.
    toSession = session
    path = ''
    const options = targets()
    const open = session ? store.current?.id : store.current?.project_id
    // Prefers what is open now if it is among the options, otherwise takes the first. With an
    // archived session open, the choice falls on the first session listed; with no sessions the
    // target is empty and submit stays disabled.
    target = (options.find(({ value }) => value === open) ?? options[0])?.value ?? ''
    draw()
  }

  const targets = (): ChoiceOption[] =>
    toSession
      ? (sessions ?? []).map(({ id, title, project_name }) => ({
          value: id,
          text: dotted(project_name, title),
        }))
      : [
          ...projects.map(({ id, name, path }) => ({ value: id, text: name, path })),
          { value: anyFolder, text: '指定其他目录' },
        ]

  const chooseTarget = (value: string) => {
    target = value
    // A path belongs to the target it was entered for, so it doesn't carry over to another.
    path = ''
    draw()
    if (value === anyFolder) queueMicrotask(browse) // the option picker closes first
  }

  const browse = () => {
    const choose = (chosen: string) => {
      // A folder found by browsing is no longer tied to a project, even if one was selected
      // before.
      target = anyFolder
      path = chosen
    }
    // A path typed for a project is relative to its root, so only one for any folder is passed on
    // as a starting point.
    pickUploadDirectory(target === anyFolder ? path.trim() : '', choose, show)
  }

  const obstacle = () => {
    // Both the target and the open session are looked at: an unfinished queue edit in either holds
    // back an upload to a session.
    const edited = [target, store.current?.id ?? ''].some(sid => store.queueEdits.has(sid))
    if (target === anyFolder && !path.trim()) return '请选择或填写上传目录'
    if (isSending()) return '请等待当前发送完成'
    return toSession && edited ? '请先完成队列编辑' : ''
  }

  const submit = (event: Event) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    const reason = obstacle()
    if (reason) toast(reason)
    else void page.change(event, upload, follow)
  }

  const upload = async () => {
    // The draw disables the whole fieldset during the call. The finally below lifts this, so a
    // start that failed can be tried again.
    busy = '正在提交后台任务…'
    draw()
    try {
      // For a session the path is empty, since chooseMode and chooseTarget both clear it.
      await nativeCall('startSharedUpload', batch.id, activeServerProfile, target, path.trim(), toSession)
    } finally {
      busy = ''
      draw()
    }
    toast('已提交后台上传，可切换服务器或页面')
  }

  const follow = () => {
    closeModal()
    showGlobalUploads()
  }

  const draw = () => {
    const note = busy || (paired ? '' : '请先选择已配对服务器')
    // A missing folder path doesn't disable the button; obstacle reports it on submission.
    const disabled = Boolean(busy) || !sessions || !target
    page.draw(html`<form id="share-form" @submit=${submit}>
      <p class="note">${dotted(`${batch.count} 个文件`, batch.largest > largestAttachment && '大文件将保存到目录')}</p>
      <fieldset ?disabled=${Boolean(busy)}>
        ${choiceField({
          id: 'share-server',
          label: '服务器',
          prompt: '选择已配对服务器',
          value: server,
          options: profiles.map(({ id, name }) => ({ value: id, text: name })),
          change: changeServer,
        })}
        ${paired ? destination() : nothing}
      </fieldset>
      <p id="share-error" class="note" role="status" ?hidden=${!note}>${note}</p>
      <div class="dialog-actions">
        ${commandButton({ id: 'share-cancel', text: '关闭', click: closeModal })}
        ${commandButton({ id: 'share-submit', text: '添加文件', icon: 'upload', primary: true, disabled })}
      </div>
    </form>`)
  }

  const destination = () => {
    // The banner takes the place of the destination fields only, so another server can still be
    // chosen.
    if (listError) return failureBanner(listError, loadLists)
    const mode = toSession ? 'session' : 'folder'
    return html`<div id="share-mode" class="field"><span>保存到</span>
        ${tabs(modes, mode, chosen => chooseMode(chosen === 'session'), !sessions, '保存到')}
      </div>
      ${choiceField({
        id: 'share-target',
        label: toSession ? '会话' : '项目',
        value: target,
        options: targets(),
        disabled: !sessions,
        change: chooseTarget,
      })}
      ${toSession ? nothing : pathField()}`
  }

  // A changed path is stored without a draw, so nothing else in the dialog may depend on it before
  // the next one.
  const pathField = () => {
    const anywhere = target === anyFolder
    return html`<div id="share-path-field" class="field-with-button">
      ${textField({
        id: 'share-path',
        label: anywhere ? '上传目录（确认允许写入）' : '项目内目录',
        placeholder: anywhere ? '服务器绝对路径' : '留空为项目根目录',
        maxLength: 4096,
        value: path,
        change: text => (path = text),
      })}
      ${iconButton({ id: 'share-browse', icon: 'folder-search', title: '浏览目录', click: browse })}
    </div>`
  }

  // Has to come first: it assigns page, which loadLists draws on and uses for its requests.
  show()
  if (paired) void loadLists()
}
