import { html } from 'lit-html'
import { clockTime } from '../shell/dates'
import { openPage, type Page } from '../shell/frame/dialog'
import { $ } from '../shell/frame/elements'
import { icon } from '../shell/frame/icons'
import { mergeById } from '../shell/frame/loads'
import { emptyState, iconButton } from '../shell/frame/parts'
import { repeat } from '../shell/frame/repeat'
import { provide } from '../shell/hooks'
import { activeServerProfile, readPreference, writePreference } from '../shell/host'
import { store } from '../shell/store'
import { copyText } from '../shell/text'
import type { SessionEventRow } from '../shell/types'

const listLength = 100

/** Each list is read once: callers change its rows in place, and save one of them. */
const lists = new Map<string, SessionEventRow[]>()

export function initSessionEvents(): void {
  provide({ sessionEventList, saveSessionEvent, resolveQueueNotice, dropSessionEvents })
  $('session-events').addEventListener('click', showSessionEvents)
}

/** What happened in a session out of the user's sight, oldest first. Without a session: on the whole server. */
export function sessionEventList(profile: string, sid: string): SessionEventRow[] {
  const key = listKey(profile, sid)
  let list = lists.get(key)
  if (!list) {
    list = storedRows(key)
    lists.set(key, list)
  }
  return list
}

const listKey = (profile: string, sid: string) => `session-events:${profile}:${sid || 'server'}`

/** Uploads once stood in the log, too: they have a page of their own by now. */
const formerUploads = /上传|文件已保存|转存/

function storedRows(key: string): SessionEventRow[] {
  const stored = readPreference<unknown>(key, [])
  if (!Array.isArray(stored)) return []
  const rows: SessionEventRow[] = stored.filter(row => row?.title && !formerUploads.test(row.title))
  const detail = '上传状态未确认，请检查目标目录后再重试'
  return rows
    .slice(-listLength)
    .map(row => (row.status === 'running' ? { ...row, status: 'unknown', detail } : row))
}

/** Stores a new row, or one that was changed in place. */
export function saveSessionEvent(row: SessionEventRow): void {
  const list = sessionEventList(row.profile, row.sid)
  if (!list.includes(row)) list.push(row)
  list.splice(0, list.length - listLength)
  // The rows quote the agent, and a guest's device keeps nothing of the conversation.
  if (!globalThis.VantleShare) {
    const key = listKey(row.profile, row.sid)
    writePreference(key, mergeById(storedRows(key), [row]).slice(-listLength)) // another tab adds rows of its own
  }
  updateSessionEvents()
}

const endings: Record<string, { title: string; detail: string }> = {
  sent: { title: '排队消息已发送', detail: 'Agent 已确认接收，无需重复发送。' },
  cancelled: { title: '排队消息已取消', detail: '已从发送队列移除。' },
  queued: { title: '排队消息已恢复等待', detail: '服务端已恢复托管，等待发送。' },
  editing: { title: '排队消息已恢复等待', detail: '服务端已恢复托管，等待发送。' },
}

/** Says in the log what became of a message in doubt. One that was sent stays sent, whatever is heard later. */
export function resolveQueueNotice(profile: string, sid: string, queueId: string, outcome: string): void {
  const ending = Object.hasOwn(endings, outcome) && endings[outcome]
  if (!ending || !queueId) return
  for (const row of sessionEventList(profile, sid)) {
    const settled = row.status === 'completed' && [endings.sent!.title, ending.title].includes(row.title)
    if (row.queueId !== queueId || settled) continue
    saveSessionEvent(Object.assign(row, ending, { status: 'completed', receiptRetryAt: undefined }))
  }
}

/** Forgets the logs of sessions that are gone. */
function dropSessionEvents(sids: string[]): void {
  for (const sid of sids) {
    const key = listKey(activeServerProfile, sid)
    lists.delete(key)
    writePreference(key, null)
  }
}

let page: Page | null = null

/** Marks the log's button while an upload runs, and brings the log up to date where it is open. */
export function updateSessionEvents(redraw = true): void {
  const sid = store.current?.id
  const uploads = [...store.uploadTasks.values()].some(
    task =>
      task.status === 'running' && task.profile === activeServerProfile && (!task.sid || task.sid === sid),
  )
  $('session-events').classList.toggle('has-running-event', uploads)
  if (redraw) page?.draw(eventsView(recentEvents()))
}

export function showSessionEvents(): void {
  page = openPage('session-events', '会话事件', { session: store.current?.id })
  updateSessionEvents()
}

/** What happened in the open session and on its server, newest first. */
function recentEvents(): SessionEventRow[] {
  const sid = store.current?.id
  const own = sid ? sessionEventList(activeServerProfile, sid) : []
  const rows = [...own, ...sessionEventList(activeServerProfile, '')]
  rows.reverse() // of two in the same millisecond, the later one comes first
  return rows.sort((one, other) => other.time - one.time).slice(0, listLength)
}

function eventsView(rows: SessionEventRow[]) {
  if (!rows.length) return emptyState('bell', '暂无会话事件')
  return html`<div id="session-event-list">${repeat(rows, row => row.id, eventView)}</div>`
}

function eventView({ id, status, title, detail, time, paths = [] }: SessionEventRow) {
  return html`<section id="session-event-${id}" class="row">${statusIcon(status)}<div class="words"><b>${title}</b><small>${detail}</small>${paths.map(savedPath)}</div>${timeOfDay(time)}</section>`
}

/** How a piece of work stands. */
export function statusIcon(status: string) {
  switch (status) {
    case 'running':
      return icon('loader-circle', 'spin')
    case 'completed':
      return icon('circle-check', 'ok')
    case 'cancelled':
      return icon('circle-x')
    case 'unknown':
      return icon('info', 'wait')
    default:
      return icon('circle-alert', 'bad')
  }
}

export function timeOfDay(time: number) {
  return html`<time class="note mono">${clockTime(time)}</time>`
}

/** Where a file lies on the host: shown whole after a long press, and copied by its button. */
export function savedPath(path: string) {
  return html`<div class="saved-path"><span class="mono cut" title=${path} data-full-path=${path}>${path}</span>${iconButton(
    {
      icon: 'copy',
      title: '复制文件路径',
      small: true,
      click: () => void copyText(path),
    },
  )}</div>`
}
