import { html, render } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { emptyNote, openSession } from '../conversation/messages/recent-sessions'
import { $, update } from '../shell/frame/elements'
import type { IconName } from '../shell/frame/icons'
import { icon } from '../shell/frame/icons'
import { emptyState } from '../shell/frame/parts'
import { setView } from '../shell/frame/views'
import { hooks } from '../shell/hooks'
import { store } from '../shell/store'
import { codexSideChat, selectSession } from '../shell/sync/sessions'
import type { ListFilter, SessionState } from '../shell/types'
import { favorites, starButton } from './favorites'
import { pairing } from './pairing'
import { matchesSession, requestLabel, statusLabel } from './session-status'

const recentRows = 8
const filteredRows = 100

/** Draws what moves on this server, and the way back to it. */
export function renderHome(): void {
  const { paired, homeFilter } = store
  const sessions = paired ? store.sessions : [] // a former server's stay in memory
  const showCount = (id: string, filter: ListFilter) => {
    const count = sessions.filter(session => matchesSession(session, filter, favorites)).length
    update($(id), { textContent: String(count), className: count ? '' : 'none' })
  }
  showCount('active-count', 'active')
  showCount('attention-count', 'attention')
  update($<HTMLButtonElement>('home-continue'), {
    disabled: sessions.every(({ status }) => status === 'archived'),
  })
  const rows = sessions
    .filter(session => session.status !== 'archived' && !codexSideChat(session))
    .filter(session => matchesSession(session, homeFilter, favorites))
    .sort((one, other) => lastChange(other) - lastChange(one))
    .slice(0, homeFilter === 'all' ? recentRows : filteredRows)
  render(rows.length ? repeat(rows, session => session.id, rowView) : emptyList(), $('recent-sessions'))
}

function lastChange({ updated, created }: SessionState): number {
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

function rowView(session: SessionState) {
  const { id, title, project_name } = session
  const request = requestLabel(session)
  return html`<div class="row">
    <button class="row-button" type="button" data-id=${id} @click=${() => openSession(id)}>${stateIcon(session)}<span
      class="words"><b class="cut">${title}</b><small class="cut">${project_name || 'Codex'} · ${
        request ? html`<span class="wait">${request}</span>` : statusLabel(session)
      }</small></span></button>${starButton(id)}</div>`
}

function stateIcon({ status, request_count }: SessionState) {
  const [name, look]: [IconName, string?] =
    status === 'running'
      ? ['loader-circle', 'spin']
      : request_count
        ? ['message-circle-question', 'wait']
        : ['message-square']
  return icon(name, look)
}

/** Back to the open conversation, or to the chat's list of recent ones. */
export async function continueSession(): Promise<void> {
  const sid = store.current?.id
  if (sid && !store.historyReady && store.sessions.some(({ id }) => id === sid)) {
    await selectSession(sid)
    return
  }
  setView('chat')
  if (!store.historyReady) hooks.renderMessages?.()
}
