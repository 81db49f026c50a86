/*
 * Draws the home list, in which sessions and group chats share one kind of row. On each call
 * `renderHome` starts from the store, counts the sessions, mixes in the groups that a hook
 * supplies, then filters, sorts, cuts and renders. The row helpers and `open` branch on `isGroup`,
 * because groups carry their own label and open through another hook. `continueSession` stands
 * apart from the list: it leads back to the current conversation and loads it first if its history
 * isn't there.
 */
import { html, nothing, render } from 'lit-html'
import { emptyNote } from '../conversation/messages/recent-sessions'
import { errorText } from '../shell/errors'
import { $, update } from '../shell/frame/elements'
import { icon } from '../shell/frame/icons'
import { toast } from '../shell/frame/notices'
import { emptyState } from '../shell/frame/parts'
import { repeat } from '../shell/frame/repeat'
import { setView } from '../shell/frame/views'
import { hooks } from '../shell/hooks'
import { openSession } from '../shell/open-session'
import { store } from '../shell/store'
import { codexSideChat, selectSession } from '../shell/sync/sessions'
import type { GroupHomeEntry, ListFilter, SessionState } from '../shell/types'
import { favorites, starButton } from './favorites'
import { pairing } from './pairing'
import { matchesSession, requestLabel, statusLabel } from './session-status'
import { unreadDot } from './tree/tree-folder'

type HomeEntry = SessionState | GroupHomeEntry

/**
 * Callers read `groupId` and `groupLabel` right after this test, so they depend on TypeScript
 * inferring a type predicate from the single expression.
 */
const isGroup = (entry: HomeEntry) => 'groupId' in entry

const recentRows = 8
const filteredRows = 100

/** Draws what moves on this server, and the way back to it. */
export function renderHome(): void {
  const { paired, homeFilter } = store
  const sessions = paired ? store.sessions : [] // a former server's stay in memory
  // Counts sessions only, so group chats never add to these numbers. A count of zero marks the
  // whole paragraph with `none`.
  const showCount = (id: string, filter: ListFilter) => {
    const count = sessions.filter(session => matchesSession(session, filter, favorites)).length
    update($(id), { textContent: String(count) })
    $(id).closest('p')!.classList.toggle('none', !count)
  }
  showCount('active-count', 'active')
  showCount('attention-count', 'attention')
  // `every` is true for an empty list, so the button is also disabled when unpaired or without
  // sessions.
  update($<HTMLButtonElement>('home-continue'), {
    disabled: sessions.every(({ status }) => status === 'archived'),
  })
  const listed = sessions.filter(session => session.status !== 'archived' && !codexSideChat(session))
  // The spread makes a new array, so sorting leaves the store's order alone. The cut comes last to
  // keep the newest: of 12 matching entries under `all`, the 8 latest remain.
  const rows = [...listed, ...((paired && hooks.homeGroupSessions?.()) || [])]
    .filter(entry => matchesSession(entry, homeFilter, favorites))
    .sort((one, other) => lastChange(other) - lastChange(one))
    .slice(0, homeFilter === 'all' ? recentRows : filteredRows)
  render(rows.length ? repeat(rows, entry => entry.id, rowView) : emptyList(), $('recent-sessions'))
  hooks.renderSshHome?.()
  hooks.refreshHomeGroups?.()
}

/**
 * An entry with neither time counts as 0 and sinks to the end.
 */
function lastChange({ updated, created }: Pick<SessionState, 'updated' | 'created'>): number {
  return updated ?? created ?? 0
}

function emptyList() {
  if (store.paired) {
    return html`<p class="note">${store.sessions.length ? '暂无符合条件的会话' : emptyNote()}</p>`
  }
  return emptyState(
    'server',
    '还没有连接服务器',
    '连接之后，会话会显示在这里。',
    html`<button class="command" type="button" @click=${pairing}>${icon('link')}连接服务器</button>`,
  )
}

function rowView(entry: HomeEntry) {
  const { id, title, project_name } = entry
  const unread = isGroup(entry) && entry.groupUnread
  return html`<div class="row">
    <button class="row-button" type="button" data-id=${id} @click=${() => open(entry)}>
      ${stateIcon(entry)}
      <span class="words">
        <b class="cut">${title}</b>
        <small class="cut">${project_name || 'Codex'} · ${stateText(entry)}</small>
      </span>
    </button>
    <span class="end">${unread ? unreadDot() : nothing}${starButton(id)}</span>
  </div>`
}

/**
 * Running wins over the other states, so a busy group shows the spinner and not its users icon.
 */
function stateIcon(entry: HomeEntry) {
  if (entry.status === 'running') return icon('loader-circle', 'spin')
  if (isGroup(entry)) return icon('users')
  return entry.request_count ? icon('message-circle-question', 'wait') : icon('message-square')
}

function stateText(entry: HomeEntry) {
  if (isGroup(entry)) return entry.groupLabel
  const request = requestLabel(entry)
  return request ? html`<span class="wait">${request}</span>` : statusLabel(entry)
}

function open(entry: HomeEntry): void {
  if (isGroup(entry)) hooks.showAgentGroup?.(entry.groupId).catch(error => toast(errorText(error)))
  else void openSession(entry.id)
}

/** Back to the open conversation, or to the chat's list of recent ones. */
export async function continueSession(): Promise<void> {
  hooks.setChatSidebarMode?.('sessions')
  const sid = store.current?.id
  // Without a ready history the session is selected anew, provided the list still has it.
  // Otherwise the chat view opens with whatever is there.
  if (sid && !store.historyReady && store.sessions.some(({ id }) => id === sid)) {
    await selectSession(sid)
    return
  }
  setView('chat')
  if (!store.historyReady) hooks.renderMessages?.()
}
