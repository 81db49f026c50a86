import { html } from 'lit-html'
import { $ } from '../../shell/frame/elements'
import { hideKeyboard } from '../../shell/frame/focus/leave-field'
import { iconButton } from '../../shell/frame/parts'
import { drawn, positionConversationMenu } from '../../shell/frame/touch/floating-menu'
import {
  type Bounds,
  type Place,
  type SelectionEnd,
  type SelectionHandles,
  showSelectionHandles,
} from '../../shell/frame/touch/selection-handles'
import { hooks, provide } from '../../shell/hooks'
import { store } from '../../shell/store'
import { copyText } from '../../shell/text'
import { quoteIntoComposer } from '../messages/message-actions'
import { renderMessages } from '../messages/message-list'
import { replyStream } from '../messages/reply-stream'
import { dropDrawerSwipe } from './drawer-swipe'
import { isEnlarged } from './enlarged-page'
import { appendConversationActions } from './menu-actions'

// On a phone the text of messages is selected by our own touches: the system's selection would be lost with each
// draw, and offers neither quotations nor the message's own actions. So these touches scroll by our hand as well.

const holdTime = 500
/** A finger that moves less stays where it is, in px. */
const stillness = 4
/** Pixels in a millisecond. */
const fastestFling = 2
/** What scrolls by itself inside a message. */
const blocks = 'pre, .md-table-scroll, .md-diagram'
const ownTouches =
  'a, button, input, select, textarea, label, summary, .image-reference, .file-reference, img, video'

interface TextPlace {
  node: Text
  offset: number
}

type Selected = Record<SelectionEnd, TextPlace>

interface Gesture {
  x: number
  y: number
  lastX: number
  lastY: number
  lastTime: number
  /** Pixels in a millisecond, positive towards the list's end. */
  speed: number
  moved: boolean
  block: HTMLElement | null
  /** It has made a selection or ended one, and does nothing more. */
  done: boolean
}

let selected: Selected | null = null
let handles: SelectionHandles | null = null
let toolbar: HTMLElement | null = null
let gesture: Gesture | null = null
let holdTimer: ReturnType<typeof setTimeout> | undefined
let flingFrame = 0

/** To be called after `initChatFollow`: its rules see each touch before it may end here. */
export function initTextSelection(): void {
  provide({ clearChatSelection })
  const view = $('messages')
  view.addEventListener('touchstart', touchStart, { capture: true, passive: false })
  view.addEventListener('touchmove', touchMove, { capture: true, passive: false })
  view.addEventListener('touchend', touchEnd, { capture: true, passive: false })
  view.addEventListener('touchcancel', touchEnd, { capture: true, passive: false })
  view.addEventListener('contextmenu', event => (selected || gesture) && event.preventDefault())
  view.addEventListener('scroll', () => handles?.update(), { capture: true, passive: true })
  addEventListener('resize', () => handles?.update())
  document.addEventListener('pointerdown', () => cancelAnimationFrame(flingFrame), true)
  document.addEventListener('visibilitychange', () => document.hidden && clearChatSelection())
}

/** Ends the selection, if there is one, and draws what has waited for that. */
export function clearChatSelection(): void {
  stopMoving()
  gesture = null
  if (!selected) return
  handles?.destroy()
  toolbar?.remove()
  handles = toolbar = selected = null
  getSelection()?.removeAllRanges()
  store.chatSelectionActive = false
  if (!store.chatTouchPendingRender) return
  store.chatTouchPendingRender = false
  renderMessages() // waits once more if a finger is on the list
  replyStream.schedule()
}

function stopMoving(): void {
  clearTimeout(holdTimer)
  cancelAnimationFrame(flingFrame)
}

// Touches

function touchStart(event: TouchEvent): void {
  stopMoving()
  gesture = null
  const touch = event.touches[0]
  if (!touch || event.touches.length > 1) return
  if (selected) {
    event.preventDefault() // no click follows, so nothing opens
    event.stopPropagation()
    clearChatSelection()
    gesture = { ...newGesture(touch, null), done: true }
    return
  }
  const target = event.target as Element
  if (isEnlarged() || !target.closest('.bubble') || target.closest(ownTouches)) return
  event.preventDefault()
  const begun = newGesture(touch, target.closest<HTMLElement>(blocks))
  gesture = begun
  holdTimer = setTimeout(() => {
    begun.done = select(touch.clientX, touch.clientY)
  }, holdTime)
}

function newGesture({ clientX: x, clientY: y }: Touch, block: HTMLElement | null): Gesture {
  const lastTime = performance.now()
  return { x, y, lastX: x, lastY: y, lastTime, speed: 0, moved: false, block, done: false }
}

