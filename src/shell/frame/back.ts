import { hooks, publish } from '../hooks'
import { store } from '../store'
import { isComposing } from './composing'
import { closeModal, keepWriting } from './dialog'
import { $ } from './elements'
import { leaveField } from './focus/leave-field'
import { closeOptionPicker } from './option-picker'
import { closeAttachMenu, setView, showSidebar } from './views'

// The way back, one step at a time: by the phone's button, and by Escape.

type Step = [applies: unknown, leave: () => void]

/** Closes what lies on top, else goes home. False when there is nothing to leave. */
function handleBack(): boolean {
  return closeTopmost() || leaveView()
}

/** The key belongs first to whoever has taken it (a menu, a terminal, an input method), and to a filled search. */
function backByEscape(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || isComposing(event) || event.defaultPrevented) return
  const focused = document.activeElement
  if (focused instanceof HTMLInputElement && focused.type === 'search' && focused.value) return
  // Left to the browser, the second Escape in a row would close a dialog with all the pages below.
  event.preventDefault()
  if (event.repeat || closeTopmost()) return
  // Whoever is writing leaves the field first, and only then the view.
  if (focused?.matches(':read-write')) leaveField()
  else leaveView()
}

const inside = (id: string, selector: string) => $(id).querySelector<HTMLElement>(selector)

function closeTopmost(): boolean {
  const isOpen = (id: string) => $<HTMLDialogElement>(id).open
  return (
    takeFirst([
      [
        store.appView === 'settings' && $('settings-page').classList.contains('settings-drawer-open'),
        () => {
          hooks.toggleSettingsDrawer?.(false)
          inside('settings-page', '#settings-menu')?.focus({ preventScroll: true })
        },
      ],
      [document.getElementById('fullscreen-image'), () => hooks.closeFullscreenImage?.()],
      [isOpen('unsaved'), keepWriting],
      [isOpen('option-picker'), closeOptionPicker],
      [isOpen('modal'), closeModal],
      [!$('pdf-reader').hidden, () => hooks.closePdfReader?.()],
      [!$('rich-reader').hidden, () => hooks.closeRichDocument?.()],
      [!$('document-reader').hidden, () => inside('document-reader', '#reader-back')?.click()],
      [store.composerPanel, () => hooks.setComposerPanel?.(null)],
      [$('sidebar').classList.contains('open'), () => showSidebar(false)],
      [!$('attach-menu').hidden, closeAttachMenu],
    ]) ||
    (hooks.closeSharedSeats?.() ?? false)
  )
}

function leaveView(): boolean {
  const workspaceBack = store.appView === 'server' ? inside('server-page', '#setup-back') : null
  return takeFirst([
    [workspaceBack, () => workspaceBack?.click()],
    [store.appView !== 'home' && !globalThis.VantleShare, () => setView('home')], // a guest has no home page
  ])
}

function takeFirst(steps: Step[]): boolean {
  const step = steps.find(([applies]) => applies)
  step?.[1]()
  return Boolean(step)
}

export function initBack(): void {
  publish({ handleBack })
  addEventListener('keydown', backByEscape)
}
