import { nothing, render } from 'lit-html'
import { errorText, isAbort } from '../errors'
import { hooks } from '../hooks'
import { store } from '../store'
import { whileBusy } from './busy'
import { $, onBackdrop } from './elements'
import { hideKeyboard } from './focus/leave-field'
import { readByKey } from './focus/reading-keys'
import { positionToast, toast } from './notices'
import { closeOptionPicker } from './option-picker'
import { hidePathBubble } from './touch/path-bubble'
import { guardWriting } from './unsaved'

/** A page in the dialog. It ends when another page opens or the dialog closes. */
export interface Page {
  readonly view: string
  /** Aborts when the page ends, and with it every wait, timer and listener that took it. */
  readonly signal: AbortSignal
  draw(template: unknown): void
  setTitle(title: string): void
  /** An element that the page has drawn. */
  part<T extends HTMLElement = HTMLInputElement>(id: string): T
  /** For reading: waits for an answer that matters only while the page is open, else rejects with the abort. */
  reply<T>(promise: Promise<T>): Promise<T>
  /**
   * For changing, as the handler of a click or a submit. `work` asks the host and stores what it has changed,
   * also when the page has been left meanwhile; `next` is the next step on screen, and runs only if it hasn't.
   * The button is busy for that time. A failure stands in the error line, or is a notice when the page is gone.
   * What has been typed counts as saved by a submit alone.
   */
  change<T>(event: Event | null, work: () => Promise<T>, next?: (result: T) => unknown): Promise<void>
  /** The same for a form of settings: it stays, to be saved again, if it has been changed on since the press. */
  save<T>(event: Event, work: () => Promise<T>, leave: (result: T) => unknown): Promise<void>
  /** For a save that is no `change`: what this gives says that all that was typed before it is saved now. */
  beginSave(): () => void
  /** Shows what went wrong until the person's next action. An abort is not an error. */
  fail(error: unknown): void
  /** For an action that is no `change`. */
  clearError(): void
  /** The page shows another place now, such as another folder: each has its own remembered offset. */
  moveTo(place: string, options?: { top?: boolean }): void
  /** While it saves, a page can't be left. */
  setBlocked(blocked: boolean): void
}

export interface PageOptions {
  /** Runs instead of closing: draws the page that this one was opened from. */
  back?: () => void
  /** Another agent's conversation: fills the screen, with this name on its back button. */
  conversation?: string
  /** The session that it is about. If that is the open one, the page ends when the session is left. */
  session?: string
  /** What it shows, where one view shows several things: the offset is remembered for each. */
  place?: string
  /** Begins at its top, whatever offset is remembered. */
  top?: boolean
  /** An editor: whoever leaves with something typed is asked first. */
  asks?: boolean
  /** For a page that draws its own error line: takes what would stand in the dialog's. */
  showError?(text: string): void
}

/** Views that fill the screen and come back at the offset at which they were left. */
export const managementPageViews: ReadonlySet<string> = new Set([
  ...['group-members', 'group-tasks', 'group-goals', 'group-goal-create', 'group-goal-detail'],
  ...['group-goal-action', 'group-assets', 'group-asset-add'],
  ...['project-manager', 'project-sessions', 'prompt-library', 'prompt-editor'],
  ...['session-config', 'claude-settings', 'claude-diagnostics', 'claude-plugins', 'claude-markets'],
  ...['claude-hooks', 'claude-memory', 'claude-mcp'],
  ...['session-events', 'global-uploads', 'skills'],
  ...['background-tasks', 'port-forwards', 'ssh-keys', 'server-diagnostics'],
  ...['app-update', 'files', 'global-downloads', 'session-sharing', 'model-gateway'],
])

interface OpenPage {
  page: Page
  abort: AbortController
  back?: () => void
  blocked: boolean
  /** Whether leaving loses something, and the person must be asked. */
  mustAsk(): boolean
  /** The open session, where the page belongs to it. */
  session?: string
  /** Where its scroll offset is remembered. */
  offsetKey: string
  /** The chat behind another agent's conversation. */
  parent?: { sid: string | undefined; top: number }
}

const offsets = new Map<string, number>()
let current: OpenPage | null = null
let changes = 0