function touchMove(event: TouchEvent): void {
  const touch = event.touches[0]
  if (!gesture || !touch || event.touches.length > 1) return
  const taken = event.defaultPrevented // a swipe that opens the drawer
  event.preventDefault()
  if (gesture.done) {
    event.stopPropagation()
    return
  }
  const { clientX, clientY } = touch
  const { x, y, lastX, lastY, lastTime, block } = gesture
  if (!gesture.moved && Math.hypot(clientX - x, clientY - y) < stillness) return
  clearTimeout(holdTimer)
  gesture.moved = true
  const down = lastY - clientY
  if (!taken) {
    const sideways = block && Math.abs(clientX - x) > Math.abs(clientY - y)
    if (sideways) block.scrollLeft += lastX - clientX
    else scrollBy(down, block)
  }
  const now = performance.now()
  const speed = taken ? 0 : down / Math.max(8, now - lastTime)
  Object.assign(gesture, { lastX: clientX, lastY: clientY, lastTime: now, speed })
}

function touchEnd(event: TouchEvent): void {
  clearTimeout(holdTimer)
  const ended = gesture
  gesture = null
  if (!ended) return
  event.preventDefault()
  if (ended.done) {
    event.stopPropagation()
    return
  }
  const rested = performance.now() - ended.lastTime > 90
  if (event.type === 'touchend' && ended.moved && !rested) fling(ended.speed)
}

function fling(begun: number): void {
  const view = $('messages')
  let speed = Math.max(-fastestFling, Math.min(fastestFling, begun))
  let previous = performance.now()
  const glide = (now: number) => {
    if (selected || store.appView !== 'chat') return
    const elapsed = Math.min(32, Math.max(0, now - previous))
    previous = now
    speed *= 0.9 ** (elapsed / 16)
    const before = view.scrollTop
    view.scrollTop += speed * elapsed
    if (Math.abs(speed) > 0.03 && (!elapsed || view.scrollTop !== before)) {
      flingFrame = requestAnimationFrame(glide)
    }
  }
  flingFrame = requestAnimationFrame(glide)
}

/** Scrolls a block as far as it goes, then the list. */
function scrollBy(pixels: number, block: HTMLElement | null): void {
  if (block && block.scrollHeight > block.clientHeight + 1) {
    const before = block.scrollTop
    block.scrollTop += pixels
    if (block.scrollTop !== before) return
  }
  $('messages').scrollTop += pixels
}

// The selection

/** Selects the word at a place of the viewport; false where there is no text. */
function select(x: number, y: number): boolean {
  const place = textAt(x, y)
  if (!place?.node.length) return false
  hooks.dismissLinkCopyMenu?.()
  dropDrawerSwipe()
  const { node } = place
  const [from, to] = wordAt(node.data, characterAt(place, x))
  selected = { start: { node, offset: from }, end: { node, offset: to } }
  store.chatSelectionActive = true
  hideKeyboard()
  showSelection(selected)
  toolbar = createToolbar(node.parentElement?.closest<HTMLElement>('.message') ?? null)
  document.body.append(toolbar)
  handles = showSelectionHandles($('messages'), {
    places: () => ({ start: placeOf('start'), end: placeOf('end') }),
    move: moveEnd,
    scroll: (end, pixels) => scrollBy(pixels, blockAt(end)),
    scrollSideways(end, pixels) {
      const block = blockAt(end)
      if (block) block.scrollLeft += pixels
    },
    bounds: dragged => boundsOf(dragged && blockAt(dragged)),
    updated: positionToolbar,
  })
  return true
}

/** The text under a place, if it belongs to a message. */
function textAt(x: number, y: number): TextPlace | null {
  const caret = document.caretPositionFromPoint?.(x, y)
  const range = caret ? null : document.caretRangeFromPoint?.(x, y) // older phones
  const node = caret?.offsetNode ?? range?.startContainer
  const inMessage =
    node instanceof Text && node.parentElement?.closest('.bubble') && $('messages').contains(node)
  return inMessage ? { node, offset: caret?.offset ?? range?.startOffset ?? 0 } : null
}

/** A place in a text is the gap nearest to the finger. This gives the character under it. */
function characterAt({ node, offset }: TextPlace, x: number): number {
  const before = offset > 0 && characterBox(node, offset - 1)
  return before && x >= before.left && x < before.right ? offset - 1 : offset
}

function characterBox(node: Text, index: number): DOMRect | undefined {
  return rangeOf({ node, offset: index }, { node, offset: index + 1 }).getClientRects()[0]
}

const wordBefore = /[\p{L}\p{M}\p{N}_]+$/u
const wordAfter = /^[\p{L}\p{M}\p{N}_]+/u

