/*
 * Draws the messages that wait in the open session and connects their buttons with the queue's
 * actions. Each drawing first reconciles the outbox with the host's queue, then collects host rows
 * and local rows, and renders them below the reason for waiting and the header of a running edit.
 * Actions on the host need a host row, so local rows show these buttons disabled. Between drawings
 * only the ids last shown are remembered, to notice new rows. Other modules ask for a drawing
 * through the renderQueue hook.
 */
import { html, nothing, render } from 'lit-html'
import { $ } from '../../shell/frame/elements'
import type { IconName } from '../../shell/frame/icons'
import { icon } from '../../shell/frame/icons'
import { iconButton } from '../../shell/frame/parts'
import { keyed, repeat } from '../../shell/frame/repeat'
import { hooks, provide } from '../../shell/hooks'
import { isClaude, isWatching, store } from '../../shell/store'
import { outbox } from '../../shell/sync/sending/outbox'
import type { OutboxEntry, QueueEntry } from '../../shell/types'
import { updateScrollDown } from '../view-position'
import { recoverQueuedMessage } from './delivery-recovery'
import { type LocalQueueRow, queueDeliveryState } from './delivery-state'
import { adoptHostQueue, echoes } from './host-queue'
import { cancelEdit, cancelQueued, editQueued, moveToTop, supplement } from './queue-actions'
import { queueEditConflict } from './queue-edit-conflict'

type QueueRow = QueueEntry | LocalQueueRow

/** What the last drawing showed: a new row is announced, the rows of another session are not. */
let drawn: { sid: string; ids: Set<string> } | null = null

/**
 * Callers use hooks.renderQueue?.(), so before this has run their requests pass without a drawing.
 */
export function initQueuePanel(): void {
  provide({ renderQueue })
}

/** Brings the device's messages in step with the host's queue, and draws what waits for the open session. */
export function renderQueue(): void {
  const sid = store.current?.id ?? ''
  hooks.renderClaudeSuggestion?.()
  // Must run before the rows are collected: it can drop host rows already sent and change the
  // state and queueOnly of entries, and queuedRows reads all of these.
  adoptHostQueue()
  const rows = queuedRows()
  const edited = store.queueEdits.get(sid)

  // Compares with the previous drawing, so it has to stand before drawn is replaced. With a shown
  // in s1, a drawing of a and b flashes the button; a switch to s2 doesn't, nor does the very
  // first drawing.
  if (drawn?.sid === sid && rows.some(row => !drawn?.ids.has(row.id))) hooks.flashQueueButton?.()
  drawn = { sid, ids: new Set(rows.map(row => row.id)) }
  render(queueView(rows, sid, edited), $('queue'))
  // An emptied panel closes itself, but not during an edit: its header holds the button to leave
  // the edit.
  if (!edited && !rows.length && store.composerPanel === 'queue') hooks.setComposerPanel?.(null)
  hooks.renderQuickTools?.()
  updateScrollDown()
}

/** What waits for the open session: the host's rows, then those that the host doesn't list yet. */
export function queuedRows(): QueueRow[] {
  const listed = new Set(store.messageQueue.map(row => row.id))
  // An id in both lists appears once, as the host's row. Entries that are 'failed' are left out; a
  // rejected one stays and can explain why others wait.
  const unlisted = [...outbox().values()].filter(
    ({ messageId, queueOnly, state }) => queueOnly && state !== 'failed' && !listed.has(messageId),
  )
  // Collecting the echoes walks through all records, so it is done only when there is something to
  // compare. A message already in the conversation is not shown as waiting too.
  const echoed = unlisted.length ? echoes() : null
  const local = unlisted.filter(entry => !echoed?.has(entry.messageId))
  return [...store.messageQueue, ...local.map(localRow)]
}

function localRow({ messageId: id, body, serverSeen, deliveryError: error }: OutboxEntry): LocalQueueRow {
  // The host has seen this message but doesn't list it, so its fate is open and it counts as
  // failed. One that the host has not seen is still being submitted.
  return { id, body, status: serverSeen ? 'failed' : 'submitting', error, local: true }
}

/** Whether a message may be handed to the agent while it works. */
export function canSupplement(row?: QueueEntry): boolean {
  if (!row || store.current?.status !== 'running') return false
  if (row.status !== 'queued' || row.channel === 'group-inbox') return false
  // For Claude, goals and slash commands can't join running work. Leading blanks don't hide a
  // command: '  /review' is refused as well.
  return !isClaude() || !(row.body.goal || row.body.text.trimStart().startsWith('/'))
}

function queueView(rows: QueueRow[], sid: string, edited: string | undefined) {
  return html`${waitingReason(rows, sid)}${edited ? editHeader(sid) : nothing}${repeat(
    rows,
    row => row.id,
    (row, position) => rowView(row, position, row.id === edited),
  )}${rows.length || edited ? nothing : html`<p class="queue-empty">暂无排队消息</p>`}`
}

function editHeader(sid: string) {
  // Both forms of the button call cancelEdit. It ends the edit, or opens the page about the
  // conflict when there is one.
  const conflict = Boolean(queueEditConflict(sid))
  return html`<div class="queue-editing"><span>${conflict ? '编辑状态已变化，草稿保留' : '编辑排队消息'}</span>${iconButton(
    {
      icon: conflict ? 'info' : 'undo-2',
      title: conflict ? '查看编辑状态' : '取消编辑',
      name: 'queue-edit-cancel',
      ends: !conflict,
      small: true,
      click: cancelEdit,
    },
  )}</div>`
}