/** Opens a page in the one dialog, in place of whatever it shows. */
export function openPage(view: string, title: string, options: PageOptions = {}): Page {
  leavePage()
  hooks.closeFullscreenImage?.()
  hooks.dismissLinkCopyMenu?.()
  hooks.dismissImageSaveMenu?.()
  hooks.clearChatSelection?.()

  const dialog = $<HTMLDialogElement>('modal')
  const body = $('modal-body')
  const abort = new AbortController()
  const { signal } = abort
  const full = managementPageViews.has(view)
  const keyOf = (place = '') => (full || place ? `${view}:${place}` : '')
  const offsetKey = keyOf(options.place)
  const tell = options.showError ?? showError
  const { isUnsaved, beginSave } = guardWriting(body, signal)
  let wantedOffset = options.top ? 0 : (offsets.get(offsetKey) ?? 0)

  const page: Page = {
    view,
    signal,
    draw(template) {
      if (signal.aborted) return
      render(template, body)
      // The list may come later than the page: its old place is taken as soon as there is enough of it.
      if (wantedOffset) {
        body.scrollTop = wantedOffset
        if (body.scrollTop >= wantedOffset - 1) wantedOffset = 0
      }
    },
    setTitle(text) {
      if (signal.aborted) return
      $('modal-title').textContent = text
      $('modal-title').title = text
    },
    part: <T extends HTMLElement>(id: string) => body.querySelector<T>(`#${CSS.escape(id)}`)!,
    async reply(promise) {
      try {
        return await promise
      } finally {
        signal.throwIfAborted()
      }
    },
    async change(event, work, next) {
      const saves = event?.type === 'submit'
      if (saves) event.preventDefault()
      page.clearError()
      const markSaved = beginSave()
      try {
        await whileBusy(pressedButton(event), async () => {
          const result = await work()
          if (saves) markSaved()
          if (!signal.aborted) await next?.(result) // its code may still be on the way
        })
      } catch (error) {
        if (!signal.aborted) page.fail(error)
        else if (!isAbort(error)) toast(errorText(error))
      }
    },
    async save(event, work, leave) {
      let changed = false
      const saving = new AbortController()
      const note = ({ type, target }: Event) => {
        if (type === 'input' || target instanceof HTMLSelectElement) changed = true
      }
      for (const type of ['input', 'change']) body.addEventListener(type, note, { signal: saving.signal })
      await page.change(event, work, result =>
        changed ? toast('已保存；之后的更改需要再次保存') : leave(result),
      )
      saving.abort()
    },
    beginSave,
    fail(error) {
      if (!signal.aborted && !isAbort(error)) tell(errorText(error))
    },
    clearError() {
      if (!signal.aborted) tell('')
    },
    moveTo(place, { top = false } = {}) {
      if (current?.page !== page) return
      rememberOffset(current)
      current.offsetKey = keyOf(place)
      wantedOffset = top ? 0 : (offsets.get(current.offsetKey) ?? 0)
      body.scrollTop = 0
    },
    setBlocked(blocked) {
      if (current?.page !== page) return
      current.blocked = blocked
      markBlocked(blocked)
    },
  }
  const session = options.session === store.current?.id ? options.session : undefined
  const mustAsk = () => Boolean(options.asks) && isUnsaved()
  current = { page, abort, back: options.back, blocked: false, mustAsk, session, offsetKey }
  changes++

  dialog.dataset.view = view
  dialog.classList.toggle('management-page', full)
  document.body.classList.toggle('management-page-open', full)
  if (full || options.conversation) hideKeyboard()
  if (options.conversation) {
    current.parent = { sid: store.current?.id, top: $('messages').scrollTop }
    $('child-parent-back').title = options.conversation
    $('child-parent-back').ariaLabel = options.conversation
  }
  dialog.classList.toggle('child-conversation-page', Boolean(options.conversation))
  document.body.classList.toggle('child-conversation-open', Boolean(options.conversation))
  $('management-page-back').hidden = !full
  $('child-parent-back').hidden = !options.conversation
  $('close-modal').hidden = full || Boolean(options.conversation)

  page.setTitle(title)
  showError('')
  body.scrollTop = 0
  for (const event of ['wheel', 'touchstart', 'keydown']) {
    body.addEventListener(event, () => (wantedOffset = 0), { signal, passive: true })
  }
  const readOn = (event: KeyboardEvent) => {
    wantedOffset = 0
    readByKey(event, body)
  }
  $('modal-title').addEventListener('keydown', readOn, { signal })
  if (!dialog.open) dialog.showModal()
  $('modal-title').focus({ preventScroll: true })
  positionToast()
  return page
}

