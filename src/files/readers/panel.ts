import './readers.css'
import { html, render } from 'lit-html'
import { closeForGood } from '../../shell/frame/dialog'
import { $ } from '../../shell/frame/elements'
import { hideKeyboard } from '../../shell/frame/focus/leave-field'
import { readByKey } from '../../shell/frame/focus/reading-keys'
import { iconButton } from '../../shell/frame/parts'
import { provide } from '../../shell/hooks'
import { atDesk } from '../../shell/host'
import type { ReaderOptions } from '../../shell/types'

type PanelId = 'document-reader' | 'pdf-reader' | 'rich-reader'

/** One open document, on a screen that covers the app. */
export interface Panel {
  /** Aborts when the document is closed or replaced, and with it its waits, worker, timers and listeners. */
  readonly signal: AbortSignal
  draw(template: unknown): void
  part<T extends HTMLElement = HTMLElement>(id: string): T
  /** Waits for something that matters only while the document is open: else it rejects with the abort. */
  reply<T>(promise: Promise<T>): Promise<T>
  /** The user leaves: the caller's `onClose` follows. */
  close(): void
  /** `ask` gives true while something would be lost with the document, and calls `leave` if the user agrees. */
  guard(ask: Guard): void
}

type Guard = (leave: () => void) => boolean

/** The open panels from the lowest to the topmost, each with what ends it. */
const open = new Map<PanelId, { abort: AbortController; ask?: Guard }>()
let covered: HTMLElement[] = []

/**
 * Opens a reader's screen. A PDF or a model lies over a text, whose link may have opened it; all else gives
 * way.
 */
export function openPanel(id: PanelId, { onClose }: ReaderOptions = {}): Panel {
  provide({ closeReaders, leaveReaders })
  closeForGood()
  for (const other of [...open.keys()]) if (other === id || other !== 'document-reader') end(other)
  const opener = document.activeElement
  hideKeyboard()

  const section = $(id)
  const abort = new AbortController()
  const { signal } = abort
  open.set(id, { abort })
  section.hidden = false
  coverTheRest()
  readByKeys(section, signal)

  return {
    signal,
    draw(template) {
      if (!signal.aborted) render(template, section)
    },
    part: <T extends HTMLElement>(id: string) => section.querySelector<T>(`#${id}`)!,
    async reply(promise) {
      try {
        return await promise
      } finally {
        signal.throwIfAborted()
      }
    },
    close() {
      if (signal.aborted) return
      end(id)
      // A field would bring a phone's keyboard back.
      if (opener instanceof HTMLElement && (atDesk() || opener.matches('a, button')))
        opener.focus({ preventScroll: true })
      onClose?.()
    },
    guard: ask => open.set(id, { abort, ask }),
  }
}

/** A button has the focus, "返回" at first, but keys that read on are meant for the text, until one walks with Tab. */
function readByKeys(section: HTMLElement, signal: AbortSignal): void {
  let walks = false
  const pressed = (event: KeyboardEvent) => {
    if (section.inert || document.querySelector('dialog[open]')) return
    if (event.key === 'Tab') walks = true
    const text = section.querySelector<HTMLElement>('.reader-area:not([hidden])')!
    const target = event.target as Element
    // A text in a frame scrolls there, and not by the keys of what holds the frame.
    if (target === text ? text.querySelector('iframe') : !walks && target.matches('body, button'))
      readByKey(event, text)
  }
  addEventListener('keydown', pressed, { signal })
}

/** Takes every document off the screen, without a question and without their `onClose`. */
export function closeReaders(): void {
  for (const id of [...open.keys()]) end(id)
}

/** Like `closeReaders`, but a text with changes stays until the user has said what becomes of them. */
function leaveReaders(later: () => void): boolean {
  for (const [id, { ask }] of [...open].reverse()) {
    const leave = () => {
      end(id)
      later()
    }
    if (ask?.(leave)) return false
    end(id)
  }
  return true
}

/** The head of a reader. `prefix` begins the ids of its back button and its title. */
export function readerHead(prefix: string, title: string, back: () => void, buttons?: unknown) {
  return html`<header class="reader-head">
    ${iconButton({ id: `${prefix}-back`, icon: 'arrow-left', title: '返回', click: back })}
    <h2 id="${prefix}-title" class="cut" title=${title}>${title}</h2>
    ${buttons}
  </header>`
}

function end(id: PanelId): void {
  open.get(id)?.abort.abort()
  open.delete(id)
  $(id).hidden = true
  render(null, $(id))
  coverTheRest()
}

/** What lies under the topmost reader takes no focus. */
function coverTheRest(): void {
  for (const element of covered) element.inert = false
  const top = [...open.keys()].at(-1)
  const all = [...$('app').children] as HTMLElement[]
  covered = top ? all.filter(element => element.id !== top && !element.inert) : []
  for (const element of covered) element.inert = true
}
