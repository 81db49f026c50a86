/*
 * Shows the side chats of one main session and lets the user open, delete or add one. Rows are
 * drawn from the shared store, not from the host's reply: a read puts its reply into the store's
 * lists, and the next drawing picks it up from there. The page therefore has rows before the first
 * read ends, and agrees with other views of the same lists. Reads repeat while the page is open.
 */
import '../dialogs.css'
import { html } from 'lit-html'
import { isBusy } from '../../conversation/messages/conversation-rows'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { pageLoad, repeatLoad } from '../../shell/frame/loads'
import { emptyState, failureBanner, iconButton } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { openSession } from '../../shell/open-session'
import { route } from '../../shell/route'
import { store } from '../../shell/store'
import { unlessDead } from '../../shell/sync/dead-request'
import { readSinceLastChange, takeLists } from '../../shell/sync/sessions'
import { api } from '../../shell/transport'
import type { SessionState } from '../../shell/types'
import { confirmDeleteSession } from '../deletion'
import { sessionStatusClass, sideChatParentId, sideChatsOf, statusLabel } from '../session-status'
import { sessionFork } from './session-runtime'

/** The side chats of a main session: first as the lists have them, then as the host does. */
export function showSideChats(parent = sideChatParentId()): void {
  // With no parent to be found, no page opens.
  if (parent) sideChatsPage(parent)
}

function sideChatsPage(parent: string): void {
  const page = openPage('side-chats', '侧边对话')
  // Emptied when the read settles, failed or not; otherwise each later refresh would get the old
  // result again.
  let underWay: Promise<void> | undefined
  // One read at a time: a tap on refresh waits for the one that has begun by itself.
  const read = () => (underWay ??= readSideChats().finally(() => (underWay = undefined)))
  const reading = pageLoad(page.signal, read, draw)

  async function readSideChats(): Promise<void> {
    const path = route`/sessions/${parent}/side-chats`
    const { sessions } = await readSinceLastChange(() =>
      page.reply(unlessDead(api<{ sessions?: SessionState[] }>(path))),
    )
    // Taken for an empty list, such a reply would cost the drafts of all side chats.
    if (!Array.isArray(sessions)) throw new Error('会话列表响应不完整，请稍后重试')
    // Both the chats known so far and those in the reply are taken out before the reply is
    // appended. With a and b known and b and c in the reply, a disappears, b is not doubled and c
    // is new. Sessions outside these two sets stay as they are.
    const replaced = new Set([...sideChatsOf(parent), ...sessions].map(({ id }) => id))
    void takeLists(store.projects, [...store.sessions.filter(({ id }) => !replaced.has(id)), ...sessions])
  }

  // Made once for the page, not per tap, so that a second tap after a doubtful failure goes
  // through the same maker.
  const fork = sessionFork({ id: parent })

  function open(sid: string): Promise<void> {
    closeModal()
    return openSession(sid)
  }

  function rowView(session: SessionState) {
    // Only an explicit false counts: a chat whose process state is not given is not shown as lost.
    const lost = session.tmux_alive === false && session.side_ephemeral
    // Deleting replaces this page by a dialog, and both of its callbacks open the list again.
    const back = () => sideChatsPage(parent)
    const remove = () => confirmDeleteSession(session, back, back)
    return html`<div class="row side-chat" data-id=${session.id}>
      <button class="row-button" type="button" @click=${() => open(session.id)}>
        <i class="dot ${lost ? 'disconnected' : sessionStatusClass(session)}"></i>
        <span class="words">
          <b class="cut">${session.title}</b>
          <small>${lost ? '已失效，请重新创建' : statusLabel(session) + timeNote(session)}</small>
        </span>
      </button>
      ${iconButton({ icon: 'trash-2', title: '删除侧边对话', danger: true, click: remove })}
    </div>`
  }

  function draw(): void {
    const rows = sideChatsOf(parent)
    const add = (event: Event) => page.change(event, () => fork(true), open)
    page.draw(html`
      <div class="toolbar">
        <span class="note">闲置 24 小时后清理 · 运行和排队中保留</span>
        ${iconButton({ icon: 'refresh-cw', title: '刷新', spinning: reading.loading, click: reading.reload })}
        ${iconButton({ icon: 'plus', title: '新建侧边对话', click: add })}
      </div>
      ${failureBanner(reading.error, reading.reload)}
      ${
        rows.length
          ? html`<div class="sheet menu-sheet">${repeat(rows, row => row.id, rowView)}</div>`
          : emptyState('messages-square', '暂无侧边对话')
      }`)
  }

  // Drawn before any reply, with what the store already holds.
  draw()
  repeatLoad(page.signal, reading.refresh, { every: 5_000 })
}

/** How long the host keeps a side chat that has nothing to do. */
function timeNote({ status, side_expires_at = 0 }: SessionState): string {
  // A busy chat gets no note even when its expiry has passed, since the host keeps it while it
  // works.
  if (isBusy(status)) return ''
  // The expiry is in seconds, the clock in milliseconds. With 5,400 seconds left, 5,400,000 /
  // 3,600,000 is 1.5, shown as 2 hours. A missing expiry counts as 0, hence as past.
  const left = side_expires_at * 1_000 - Date.now()
  return left > 0 ? ` · ${Math.ceil(left / 3_600_000)} 小时后过期` : ' · 待清理'
}