function pressedButton(event: Event | null): EventTarget | null {
  if (event instanceof SubmitEvent) return event.submitter
  return event?.currentTarget instanceof HTMLButtonElement ? event.currentTarget : null
}

/** Closes the dialog, or goes back to the page that the open one came from. */
export function closeModal(): void {
  hooks.closeFullscreenImage?.()
  if (current?.blocked) return
  leaveBy(goBack)
}

/** Goes a way that takes the open page away. Whoever has something typed in an editor is asked first. */
export function leaveBy<Result>(way: () => Result): Result | undefined {
  if (!current?.mustAsk()) return way()
  $('discard-writing').onclick = () => {
    way()
    keepWriting() // the page may stay, with its list in place of the editor
  }
  const question = $<HTMLDialogElement>('unsaved')
  if (!question.open) question.showModal()
  requestAnimationFrame(() => $('keep-writing').focus()) // by itself Safari does so only every other time
}

function goBack(): void {
  const back = current?.back
  if (current && back) {
    current.back = undefined
    back()
    return
  }
  closeForGood()
}

/** Closes the dialog without going back: for a reader, a notification, or a page whose subject is gone. */
export function closeForGood(): void {
  hooks.closeFullscreenImage?.()
  hidePathBubble()
  closeOptionPicker()
  leavePage()
  $<HTMLDialogElement>('modal').close()
}

/** Closes the dialog, and takes what its title and its error line have said out of the document. */
export function emptyDialog(): void {
  closeForGood()
  Object.assign($('modal-title'), { textContent: '', title: '' })
  showError('')
}

/** Another session is open now, or none: the buttons of the former one's page would act on the wrong one. */
export function closeLeftSessionPage(): void {
  if (current?.session && current.session !== store.current?.id) closeForGood()
}

/** Grows whenever a page opens or ends: who waits can see whether the person has gone on. */
export function dialogChanges(): number {
  return changes
}

/** A dialog that is closed already has no offset. */
function rememberOffset({ offsetKey }: OpenPage): void {
  if (offsetKey && $<HTMLDialogElement>('modal').open) offsets.set(offsetKey, $('modal-body').scrollTop)
}

function leavePage(): void {
  const left = current
  if (!left) return
  current = null
  changes++
  rememberOffset(left)
  markBlocked(false)
  document.body.classList.remove('management-page-open', 'child-conversation-open')
  if (left.parent && left.parent.sid === store.current?.id) $('messages').scrollTop = left.parent.top
  left.abort.abort()
  render(nothing, $('modal-body')) // it may hold a key or a password
  keepWriting()
}

/** Closes the question of an editor that is being left. */
export function keepWriting(): void {
  $<HTMLDialogElement>('unsaved').close()
}

function markBlocked(blocked: boolean): void {
  $('modal').ariaBusy = blocked ? 'true' : null
  $<HTMLButtonElement>('close-modal').disabled = blocked
}

function showError(text: string): void {
  $('form-error').textContent = text
  $('form-error').hidden = !text
}

export function initDialog(): void {
  const dialog = $<HTMLDialogElement>('modal')
  for (const id of ['close-modal', 'management-page-back', 'child-parent-back']) {
    $(id).addEventListener('click', closeModal)
  }
  const question = $<HTMLDialogElement>('unsaved')
  question.addEventListener('click', event => onBackdrop(question, event) && keepWriting())
  $('keep-writing').addEventListener('click', keepWriting)
  dialog.addEventListener('cancel', event => {
    event.preventDefault()
    closeModal()
  })
  dialog.addEventListener('close', () => {
    // The browser closes by itself on a second Escape, also a page that can't be left.
    if (!dialog.open && current?.blocked) dialog.showModal()
    if (!dialog.open) leavePage()
    positionToast()
    hooks.updateScrollDown?.() // what came behind the dialog may have moved the end away
  })
  let pressed = false // text that is selected beyond the edge is no click beside the dialog
  dialog.addEventListener('pointerdown', event => {
    pressed = onBackdrop(dialog, event)
    // An editor may ask and stay: its field keeps the focus.
    const leaves = pressed || (event.target as Element).closest('#modal > header button, .toolbar-back')
    if (leaves && current?.mustAsk()) event.preventDefault()
  })
  dialog.addEventListener('click', event => {
    if (pressed && onBackdrop(dialog, event) && !dialog.querySelector('.custom-link-forward')) {
      closeModal()
    }
  })
}
