import { html, nothing, render } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { $, fromEnd } from '../../shell/frame/elements'
import { icon } from '../../shell/frame/icons'
import { emptyState, iconButton, loadingSheets } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { hooks, provide } from '../../shell/hooks'
import { afterPaint, whenAtRest } from '../../shell/later'
import { agentName, isClaude, store } from '../../shell/store'
import { cached } from '../../shell/sync/cache'
import { watchHistory } from '../../shell/sync/history'
import { holdReadingPlace } from '../../shell/sync/reading-place'
import { orderedRecords } from '../../shell/sync/records'
import { elapsedDuration, statuses } from '../../shell/text'
import type { SessionStatus, TimelineItem } from '../../shell/types'
import { warmUpMarkdown } from '../markdown/markdown'
import { isFollowing, leastHeight, updateScrollDown } from '../view-position'
import { type ConversationRow, type ConversationTurn, groupKey, isBusy, isOpen } from './conversation-rows'
import { currentTurns } from './current-turns'
import { editRefusedMessage } from './message-actions'
import { conversationMessageHtml } from './message-markup'
import { visibleMessageText } from './message-text'
import { recentSessionsView } from './recent-sessions'
import { fillVisibleBubbles } from './reply-stream'
import { toolHtml } from './tool-card'

/** So close to its end, the list stays there when it is drawn. */
const followMargin = 100
/** The newest rows are always laid out, so that the list's end is where it says. */
const nearRows = 20

export function initMessageList(): void {
  provide({ renderMessages, expectConversation: () => whenAtRest(warmUpMarkdown) })
}

/** Draws the open conversation, or the recent sessions. May be called at any time. */
export function renderMessages(): void {
  if (store.chatTouchActive || (store.current && store.chatSelectionActive)) {
    store.chatTouchPendingRender = true
    return
  }
  const list = $('message-list')
  if (!store.current) {
    render(globalThis.VantleShare ? nothing : recentSessionsView(), list)
    hooks.renderActivity?.()
    updateScrollDown()
    return
  }
  const follow = isFollowing() && fromEnd($('messages')) < followMargin
  const keepPlace = follow ? null : holdReadingPlace()
  render(conversationView(follow), list)
  markNearTurns(list)
  hooks.renderActivity?.()
  keepPlace?.()
  fillVisibleBubbles(follow)
  keepPlace?.() // what came in above has its text only now
  if (store.hasOlder) watchHistory()
  updateScrollDown()
}

function conversationView(follow: boolean) {
  const sid = store.current!.id
  const latestTurn = store.pendingTurnTimes.has(sid) ? undefined : store.turnTimes.get(sid)?.turnId
  const claudeBusy = isClaude() && isBusy(store.current?.status)
  const looks = [claudeBusy, store.detailPreferences]
  const turns = currentTurns(orderedRecords(), { ...store, latestTurn }, looks)
  const isEmpty = turns.every(({ key }) => key === 'load-history')
  const shown = (row: ConversationRow) => shownBy(row, claudeBusy)
  const row = (row: ConversationRow) => guard(shown(row), () => rowOrNotice(row))
  const shownInTurn = (rows: ConversationRow[]) => {
    const all: unknown[] = [] // `flatMap` is several times slower, and this may run for hundreds of turns
    for (const row of rows) all.push(row.key, ...shown(row))
    return all
  }
  const turnView = ({ rows }: ConversationTurn) =>
    rows[0]!.kind === 'older'
      ? rowView(rows[0]!)
      : guard(shownInTurn(rows), () => html`<div class="turn">${repeat(rows, row => row.key, row)}</div>`)
  return html`${repeat(
    newestFirst(turns, follow),
    turn => turn.key,
    turn => guard([turn.lively ? {} : turn], () => turnView(turn)),
  )}${isEmpty ? emptyList() : nothing}`
}

/** The opening of a session that has had a frame with its messages, and one that waits for that frame. */
let painted = -1
let painting = -1

/** The first frame of a conversation has only what fills the view. The rest comes right after it, above. */
function newestFirst(turns: ConversationTurn[], follow: boolean): ConversationTurn[] {
  const opening = store.selecting
  if (painted === opening) return turns
  let first = turns.length
  for (let room = innerHeight; first > 0 && room > 0; ) {
    for (const row of turns[--first]!.rows)
      room -= leastHeight(row.kind === 'message' ? visibleMessageText(row.item) : '')
  }
  if (!follow || !first) {
    if (turns.length) painted = opening
    return turns
  }
  if (painting !== opening) {
    painting = opening
    const drawRest = () => {
      painted = opening
      if (store.selecting === opening) renderMessages()
    }
    afterPaint(drawRest)
  }
  return turns.slice(first)
}

