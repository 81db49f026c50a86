import { openRequests } from '../conversation/requests/request-markup'
import { $, update } from '../shell/frame/elements'
import { tabSkips } from '../shell/frame/focus/tab-key'
import { startHold } from '../shell/frame/touch/hold'
import { hooks, provide } from '../shell/hooks'
import { profileKey } from '../shell/host'
import { store } from '../shell/store'

type Panel = 'queue' | 'questions'

/** Below this height a panel with questions needs the room of the conversation. */
const compactBelow = 520
/** A window lower than its largest height by more than this has a keyboard in it. */
const keyboardHeight = 100
const previewLength = 320
const margin = 12

/** Reading the window's height can force a layout: it is read only when it changes. */
let windowHeight = 0

export function initComposerPopover(): void {
  provide({ setComposerPanel, fitQuestionLayout, queuePreviewStart })
  tabSkips('#messages, #scroll-down', '#composer-popover')
  windowHeight = innerHeight
  addEventListener('resize', () => {
    windowHeight = innerHeight
    fitQuestionLayout()
  })
  $('composer-popover-close').addEventListener('click', () => setComposerPanel(null))
  $('composer-popover').addEventListener('scroll', hideQueuePreview, { capture: true, passive: true })
  document.addEventListener('pointerdown', closeOnOutsidePress, { capture: true, passive: true })
}

/** Shows the queue or the requests above the composer. What the user does with the requests is remembered. */
export function setComposerPanel(panel: Panel | null, remember = true): void {
  hideQueuePreview()
  const { current } = store
  if (remember && current && (panel === 'questions' || store.composerPanel === 'questions')) {
    store.questionPanels.set(profileKey(current.id), panel === 'questions')
  }
  store.composerPanel = panel
  update($('composer-popover'), { hidden: !panel || store.appView !== 'chat' })
  $('composer-popover').classList.toggle('queue-panel', panel === 'queue')
  $('app').classList.toggle('panel-open', panel !== null)
  update($('composer-popover-title'), { textContent: panel === 'questions' ? '等待处理' : '消息队列' })
  update($('queue'), { hidden: panel !== 'queue' })
  update($('approvals'), { hidden: panel !== 'questions' })
  hooks.renderQuickTools?.()
  fitQuestionLayout()
}

export function toggleComposerPanel(panel: Panel): void {
  setComposerPanel(store.composerPanel === panel ? null : panel)
}

/** Where a press leaves the panel open. What lies on top of the page never closes it. */
const inside: Record<Panel, string> = {
  queue: '#composer-popover, #quick-queue, dialog',
  questions: '.composer, .bottom-nav, #sidebar, #menu, dialog',
}

function closeOnOutsidePress({ target }: Event): void {
  if (!(target instanceof Element)) return
  if (!preview?.contains(target)) hideQueuePreview()
  const { composerPanel } = store
  if (composerPanel && store.appView === 'chat' && !target.closest(inside[composerPanel])) {
    setComposerPanel(null)
  }
}

/** Gives the composer the room that a keyboard and open questions leave. */
export function fitQuestionLayout(): void {
  const { classList } = $('app')
  const asked = openRequests().length > 0
  const reads = store.appView === 'chat' && store.composerPanel === 'questions'
  classList.toggle('has-question', asked)
  classList.toggle('question-compact', asked && reads && windowHeight < compactBelow)
  const writes = document.activeElement?.matches('textarea, input:not([type="checkbox"], [type="radio"])')
  classList.toggle(
    'keyboard-open',
    Boolean(writes) && store.maxViewportHeight - windowHeight > keyboardHeight,
  )
}

let preview: HTMLElement | null = null

/** A long press on a row of the queue shows its text, as much as fits. */
function queuePreviewStart(event: PointerEvent, text: string): void {
  hideQueuePreview()
  const row = event.currentTarget as HTMLElement
  startHold(event, () => {
    if (store.composerPanel === 'queue') showQueuePreview(row, text)
  })
}

function showQueuePreview(row: HTMLElement, text: string): void {
  preview = document.createElement('div')
  preview.className = 'queue-preview'
  preview.role = 'tooltip'
  preview.textContent = text.length > previewLength ? `${text.slice(0, previewLength)}…` : text
  $('app').append(preview)

  const { left, top, bottom } = row.getBoundingClientRect()
  const { width, height } = preview.getBoundingClientRect()
  const above = top >= height + 20
  const within = (place: number, room: number) => Math.max(margin, Math.min(place, room - margin))
  preview.style.left = `${within(left, innerWidth - width)}px`
  preview.style.top = `${within(above ? top - height - 10 : bottom + 10, innerHeight - height)}px`
}

function hideQueuePreview(): void {
  preview?.remove()
  preview = null
}