/** The character at an offset, whatever it is, with the letters and digits on either side of it. */
export function wordAt(text: string, offset: number): [from: number, to: number] {
  const at = Math.max(0, Math.min(offset, text.length - 1))
  const halved = /^[\ud800-\udbff][\udc00-\udfff]$/.test(text.slice(Math.max(0, at - 1), at + 1))
  const first = halved ? at - 1 : at
  const last = first + String.fromCodePoint(text.codePointAt(first) ?? 0).length
  const before = wordBefore.exec(text.slice(0, first))?.[0].length ?? 0
  const after = wordAfter.exec(text.slice(last))?.[0].length ?? 0
  return [first - before, last + after]
}

function rangeOf(start: TextPlace, end: TextPlace): Range {
  const range = document.createRange()
  range.setStart(start.node, start.offset)
  range.setEnd(end.node, end.offset)
  return range
}

function showSelection({ start, end }: Selected): void {
  getSelection()?.setBaseAndExtent(start.node, start.offset, end.node, end.offset)
}

/** Both ends are taken from a selected character: at the end of a line, the next one stands elsewhere. */
function placeOf(end: SelectionEnd): Place | null {
  const { node, offset } = selected![end]
  const isStart = end === 'start'
  const box = characterBox(node, isStart ? Math.min(offset, node.length - 1) : Math.max(0, offset - 1))
  return box ? { x: isStart ? box.left : box.right, y: box.bottom } : null
}

/** The ends never meet or cross. */
function moveEnd(end: SelectionEnd, x: number, y: number): void {
  const place = textAt(x, y)
  if (!place || !selected) return
  const moved = { ...selected, [end]: place }
  const { start, end: last } = moved
  if (rangeOf(start, start).comparePoint(last.node, last.offset) <= 0) return
  selected = moved
  showSelection(selected)
}

function blockAt(end: SelectionEnd): HTMLElement | null {
  return selected?.[end].node.parentElement?.closest<HTMLElement>(blocks) ?? null
}

/** What can be seen of the list, or of a block in it: the bars at its top cover it. */
function boundsOf(block: HTMLElement | null): Bounds {
  const view = $('messages').getBoundingClientRect()
  const bars = [$('session-title').parentElement!, $('active-goal-bar')].filter(bar => bar.checkVisibility())
  const covered = Math.max(view.top, ...bars.map(bar => bar.getBoundingClientRect().bottom))
  const inner = block?.getBoundingClientRect() ?? view
  return {
    left: Math.max(view.left, inner.left),
    right: Math.min(view.right, inner.right),
    top: Math.max(covered, inner.top),
    bottom: Math.min(view.bottom, inner.bottom),
  }
}

// The toolbar

function createToolbar(message: HTMLElement | null): HTMLElement {
  const bar = document.createElement('div')
  bar.id = 'chat-selection-actions'
  bar.className = 'text-selection-actions'
  bar.role = 'toolbar'
  bar.ariaLabel = '文本选择'
  bar.addEventListener('pointerdown', event => event.preventDefault()) // else the selection would go
  bar.append(
    drawn(html`${iconButton({ icon: 'copy', title: '复制选中文本', click: copySelection })}
      ${iconButton({ icon: 'quote', title: '引用选中文本', click: quoteSelection })}`),
  )
  appendConversationActions(bar, message, clearChatSelection, true)
  bar.append(drawn(iconButton({ icon: 'x', title: '取消选择', click: clearChatSelection })))
  return bar
}

/** The page has one selection: a touch on the composer takes it away from the text. */
function selectedText(): string {
  if (selected) showSelection(selected)
  return String(getSelection())
}

async function copySelection(): Promise<void> {
  await copyText(selectedText())
  if (selected) showSelection(selected) // pages without a clipboard copy by a selection of their own
}

function quoteSelection(): void {
  const text = selectedText()
  clearChatSelection()
  quoteIntoComposer(text)
}

function positionToolbar(): void {
  if (!selected || !toolbar) return
  const bounds = boundsOf(null)
  const boxes = [...rangeOf(selected.start, selected.end).getClientRects()].filter(
    ({ top, bottom, left, right, height }) =>
      height && bottom > bounds.top && top < bounds.bottom && right > bounds.left && left < bounds.right,
  )
  toolbar.hidden = !boxes.length
  if (!boxes.length) return
  const anchor = {
    top: Math.min(...boxes.map(box => box.top)),
    bottom: Math.max(...boxes.map(box => box.bottom)),
    left: Math.max(bounds.left, Math.min(...boxes.map(box => box.left))),
    right: Math.min(bounds.right, Math.max(...boxes.map(box => box.right))),
  }
  positionConversationMenu(toolbar, anchor, bounds)
}
