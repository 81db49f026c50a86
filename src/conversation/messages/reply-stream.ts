import type { TemplateResult } from 'lit-html'
import { html, noChange } from 'lit-html'
import type { ElementPart } from 'lit-html/directive.js'
import { Directive, directive } from 'lit-html/directive.js'
import { $, fromEnd } from '../../shell/frame/elements'
import { hooks, provide } from '../../shell/hooks'
import { isAppForeground, reducesMotion } from '../../shell/host'
import { store } from '../../shell/store'
import { holdReadingPlace } from '../../shell/sync/reading-place'
import type { TimelineItem } from '../../shell/types'
import { placeTail } from '../markdown/markdown-blocks'
import { allMarkdown, asMarkdown, showMarkdown, shownMarkdown } from '../markdown/markdown-text'
import { isFollowing, leastHeight, scrollToEnd } from '../view-position'

/** Text is on the screen so long after it arrived, in ms. */
const delay = 180
const tickTime = 33
/** More than this is shown at once. */
const longestReveal = 4_096
/** So close to the list's end, the view goes along with new text. */
const followMargin = 180
const keptStates = 20

interface StreamState {
  /** All that has arrived. */
  text: string
  /** How much of it the reader sees, in UTF-16 code units. */
  shown: number
  /** How much of it stands as Markdown; the rest follows as plain text in `tail`. */
  committed: number
  lastCommit: number
  completed: boolean
  /** When all of the text is to be shown. */
  deadline: number
  bubble?: HTMLElement
  tail?: HTMLElement
  /** What was painted last. */
  painted?: { shown: number; text: string }
}

const states = new Map<string, StreamState>()
let timer: ReturnType<typeof setTimeout> | undefined

/** Reveals the agents' text as it arrives. `store.replyFollowing` says whether the view goes along. */
export const replyStream = { states, active, reset, finish, update, schedule }

export function initReplyStream(): void {
  provide({
    resetReplyStream: reset,
    finishReplyStream: finish,
    updateReplyStream: update,
    replyStreams: id => states.has(id),
    replyBubbleShown: id => states.get(id)?.bubble?.isConnected ?? false,
  })
  const scrolled = () => waiting.size && fillVisibleBubbles()
  $('messages').addEventListener('scroll', scrolled, { passive: true })
}

/** The view goes along with new text, and the text appears evenly. */
function active(): boolean {
  if (!isFollowing() || store.chatTouchActive || store.chatSelectionActive || !isChatVisible()) return false
  if (hooks.chatFollowAllowed?.() === false) return false
  return !reducesMotion() && fromEnd($('messages')) < followMargin
}

function isChatVisible(): boolean {
  const covered = document.body.classList.contains('session-terminal-view')
  return isAppForeground() && store.appView === 'chat' && !covered
}

/** The conversation begins anew, or another one opens. */
function reset(): void {
  clearTimeout(timer)
  timer = undefined
  // Bubbles that stay on the page get their whole text.
  for (const { bubble, text } of states.values()) if (bubble) waiting.set(bubble, text)
  states.clear()
  store.chatFollowPaused = false
  store.chatTouchActive = false
  store.chatTouchPendingRender = false
  store.replyFollowing = true
}

/** Shows all text that has arrived. */
function finish(): void {
  clearTimeout(timer)
  timer = undefined
  for (const state of states.values()) {
    state.shown = state.text.length
    if (isChatVisible()) paint(state)
  }
  if (states.size || waiting.size) fillVisibleBubbles()
}

/** Takes in the whole text of an item as it now stands. */
function update(id: string, text: string, completed: boolean, immediate = false): void {
  const state = states.get(id) ?? begin(id)
  const rewritten = !text.startsWith(state.text)
  state.text = text
  state.completed = completed
  state.deadline = performance.now() + delay
  if (rewritten) state.shown = Math.min(state.shown, text.length)
  const atOnce = immediate || rewritten || text.length - state.shown > longestReveal || !active()
  if (atOnce) state.shown = text.length
  schedule()
}

function begin(id: string): StreamState {
  const state = { text: '', shown: 0, committed: 0, lastCommit: 0, completed: false, deadline: 0 }
  states.set(id, state)
  return state
}

/** Lets go of the oldest texts that are shown to their end. Hundreds may have come at once. */
function forgetShown(): void {
  for (const [id, { bubble, completed, shown, text }] of states) {
    if (states.size <= keptStates) return
    if (!completed || shown < text.length) continue
    states.delete(id)
    if (!bubble || shownMarkdown(bubble) === text) continue
    waiting.set(bubble, text)
    whenIdle(fillAtIdleTime)
  }
}

/** Paints at the next tick. */
function schedule(): void {
  timer ??= setTimeout(tick, tickTime)
}

function tick(): void {
  timer = undefined
  const follow = active()
  const visible = isChatVisible()
  const now = performance.now()
  let more = false
  for (const state of states.values()) {
    state.shown = follow ? revealed(state, now) : state.text.length
    if (visible) paint(state)
    more ||= state.shown < state.text.length
  }
  forgetShown()
  if (follow) scrollToEnd()
  if (more) schedule()
}

/** How much of a text to show now, so that all of it is there at its deadline. Never half an emoji. */
export function revealed(
  { text, shown, deadline }: Pick<StreamState, 'text' | 'shown' | 'deadline'>,
  now: number,
): number {
  const steps = Math.max(1, Math.ceil((deadline - now) / tickTime))
  const end = shown + Math.ceil((text.length - shown) / steps)
  const unit = text.charCodeAt(end - 1)
  return end < text.length && unit >= 0xd800 && unit <= 0xdbff ? end + 1 : end
}

