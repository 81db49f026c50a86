import { html, nothing, render } from 'lit-html'
import { keepReadersPlace, updateScrollDown } from '../../conversation/view-position'
import { $, fromEnd } from '../../shell/frame/elements'
import { activeServerProfile, isAppForeground, reducesMotion } from '../../shell/host'
import { store } from '../../shell/store'
import { updateHistoryFeedback } from '../../shell/sync/history'
import { renderCompletionBadges } from '../../shell/sync/read-marks'
import { raiseGroupMark, synchronizeGroupReads } from '../reads'
import { conversationId } from '../state'
import { latestSeq, maxMessages } from './chat-window'
import { feedRows } from './feed-rows'
import type { OpenChat } from './open-chat'
import { rowTexts } from './row-texts'

/** Distances in px: from the feed's end, from its top, and of a finger's pull. */
const followsWithin = 70
const readWithin = 80
const nearTop = 80
const pullDistance = 24
const ringTime = 1_500

/** Keeps a group's messages in the element: the reader's place, older rows on demand, and the read mark. */
export function mountFeed(chat: OpenChat, feed: HTMLElement) {
  const { gid, signal } = chat
  /** The reader is at the end, and stays there when the feed or a row changes its size. */
  let pinned = true
  let previousTop = 0
  let loadingOlder = false
  let readStamp = ''
  /** The row that the view is on its way to: the end must not pull it back. */
  let ringed: Element | undefined
  let ringTimer: ReturnType<typeof setTimeout> | undefined

  // A keyboard, a growing composer, a formula that is set late.
  const sizes = new ResizeObserver(entries => {
    for (const { target } of entries) if (!target.isConnected) sizes.unobserve(target)
    if (isPinned()) feed.scrollTop = feed.scrollHeight
    if (pinned) previousTop = feed.scrollTop
    look()
  })
  const watchSize = (row?: Element) => row && sizes.observe(row)
  sizes.observe(feed)
  signal.addEventListener('abort', () => sizes.disconnect())

  const texts = rowTexts(signal, change => keepPlace(change, 0))
  const hasOlder = () => Boolean(chat.state?.has_more && chat.state.messages.length < maxMessages)

  /** The reader may have left the end in this very frame, before any event has told of it. */
  function isPinned(): boolean {
    if (!feed.clientHeight) return pinned // behind another view every place measures as the end
    if (ringed) pinned = false
    else if (feed.scrollTop < previousTop) pinned = fromEnd(feed) < 2
    return pinned
  }

  function paint(): void {
    render(
      html`<div id="group-older" class="load-history" role="status" aria-label="加载更早消息"
        ?hidden=${!hasOlder()}></div>
        ${chat.state ? feedRows(chat, chat.state, { row: watchSize, text: texts.slot }) : nothing}`,
      feed,
    )
    texts.fillNewest()
  }

  function keepPlace(change: () => void, margin: number): void {
    keepReadersPlace(feed, isPinned() ? Number.POSITIVE_INFINITY : margin, change)
    if (pinned) previousTop = feed.scrollTop
  }

  function draw(toEnd = false): void {
    if (toEnd) {
      ring(undefined)
      pinned = true
      previousTop = feed.scrollTop
    }
    keepPlace(paint, followsWithin)
    look()
  }

  function goTo(id: string): boolean {
    const row = feed.querySelector(`:scope > [data-group-message="${CSS.escape(id)}"]`)
    if (!row) return false
    ring(row)
    row.scrollIntoView({ block: 'center', behavior: reducesMotion() ? 'instant' : 'smooth' })
    return true
  }

  function ring(row: Element | undefined): void {
    ringed?.removeAttribute('data-ringed')
    ringed = row
    row?.toggleAttribute('data-ringed', true)
    feed.toggleAttribute('data-laid-out', Boolean(row)) // the way there has its true length
    clearTimeout(ringTimer)
    if (row) ringTimer = setTimeout(() => ring(undefined), ringTime)
  }

  /** What follows from where the reader is. */
  function look(): void {
    if (signal.aborted) return
    updateScrollDown()
    const { state, confirmed } = chat
    const inSight = isAppForeground() && store.appView === 'chat' && !$<HTMLDialogElement>('modal').open
    if (!state || !confirmed || state.has_newer || !inSight || fromEnd(feed) > readWithin) return
    if (feed.closest('[inert]')) return // a reader covers it
    const { notification_seq, read_links } = state
    const stamp = JSON.stringify([latestSeq(state), notification_seq, read_links])
    if (stamp === readStamp) return
    readStamp = stamp
    raiseGroupMark(gid, latestSeq(state))
    synchronizeGroupReads([{ id: gid, read_links }])
    if (notification_seq)
      globalThis.Native?.conversationRead?.(
        activeServerProfile,
        conversationId(gid),
        String(notification_seq),
      )
    renderCompletionBadges()
  }

  async function loadOlder(): Promise<void> {
    if (loadingOlder || !hasOlder()) return
    const marker = feed.firstElementChild as HTMLElement
    loadingOlder = true
    updateHistoryFeedback(marker, true)
    await chat.loadOlder()
    updateHistoryFeedback(marker, false)
    loadingOlder = false
    previousTop = feed.scrollTop
  }

  function scrolled(): void {
    const up = feed.scrollTop < previousTop
    pinned = isPinned() || (!up && fromEnd(feed) < followsWithin)
    previousTop = feed.scrollTop
    look()
    if (up && feed.scrollTop < nearTop) void loadOlder()
  }

  /** A feed that is too short to scroll never comes to its top. */
  function askedForOlder(): void {
    if (feed.scrollHeight <= feed.clientHeight + 2 && !String(getSelection())) void loadOlder()
  }

  let touchedAt: number | undefined
  const listen = <K extends keyof HTMLElementEventMap>(
    type: K,
    hear: (event: HTMLElementEventMap[K]) => unknown,
  ) => feed.addEventListener(type, hear, { signal, passive: true })
  listen('scroll', scrolled)
  listen('wheel', ({ deltaY }) => deltaY < 0 && askedForOlder())
  listen('touchstart', ({ touches }) => (touchedAt = touches.length === 1 ? touches[0]!.clientY : undefined))
  listen(
    'touchmove',
    () => document.activeElement instanceof HTMLTextAreaElement && document.activeElement.blur(),
  )
  listen('touchcancel', () => (touchedAt = undefined))
  listen('touchend', ({ changedTouches: [finger] }) => {
    if (finger && touchedAt !== undefined && finger.clientY - touchedAt > pullDistance) askedForOlder()
    touchedAt = undefined
  })
  $('modal').addEventListener('close', look, { signal })

  return { render: draw, look, goTo }
}
