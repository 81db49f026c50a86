/*
 * Lists the threads an agent keeps on the active server, with search, an archive switch and
 * paging. Typing, submitting and switching all lead to one reload, which copies the form's fields
 * into the query and starts the list again; further pages use that copy. The list calls back to
 * redraw, and the drawing holds the reader's place. A tap on a row opens the thread's messages,
 * from where the way back builds this page anew for the same agent and scope.
 */
import '../dialogs.css'
import './threads.css'
import { html, nothing } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { dateAndMinute } from '../../shell/dates'
import { openPage } from '../../shell/frame/dialog'
import { icon } from '../../shell/frame/icons'
import { emptyState, iconButton, loadingState, loadMoreButton } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { showSidebar } from '../../shell/frame/views'
import { activeServerProfile } from '../../shell/host'
import { agentName, store } from '../../shell/store'
import { dotted } from '../../shell/text'
import type { AgentKind, NativeThread } from '../../shell/types'
import { cursorList, holdRow, listTrouble, onScrollToEnd } from '../cursor-list'
import { pairing } from '../pairing'
import { readThreads, type ThreadFilter } from './host-threads'
import { previewThread } from './native-thread-preview'
import { nativeProjectGroups, threadTitle } from './thread-folders'

/**
 * Beyond this number the earliest rows are dropped as further pages arrive.
 */
const keptThreads = 200
/**
 * Milliseconds without a keystroke before a search is sent.
 */
const typingPause = 300

/** One project's threads, under its name. */
export interface NativeThreadScope extends ThreadFilter {
  /**
   * Becomes the page's title; an empty name falls back to the agent's.
   */
  name: string
  onBack?(): void
}

/** One thread's messages, with the way back to its list. */
export function nativeCodexHistory(
  thread: NativeThread,
  agent: AgentKind = 'codex',
  scope?: NativeThreadScope,
) {
  showSidebar(false)
  // The list starts again with an empty query on the way back; only agent and scope are carried
  // over.
  previewThread(thread, agent, () => nativeCodexSessions(agent, scope))
}

/** The threads that an agent keeps on the active server. */
export function nativeCodexSessions(agent: AgentKind = 'codex', scope?: NativeThreadScope): void {
  // Without a paired server there is nothing to list, so pairing is offered instead.
  if (!store.paired) {
    pairing()
    return
  }
  showSidebar(false)
  const title = scope?.name || `${agentName({ agent })} 原生会话`
  const page = openPage('project-sessions', title, { back: scope?.onBack, top: true })
  /** What the rows were asked for with: further pages belong to it, whatever has been typed since. */
  let query = { search: '', archived: false }
  let typing: ReturnType<typeof setTimeout> | undefined
  // Looks at the query when called, not when defined, so a reload must set it before it asks the
  // list.
  const read = (cursor?: string) => readThreads(agent, { ...scope, ...query }, cursor)
  const list = cursorList(page.signal, read, drawInPlace, { cap: keptThreads, inOneFrame: 10 })

  // Called by the form and its controls with an event, by the typing timer with none. Submitting
  // would otherwise make the browser load a page.
  function reload(event?: Event): void {
    if (event?.type === 'submit') event.preventDefault()
    // A submit shortly after typing would else be followed by a second, identical read.
    clearTimeout(typing)
    query = {
      search: page.part('native-search').value.trim(),
      archived: page.part('native-archived').checked,
    }
    void list.reload()
  }

  function reloadSoon(): void {
    clearTimeout(typing)
    // Every keystroke restarts the wait, so only the last text of a quick run is sent.
    typing = setTimeout(reload, typingPause)
  }

  function rowView(thread: NativeThread) {
    const { id, cwd, updatedAt, sessionId } = thread
    const view = () => {
      // The host gives seconds, the date function takes milliseconds.
      const time = dateAndMinute(Number(updatedAt) * 1_000)
      return html`<div class="row-box thread-row" data-id=${id}><button class="row" type="button"
        @click=${() => nativeCodexHistory(thread, agent, scope)}>
        <i class="dot ${sessionId ? 'online' : 'muted'}"></i>
        <span class="words">
          <b class="cut" title=${threadTitle(thread)}>${threadTitle(thread)}</b>
          <small class="cut mono" title=${cwd ?? nothing}>${cwd}</small>
          <small>${dotted(time, sessionId && '已接入')}</small>
        </span>
        ${icon('chevron-right')}
      </button></div>`
    }
    // A row is built again only when its thread object is another one, which keeps redrawing a
    // long list cheap. Whatever else the row shows must therefore come from the thread or stay
    // fixed for the page.
    return guard([thread], view)
  }

  function rowsView() {
    const { rows, loading, error } = list
    // Placeholders appear only while there are no rows; during a reload or a further page the
    // present ones stay.
    if (!rows.length && loading) return loadingState('正在读取会话…', 3)
    // After a failure the list is not called empty: the trouble note below it speaks instead.
    if (!rows.length) return error ? nothing : emptyState('history', '暂无会话')
    if (agent === 'claude') return repeat(rows, thread => thread.id, rowView)
    return nativeProjectGroups(
      rows,
      rowView,
      `${activeServerProfile}:native-list-project`,
      query.search,
      draw,
    )
  }

  function draw(): void {
    const more = { id: 'native-more', title: '加载更多会话', spinning: list.loading, click: list.more }
    // For Claude the archive switch is hidden, not left out, because a reload reads its state for
    // either agent.
    page.draw(html`
      <form class="thread-search" role="search" @submit=${reload}>
        <input id="native-search" class="search" type="search" placeholder="搜索会话" aria-label="搜索原生会话"
          autocomplete="off" @input=${reloadSoon}>
        <button class="icon" type="submit" title="搜索" aria-label="搜索原生会话">${icon('search')}</button>
        ${iconButton({ id: 'native-refresh', icon: 'refresh-cw', title: '刷新原生会话', click: reload })}
      </form>
      <label class="switch" ?hidden=${agent === 'claude'}>
        归档会话<input id="native-archived" type="checkbox" @change=${reload}>
      </label>
      <div id="native-thread-list" class="long-list" aria-busy=${list.loading}>${rowsView()}</div>
      ${listTrouble(list, 'native-list-error', '仅检索最近 2000 个原生会话')}
      ${list.cursor ? loadMoreButton(more) : nothing}`)
  }

  /** A further page adds rows to the folders above the reader, and takes the earliest ones away. */
  function drawInPlace(): void {
    // The position has to be taken before drawing, as afterwards the rows have already moved.
    const restore = holdRow(list.rows)
    draw()
    restore()
  }

  // A search still waiting when the page closes would otherwise read from a page that is gone.
  page.signal.addEventListener('abort', () => clearTimeout(typing))
  // After a failure scrolling asks for nothing more, so that a failing host is not asked again at
  // each movement.
  onScrollToEnd(page.signal, () => list.error || list.more())
  // Goes to the list directly: the form that the local reload reads from has not been drawn yet,
  // and the starting query is already set.
  void list.reload()
}