/** Between two passes of Markdown the new text follows as it stands. */
function paint(state: StreamState): void {
  const { bubble, text, shown, painted } = state
  if (!bubble?.isConnected || store.chatTouchActive) return
  const ended = state.completed && shown === text.length
  if (painted?.shown === shown && painted.text === text && !(ended && state.tail)) return
  if (store.chatSelectionActive) {
    store.chatTouchPendingRender = true
    return
  }
  const pause = shown > 24_000 ? 600 : 200
  const now = performance.now()
  if (!state.tail || shown === text.length || now - state.lastCommit >= pause) {
    state.tail?.remove()
    const soFar = text.slice(0, shown)
    // A lone dash begins a list. With nothing behind it, it would make a heading of the line above.
    showMarkdown(bubble, ended ? soFar : soFar.replace(/\n[> ]*- *$/, '$& \u200b'))
    state.committed = shown
    state.lastCommit = now
    state.tail = ended ? undefined : document.createElement('span')
    if (state.tail) {
      state.tail.className = 'stream-tail'
      placeTail(bubble, state.tail, text[shown - 1] === '\n')
    }
  }
  if (state.tail) state.tail.textContent = text.slice(state.committed, shown)
  state.painted = { shown, text }
}

// Bubbles. The list's template leaves them empty; what the reader sees is filled first.

/** Bubbles whose text isn't there yet, as they came onto the page. */
const waiting = new Map<HTMLElement, string>()

/** The bubble of an agent's message or a plan. */
export function replyBubble(item: TimelineItem, { readOnly = false } = {}): TemplateResult {
  return html`<div class="bubble" ${readOnly ? asMarkdown(item.text ?? '') : filled(item)}></div>`
}

const filled = directive(
  class extends Directive {
    render(_item: TimelineItem) {
      return noChange
    }
    override update({ element }: ElementPart, [item]: [TimelineItem]) {
      fillBubble(element as HTMLElement, item)
      return noChange
    }
  },
)

/** Puts a message's text into its bubble in the open conversation, as soon as it is its turn. */
function fillBubble(bubble: HTMLElement, item: TimelineItem): void {
  waiting.delete(bubble)
  const state = states.get(item.id)
  if (state && state.bubble !== bubble) {
    Object.assign(state, { bubble, tail: undefined, painted: undefined, committed: 0 })
  }
  const text = item.text ?? ''
  if (!state && shownMarkdown(bubble) !== text) waiting.set(bubble, text)
}

/** Renders all Markdown on the page again: something that it needs has arrived. The reader's place stays. */
export function refillBubbles(): void {
  const streamed = new Set([...states.values()].map(state => state.bubble))
  for (const [bubble, text] of allMarkdown()) {
    if (streamed.has(bubble) || waiting.has(bubble)) continue
    if (bubble.closest('#messages')) waiting.set(bubble, text)
    else showMarkdown(bubble, text)
  }
  for (const state of states.values()) state.painted = undefined
  if (states.size) schedule()
  fillVisibleBubbles()
}

/**
 * Fills what the reader sees, from below, and leaves the rest to idle time. A view at the list's end stays there,
 * and one that follows goes there; else what it shows stays where it is.
 */
export function fillVisibleBubbles(follow = false): void {
  const view = $('messages')
  const toEnd = follow || fromEnd($('messages')) < 2
  for (const state of states.values()) if (isChatVisible() && !state.painted) paint(state)
  if (toEnd) scrollToEnd()
  while (waiting.size && view.clientHeight) {
    const near = bubblesInView(view)
    if (!near.length) break
    const keepPlace = toEnd ? scrollToEnd : holdReadingPlace(isWaiting)
    let room = view.clientHeight
    for (const bubble of near) {
      room -= leastHeight(waiting.get(bubble)!)
      fill(bubble)
      if (room < 0) break
    }
    keepPlace()
  }
  if (waiting.size) whenIdle(fillAtIdleTime)
}

function isWaiting(row: Element): boolean {
  return waiting.has(row.querySelector<HTMLElement>(':scope > .bubble')!)
}

function bubblesInView(view: HTMLElement): HTMLElement[] {
  const { top, bottom, height } = view.getBoundingClientRect()
  const isNear = (element: Element | null) => {
    const box = element?.getBoundingClientRect()
    return box && box.bottom > top - height / 2 && box.top < bottom + height / 2
  }
  // Measuring a row lays out its turn: the turn comes first.
  return [...waiting.keys()]
    .reverse()
    .filter(bubble => isNear(bubble.closest('.turn')) && isNear(bubble.parentElement))
}

function fill(bubble: HTMLElement): void {
  const text = waiting.get(bubble) ?? ''
  waiting.delete(bubble)
  if (bubble.isConnected) showMarkdown(bubble, text)
}

let idle = false

function whenIdle(work: (timeLeft: () => number) => void): void {
  if (idle) return
  idle = true
  const run = (timeLeft: () => number) => {
    idle = false
    work(timeLeft)
  }
  if ('requestIdleCallback' in globalThis)
    requestIdleCallback(deadline => run(() => deadline.timeRemaining()))
  else setTimeout(run, 50, () => 0)
}

function fillAtIdleTime(timeLeft: () => number): void {
  if (!store.chatTouchActive && !store.chatSelectionActive) {
    const keepPlace = holdReadingPlace(isWaiting)
    for (const bubble of [...waiting.keys()].reverse()) {
      fill(bubble)
      if (timeLeft() < 5) break
    }
    keepPlace()
  }
  if (waiting.size) whenIdle(fillAtIdleTime)
}
