import './child-conversation.css'
import { html, nothing } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import type { Page } from '../../shell/frame/dialog'
import { fromEnd } from '../../shell/frame/elements'
import { icon } from '../../shell/frame/icons'
import { failureBanner, iconButton } from '../../shell/frame/parts'
import { afterPaint } from '../../shell/later'
import { keepReadersPlace } from '../view-position'

/** Another agent's conversation, as it stands. */
export interface ChildView {
  /** Stands above the list. */
  head?: unknown
  /** The messages, each an element with a `data-item`. */
  rows: unknown
  /** Which end of the list is being read. */
  loading?: 'older' | 'newest'
  hasOlder: boolean
  /** New messages are being left out: the way to them is always offered. */
  behind: boolean
  error: string
}

interface ChildReader {
  view(): ChildView
  /** The reader is at the top, there is more, and nothing is being read. */
  older(): void
  /** They want the newest messages. */
  latest(): void
  retry(): void
}

/** Distances from the list's ends, in px. */
const nearTop = 60
export const nearEnd = 80
const farFromEnd = 100

/**
 * Fills a page with a conversation that can only be read, and gives the function that draws it again. A reader
 * at its end stays there, any other keeps their place. The rows wait while text is selected in them.
 */
export function childConversation(page: Page, reader: ChildReader): (toEnd?: boolean) => void {
  let shown = reader.view()
  let far = false
  /** A draw that waits for the end of a selection. */
  let owed: { toEnd: boolean } | undefined

  function paint(): void {
    const { head = nothing, rows, loading, behind, error } = shown
    page.draw(html`
      ${head}
      <div id="child-feed" class="conversation-feed scrolling" tabindex="0" @scroll=${() => look(true)}>
        ${historyProgress(loading === 'older')}${guard([rows], () => rows)}${historyProgress(loading === 'newest')}
      </div>
      <div class="child-scroll" ?hidden=${!far && !behind}>
        ${iconButton({ icon: 'arrow-down', title: '回到底部', name: 'child-scroll-down', click: reader.latest })}
      </div>
      ${failureBanner(error, reader.retry)}`)
  }

  /** After a failure only the reader asks for older messages: the page would never stop trying. */
  function look(byReader: boolean): void {
    if (far !== fromEnd(feed) > farFromEnd) {
      far = !far
      paint()
    }
    const mayAsk = shown.hasOlder && !shown.loading && !owed && (byReader || !shown.error)
    if (mayAsk && feed.scrollTop < nearTop) reader.older()
  }

  function draw(toEnd = false): void {
    if (page.signal.aborted) return
    const selection = getSelection()
    const selects = selection && !selection.isCollapsed && feed.contains(selection.anchorNode)
    const wantsEnd = toEnd || owed?.toEnd === true
    owed = selects ? { toEnd: wantsEnd } : undefined
    shown = selects ? { ...reader.view(), rows: shown.rows } : reader.view()
    keepReadersPlace(feed, selects ? 0 : wantsEnd ? Infinity : nearEnd, paint)
    look(false)
    const fresh = feed.querySelectorAll(':scope > [data-item]:not([data-measured])')
    if (fresh.length) afterPaint(() => markMeasured(fresh))
  }

  paint()
  const feed = page.part<HTMLElement>('child-feed')
  document.addEventListener('selectionchange', () => owed && draw(), { signal: page.signal })
  return draw
}

/** The browser has seen how high these rows are: out of view they may now rest, and nothing will jump. */
function markMeasured(rows: Iterable<Element>): void {
  for (const row of rows) row.toggleAttribute('data-measured', true)
}

/** It takes no room, so that nothing moves when it comes and goes. */
function historyProgress(loading: boolean) {
  return html`<div class="child-progress">${
    loading
      ? html`<span role="status" aria-label="正在加载消息">${icon('loader-circle', 'spin')}</span>`
      : nothing
  }</div>`
}
