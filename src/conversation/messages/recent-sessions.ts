/*
 * Lists the latest sessions as buttons that open them, with a button for a new one above. If none
 * is left after filtering, a note chosen from the connection state takes their place. All of it is
 * read from the store while drawing, so a change shows only at the next drawing.
 */
import { html } from 'lit-html'
import { icon } from '../../shell/frame/icons'
import { iconButton } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { hooks } from '../../shell/hooks'
import { activeServerProfile } from '../../shell/host'
import { openSession } from '../../shell/open-session'
import { agentName, isClaude, store } from '../../shell/store'
import type { SessionState } from '../../shell/types'

const shown = 20

/** Stands in the chat while no session is open. */
export function recentSessionsView() {
  // `filter` makes a new array, so sorting leaves the store's order alone. A session without
  // `updated` counts as 0 and sinks to the end, where the cut comes last.
  const sessions = store.sessions
    .filter(({ status }) => status !== 'archived' && status !== 'deleting')
    .sort((one, other) => (other.updated ?? 0) - (one.updated ?? 0))
    .slice(0, shown)
  return html`<section class="chat-recent section">
    <header><h2>最近会话</h2>${iconButton({
      icon: 'plus',
      title: '新建会话',
      id: 'chat-recent-new',
      small: true,
      click: () => hooks.newSession?.(),
    })}</header>
    ${
      sessions.length
        ? repeat(sessions, session => session.id, row)
        : html`<p class="note">${emptyNote()}</p>`
    }
  </section>`
}

function row(session: SessionState) {
  const project = session.project_name || store.projects.find(({ id }) => id === session.project_id)?.name
  return html`<button class="row recent-session" type="button" data-id=${session.id} @click=${() => openSession(session.id)}>
    ${icon(isClaude(session) ? 'agent-claude' : 'agent-codex')}
    <span class="words"><b class="cut">${session.title}</b><small class="cut">${project || agentName(session)}</small></span>
    ${icon('chevron-right')}
  </button>`
}

/** Why there is no session to show. */
export function emptyNote(): string {
  // A failure counts only if it belongs to the server now active. It goes before the loading note,
  // which would otherwise hide it.
  const { navigationFailure: failure, navigationReady, paired } = store
  if (failure?.profile === activeServerProfile) {
    return failure.retryable ? '连接暂时中断，正在自动重连…' : '会话列表暂未加载，请检查服务器连接'
  }
  return paired && !navigationReady ? '正在读取会话…' : '当前服务器暂无会话'
}