/** Only the host knows that a conversation is new: until it has answered, there may be much in it. */
function emptyList() {
  return store.historyReady ? emptyState('terminal', agentName(), '新对话') : loadingSheets()
}

/** Everything that a row's look depends on: it is drawn again only when one of these has changed. */
function shownBy(row: ConversationRow, claudeBusy: boolean): unknown[] {
  switch (row.kind) {
    case 'message': {
      const { item } = row
      if (item.type === 'plan') return [{}] // its button depends on the run
      if (item.type !== 'userMessage') return [item]
      if (!('messageId' in item)) return [item, claudeBusy]
      const queued = store.messageQueue.find(({ id }) => id === item.messageId)
      return [item, queued?.status, store.current?.manually_stopped]
    }
    case 'note':
      return [row.item, row.repeats]
    case 'steps': {
      const open = isOpen(store, row.key, row.done)
      const cards = open
        ? row.items.flatMap(item => [item, isOpen(store, item.id, item.completed === true)])
        : []
      return [row.items.length, row.done, open, ...cards]
    }
    case 'outcome':
      return [row.metric, row.planned]
    default:
      return []
  }
}

/** A row that can't be drawn costs that row alone. */
function rowOrNotice(row: ConversationRow) {
  try {
    return rowView(row)
  } catch {
    return html`<div class="system-note" data-item=${row.key}>这条消息无法显示</div>`
  }
}

function rowView(row: ConversationRow) {
  switch (row.kind) {
    case 'older': // shell/sync/history.ts fills it
      return html`<div class="load-history" role="status" aria-live="polite" aria-busy="false"></div>`
    case 'message':
      return conversationMessageHtml(row.item)
    case 'note':
      return noteView(row.item, row.repeats)
    case 'steps':
      return stepsView(row.key, row.items, row.done)
    case 'outcome':
      return html`<div class="turn-meta" data-item=${row.key}>${turnOutcome(row.metric.status, row.planned)} · 已用时 ${elapsedDuration(row.metric.start, row.metric.end)}</div>`
  }
}

function noteView(item: TimelineItem, repeats: number) {
  const { text, error, modelNotice } = item
  if (!modelNotice) {
    const count = repeats > 1 ? ` · 已重复 ${repeats} 次` : ''
    return html`<div class=${error ? 'system-note error' : 'system-note'} data-item=${item.id}>${text}${count}</div>`
  }
  return html`<div class="system-note model-notice" data-item=${item.id}>${text}${
    modelNotice.retryMessage
      ? iconButton({
          icon: 'pencil',
          title: '修改该提问',
          name: 'edit-refused-message',
          small: true,
          click: () => editRefusedMessage(item),
        })
      : nothing
  }</div>`
}

/** Steps are drawn only while their group is open: a long turn costs one line. */
function stepsView(key: string, items: TimelineItem[], done: boolean) {
  const open = isOpen(store, key, done)
  const card = (item: TimelineItem) => {
    const completed = item.completed === true
    const shown = isOpen(store, item.id, completed)
    return toolHtml(item, { open: shown, toggle: event => toggle(event, [item.id], shown, completed) })
  }
  function toggleAll(event: Event): void {
    const names = items.map(groupKey)
    toggle(event, names.slice(names.indexOf(key)), open, done) // earlier ones would rename the group
  }
  return html`<details class="process-group" data-item=${key} data-completed=${String(done)} ?open=${open}>
    <summary @click=${toggleAll}>${icon('list-tree')}执行过程 · ${items.length} 项${icon('chevron-down')}</summary>
    ${open ? html`<div class="line">${repeat(items, item => item.id, card)}</div>` : nothing}
  </details>`
}

function toggle(event: Event, keys: string[], open: boolean, completed: boolean): void {
  event.preventDefault() // the template opens and closes it
  const preferences = new Map(store.detailPreferences)
  for (const key of keys) preferences.set(key, { open: !open, completed })
  store.detailPreferences = preferences
  void cached(`details:${store.current?.id}`, [...store.detailPreferences])
  renderMessages()
}

/** How a turn has ended; `planned` says that it has brought a plan. */
export function turnOutcome(status: string, planned: boolean): string {
  if (planned && status === 'completed') return '计划已生成'
  return statuses[status as SessionStatus] ?? '回复是否结束尚不清楚'
}

let near: Element[] = []

/** Turns out of view aren't laid out, but the newest always are: the list's end is where it says. */
function markNearTurns(list: Element): void {
  const newest: Element[] = []
  let rows = 0
  for (let turn = list.lastElementChild; turn && rows < nearRows; turn = turn.previousElementSibling) {
    newest.push(turn)
    rows += turn.childElementCount
  }
  for (const turn of near) if (!newest.includes(turn)) turn.removeAttribute('data-near')
  for (const turn of newest) turn.toggleAttribute('data-near', true)
  near = newest
}
