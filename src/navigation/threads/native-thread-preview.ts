/*
 * Shows a thread's messages in a dialog page and joins two helpers to it: a list that reads by
 * cursor, and the import that turns the thread into a session. Both get the same `draw`, which
 * paints the whole page anew from their state. Reading starts at the end of the thread, and older
 * pages follow a gesture, the button or a retry. Each draw holds the row in view, except that the
 * first one with messages goes to the bottom.
 */
import { html, nothing } from 'lit-html'
import { asMarkdown } from '../../conversation/markdown/markdown-text'
import { openPage } from '../../shell/frame/dialog'
import { $ } from '../../shell/frame/elements'
import { icon } from '../../shell/frame/icons'
import { emptyState, failureBanner, iconButton, loadingSheets, loadMoreButton } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { agentName } from '../../shell/store'
import type { AgentKind, NativeThread } from '../../shell/types'
import { cursorList, holdRow } from '../cursor-list'
import { readThreadHistory, type ThreadMessage } from './host-threads'
import { threadTitle } from './thread-folders'
import { threadImport } from './thread-import'
import { onReadingUp } from './upward-intent'

const keptMessages = 120

/** A thread's messages, read from its end towards its beginning, below the buttons that take it into the app. */
export function previewThread(thread: NativeThread, agent: AgentKind, back: () => void): void {
  const page = openPage('native-preview', threadTitle(thread))
  const body = $('modal-body')
  const read = (cursor?: string) => readThreadHistory(agent, thread.id, cursor)
  // `draw` uses `history` and `importing`, so neither may be drawn before both exist. That is why
  // the first `reload` stands at the very end.
  const history = cursorList(page.signal, read, draw, { cap: keptMessages })
  const importing = threadImport(page, thread, agent, draw)
  const forgetGesture = onReadingUp(body, page.signal, readOlder)
  let atEndOnce = false

  function readOlder(): void {
    // One page at a time, and none while the thread is being opened.
    if (history.loading || importing.isOpening()) return
    // The scroll events that still follow from this gesture would otherwise ask for another page
    // as soon as this one is in.
    forgetGesture()
    void history.more()
  }

  function messagesView() {
    const { rows, loading, error } = history
    // The rows come newest first and are shown oldest first. The copy keeps `reverse` from turning
    // the list's own array around.
    if (rows.length) return repeat([...rows].reverse(), ({ id }) => id, messageView)
    if (loading) return loadingSheets()
    // A failure without rows leaves this place empty, since the banner above already tells of it.
    return error ? nothing : emptyState('messages-square', '暂无聊天记录')
  }

  function messageView({ id, fromUser, text, truncated }: ThreadMessage) {
    return html`<article class="message ${fromUser ? 'user' : 'assistant'}" data-id=${id}>
      <div class="label">${fromUser ? '你' : html`${icon(`agent-${agent}`)}${agentName({ agent })}`}</div>
      <div class="bubble" data-writer=${thread.sessionId ?? thread.id} ?hidden=${!text} ${asMarkdown(text)}></div>
      ${text ? nothing : icon('image')}
      ${truncated ? html`<p class="note">内容已截断</p>` : nothing}
    </article>`
  }

  /** Stands above the messages, where the reader is when older ones are wanted. */
  function olderView() {
    const { cursor, loading, error } = history
    // With a cursor the retry asks for the older page again. Without one it starts from the end.
    if (error) return failureBanner(error, cursor ? readOlder : history.reload)
    if (!cursor) return nothing
    const older = { id: 'native-history-more', text: '更早记录', title: '加载更早记录', small: true }
    return loadMoreButton({ ...older, icon: 'arrow-up', spinning: loading, click: readOlder })
  }

  function draw(): void {
    // An answer may arrive after the page has been closed, and must not draw into what stands
    // there now.
    if (page.signal.aborted) return
    // Has to be taken before the draw and given back after it, or older messages would push the
    // text away under the reader.
    const restore = holdRow(history.rows)
    page.draw(html`
      <div class="preview-head">
        <div class="preview-toolbar">
          ${iconButton({ id: 'native-history-back', icon: 'arrow-left', title: '返回会话列表', click: () => back() })}
          <span class="note mono cut" title=${thread.cwd ?? nothing}
            data-full-path=${thread.cwd ?? nothing}>${thread.cwd}</span>
          ${importing.buttonView()}
        </div>
        ${importing.optionsView()}
      </div>
      ${olderView()}
      <div id="native-history" aria-busy=${history.loading}>${messagesView()}</div>`)
    restore()
    // A draw without rows, such as the one while loading, doesn't use up the single jump to the
    // end.
    if (atEndOnce || !history.rows.length) return
    atEndOnce = true
    body.scrollTop = body.scrollHeight
  }

  void history.reload()
}
