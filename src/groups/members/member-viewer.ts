/*
 * Shows the session of a group member in a dialog, for reading only, and pages back through its
 * history. `held` is the stretch of history on display: `load` replaces it with the newest page,
 * and `loadOlder` joins an earlier page to it. The paging helper decides when to load and then
 * draws, and each drawing reads `held`, `readingOlder` and the state of the loads anew. While the
 * user reads older messages, the regular refresh is skipped until a reset.
 */
import '../pages.css'
import { html, nothing } from 'lit-html'
import { asMarkdown } from '../../conversation/markdown/markdown-text'
import { childConversation } from '../../conversation/messages/child-conversation'
import { isStep } from '../../conversation/messages/conversation-rows'
import { toolHtml } from '../../conversation/messages/tool-card'
import { type PageKind, pagedLoads } from '../../runtime/paged-loads'
import { listOf } from '../../shell/border'
import { openPage } from '../../shell/frame/dialog'
import { fromEnd } from '../../shell/frame/elements'
import { mergeById } from '../../shell/frame/loads'
import { emptyState, iconButton } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { route } from '../../shell/route'
import { unlessDead } from '../../shell/sync/dead-request'
import { conversationMark, markRead } from '../../shell/sync/read-marks'
import { isNamed, usableItem } from '../../shell/sync/replies'
import { api } from '../../shell/transport'
import type { HistoryPage, TimelineItem } from '../../shell/types'

/**
 * Limit given to the merge when older items are joined. At 40 items a page, that is four pages.
 */
const maxItems = 160
/**
 * A feed scrolled to less than this from its end counts as showing the newest message.
 */
const readWithin = 80
const period = 5_000

/** A member's own session, to be read without leaving the group. */
export function showGroupMemberConversation(member: { name?: string; session_id?: string }): void {
  const { session_id: sid = '' } = member
  const name = member.name || '成员'
  const page = openPage('group-member-session', name, { conversation: '返回群聊' })
  let held: Pick<HistoryPage, 'items' | 'before' | 'hasMore' | 'historyRevision'> | undefined
  /** The newest page would push out what the user is reading. */
  let readingOlder = false

  async function read(before?: number): Promise<HistoryPage> {
    const reply = await page.reply(
      unlessDead(api<HistoryPage>(route`/sessions/${sid}/history?limit=40&before=${before}`)),
    )
    return { ...reply, items: listOf(reply.items).filter(isNamed).map(usableItem) }
  }

  async function load(kind: PageKind): Promise<void> {
    // Without older items to fetch, an "older" load goes on and reads the newest page.
    if (kind === 'older' && held?.hasMore) return loadOlder(held)
    // Stops the periodic load only; a "reset" passes and brings the user back to the end.
    if (kind === 'newest' && readingOlder) return
    const newest = await read()
    // Measured after the reply but before it is drawn, so it tells where the user stands in the
    // rows still on screen.
    const seen = kind === 'reset' || fromEnd(page.part('child-feed')) < readWithin
    // The mark never moves back: with a cursor of 50 and a mark of 60, it stays at 60.
    if (seen && newest.cursor > 0) markRead(sid, Math.max(newest.cursor, conversationMark(sid)))
    held = newest
    readingOlder = false
  }

  async function loadOlder(newer: NonNullable<typeof held>): Promise<void> {
    const older = await read(newer.before ?? 0)
    // A differing revision means that the history was rewritten between the two reads, so the
    // pages don't fit together. Where the held page has no revision, they are taken to match.
    readingOlder = newer.historyRevision === undefined || newer.historyRevision === older.historyRevision
    // On a match, `before` and `hasMore` come from the older page, so the next load continues from
    // there. Otherwise the held items stay and paging up ends.
    held = readingOlder
      ? { ...older, items: mergeById(older.items, newer.items, maxItems) }
      : { ...newer, hasMore: false }
    // Thrown only after the state is set. As `readingOlder` is false by now, the next periodic
    // load may bring the newest page.
    if (!readingOlder) throw new Error('会话记录已更新，请点击右上角查看最新消息')
  }

  function rowsView() {
    if (!held) return loads.error ? nothing : html`<p class="system-note" role="status">正在加载会话…</p>`
    return html`<p class="system-note">${held.hasMore ? '上滑查看更早消息' : '已到最早消息'}</p>
      ${repeat(
        held.items,
        ({ id }) => id,
        item => itemView(item, name, sid),
      )}
      ${held.items.length ? nothing : emptyState('messages-square', '暂无会话消息')}`
  }

  // `draw` is wrapped in a function because it is declared below and has no value yet at this
  // point.
  const loads = pagedLoads(page.signal, { load, draw: toEnd => draw(toEnd), every: () => period })
  const draw = childConversation(page, {
    older: loads.older,
    latest: loads.reset,
    retry: loads.retry,
    view: () => ({
      head: html`<div class="toolbar group-viewer-bar">
        <span class="note">成员工作会话 · 只读</span>
        ${iconButton({
          icon: 'refresh-cw',
          title: '回到最新消息',
          spinning: loads.running === 'reset',
          click: loads.reset,
        })}
      </div>`,
      rows: rowsView(),
      loading: loads.running === 'older' ? 'older' : undefined,
      hasOlder: held?.hasMore === true,
      behind: readingOlder,
      error: loads.error,
    }),
  })
  // Starts only when `loads` and `draw` both exist, since each uses the other.
  loads.start()
}

/** What the host wrote for the agent stands as it is, the header of a group task included. */
function itemView(item: TimelineItem, name: string, sid: string) {
  if (isStep(item)) return html`<div class="process-group" data-item=${item.id}>${toolHtml(item)}</div>`
  const parts = listOf(item.content).filter(part => part.type === 'text')
  // The item's own text wins; otherwise its text parts are joined with a blank line between them,
  // so "a" and "b" give two paragraphs.
  const text = item.text || parts.map(part => part.text ?? '').join('\n\n')
  const own = item.type === 'userMessage'
  // The user's words are shown as plain text, and only the other messages are rendered as
  // Markdown.
  const bubble = own
    ? html`<div class="bubble">${text}</div>`
    : html`<div class="bubble" data-writer=${sid} ${asMarkdown(text)}></div>`
  return html`<article class="message ${own ? 'user' : 'assistant'}" data-item=${item.id}>
    <div class="label">${own ? '用户' : name}</div>${text ? bubble : nothing}
  </article>`
}