function rowView(row: QueueRow, position: number, edited: boolean) {
  const { id, body, status } = row
  const host = 'local' in row ? undefined : row
  const locked = isWatching() || host?.sharedEditable === false
  // Comes from the host's status, so a message held by an edit on another device is marked too,
  // while edited means the edit of this page alone.
  const paused = status === 'editing'
  const state = paused
    ? { icon: 'pencil' as const, title: '编辑中 · 已暂停发送', label: '编辑中 · 已暂停发送' }
    : queueDeliveryState(row)
  const text = body.text || '附件消息'
  const button = (
    name: string,
    title: string,
    symbol: IconName,
    usable: boolean,
    work: (event: Event, row: QueueEntry) => void,
    ends = false,
  ) => {
    const click = (event: Event) => host && work(event, host)
    // Three things disable a button: a local row, a locked one, or a state that doesn't fit the
    // action. The click checks for the host row once more because the actions need one.
    const disabled = !host || locked || !usable
    return iconButton({ name, title, icon: symbol, disabled, click, ends, small: true })
  }
  const waits = status === 'queued'
  // A message on its way to the agent can no longer be taken back, so cancelling is closed for
  // these two states.
  const leaves = status === 'sending' || status === 'interrupting'
  // A new one wherever the row has moved: it takes no press that was on its way to another message.
  const cancelButton = keyed(position, button('queue-cancel', '取消排队', 'x', !leaves, cancelQueued, true))

  return html`<div class=${edited || paused ? 'queued-message is-editing' : 'queued-message'} data-queue-id=${id}
    @pointerdown=${(event: PointerEvent) => hooks.queuePreviewStart?.(event, text)}>
    ${button('queue-top', '置顶排队消息', 'arrow-up-to-line', waits && position > 0, moveToTop)}
    <span class="queue-order">${position + 1}</span>
    <span class=${status === 'failed' ? 'queue-status pending' : 'queue-status'} role="img" title=${state.title}
      aria-label=${state.label}>${icon(state.icon, state.icon === 'loader-circle' ? 'spin' : '')}</span>
    <span class="queue-text">${body.goal ? '目标 · ' : ''}${text}</span>
    ${status === 'failed' ? recoverButton(id, locked) : nothing}
    ${button('queue-steer', '补充到当前任务', 'corner-up-left', canSupplement(host), supplement)}
    ${button('queue-edit', '编辑排队消息', 'pencil', waits || paused, editQueued)}
    ${cancelButton}
  </div>`
}

function recoverButton(id: string, locked: boolean) {
  return iconButton({
    name: 'queue-recover',
    icon: locked ? 'refresh-cw' : 'info',
    title: locked ? '确认发送状态' : '查看消息状态',
    small: true,
    disabled: locked,
    // Passes the session open at the click, together with the id of the row.
    click: () => store.current && recoverQueuedMessage(store.current.id, id),
  })
}

type Way = { text: string; open(sid: string): void }

/**
 * Closes the composer panel before it opens the other view. The 'request' way doesn't use this, as
 * it switches to another panel instead.
 */
function leaveFor(open: (sid: string) => void) {
  return (sid: string) => {
    hooks.setComposerPanel?.(null)
    open(sid)
  }
}

/**
 * The hook is looked up at the click, so it may be provided after this module has loaded.
 */
const settings: Way = { text: '查看设置', open: leaveFor(() => hooks.sessionSettings?.()) }
const actions: Way = { text: '会话操作', open: leaveFor(sid => hooks.sessionMenu?.(sid)) }

/** Where the user can do something about a message that waits. */
const waysOut: Record<string, Way> = {
  settings,
  'settings-failed': settings,
  'model-ready': settings,
  request: { text: '处理请求', open: () => hooks.setComposerPanel?.('questions') },
  paused: actions,
  connection: actions,
  refused: { text: '处理', open: sid => recoverQueuedMessage(sid, refusedMessage(sid)!) },
}

/**
 * Takes the first rejected entry in the outbox's order; with several, the next one comes up once
 * this one is no longer rejected.
 */
function refusedMessage(sid: string): string | undefined {
  return [...outbox(sid).values()].find(({ state }) => state === 'rejected')?.messageId
}

function waitingReason(rows: QueueRow[], sid: string) {
  // Finds the first queued host row that carries a message; its reason goes before a refusal on
  // this device.
  const row = store.messageQueue.find(
    ({ status, waiting }) => status === 'queued' && typeof waiting?.message === 'string',
  )
  // A refusal is named only while some local row is on display; without one it holds back nothing
  // that the panel shows.
  const heldBack = rows.some(row => 'local' in row) && refusedMessage(sid)
  const reason =
    row?.waiting ?? (heldBack && { code: 'refused', message: '前面有消息提交被拒绝，处理后继续提交' })
  if (!reason) return nothing
  const { code, message = '' } = reason
  // A code without an entry still shows its message, just without a button.
  const known = Object.hasOwn(waysOut, code) && waysOut[code]
  const way = known === actions && globalThis.VantleShare ? false : known // a guest has no session menu
  // The session is compared again at the click, because another one may have been opened since the
  // drawing.
  const go = () => way && store.current?.id === sid && way.open(sid)
  return html`<div class="queue-waiting-reason" role="status"><span>${message.slice(0, 240)}</span>${
    way
      ? html`<button class="queue-wait-action command small" type="button" @click=${go}>${way.text}</button>`
      : nothing
  }</div>`
}
