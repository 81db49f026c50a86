/*
 * Draws the page of projects that an agent knows on the active server, with search, paging and
 * buttons for an entry's threads or a new session. Rows come from a cursor list that redraws the
 * page as it changes; the search and the number of drawn rows are kept here and applied to the
 * rows read so far. Leaving for an entry's threads packs these three into a snapshot, and the way
 * back opens the page from it without a reload.
 */
import '../dialogs.css'
import './projects.css'
import { html, nothing } from 'lit-html'
import { openPage } from '../../shell/frame/dialog'
import { icon } from '../../shell/frame/icons'
import { emptyState, iconButton, loadingSheets, loadMoreButton, searchField } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { showSidebar } from '../../shell/frame/views'
import { activeServerProfile } from '../../shell/host'
import { agentName, serverName } from '../../shell/store'
import type { AgentKind } from '../../shell/types'
import { cursorList, listTrouble, onScrollToEnd, type ReadPages } from '../cursor-list'
import { nativeCodexSessions } from '../threads/native-thread-list'
import { addAgentProject } from './add-project'
import { type AgentProject, readAgentProjects, threadFilter } from './agent-projects'
import { newRemoteProjectSession } from './connect-project'

/** So many more are drawn at a time. */
const step = 40

/** The page as it was left for an entry's threads. The dialog remembers the offset. */
export interface ManagerSnapshot {
  /**
   * The pages read so far, from which a restored list goes on.
   */
  held: ReadPages<AgentProject>
  search: string
  shown: number
}

/** The projects that an agent knows on the active server. */
export function remoteProjectManager(agent: AgentKind, restored?: ManagerSnapshot): void {
  showSidebar(false)
  // A restored page doesn't ask to start at its top, which would lose the remembered offset.
  const page = openPage('project-manager', '项目管理', { top: !restored })
  // `draw` reads `search` and `shown`, which are declared below, so it must not be called before
  // those lines have run.
  const list = cursorList(page.signal, cursor => readAgentProjects(agent, cursor), draw, {
    held: restored?.held,
  })
  let search = restored?.search ?? ''
  let shown = restored?.shown ?? step

  // Name and folders are searched as one text: `crm` in `/srv/apps/crm` becomes `crm
  // /srv/apps/crm`. An empty search matches every row held.
  function matches(): AgentProject[] {
    const wanted = search.trim().toLowerCase()
    return list.rows.filter(({ name, roots = [] }) =>
      [name, ...roots].join(' ').toLowerCase().includes(wanted),
    )
  }

  function reload(): void {
    shown = step
    void list.reload()
  }

  // A new search begins again with 40 rows, whatever had been unfolded for the last one.
  function typeSearch(text: string): void {
    search = text
    shown = step
    draw()
  }

  function more(): void {
    if (list.loading) return
    // Rows already held are unfolded before the host is asked for more. With 60 matches, the first
    // call raises 40 to 80 and the next one reads a page; the limit stays at 80 then, so up to 20
    // of the new matches appear at once.
    if (shown >= matches().length) {
      void list.more()
      return
    }
    shown += step
    draw()
  }

  function showThreads(entry: AgentProject): void {
    const snapshot = { held: list, search, shown }
    const onBack = () => remoteProjectManager(agent, snapshot)
    nativeCodexSessions(agent, { name: entry.name, ...threadFilter(entry, agent), onBack })
  }

  function entryView(entry: AgentProject) {
    const { name, roots = [], source } = entry
    const threads = { name: 'manager-threads', title: '查看项目会话', click: () => showThreads(entry) }
    const begin = {
      name: 'manager-new',
      title: '新建会话',
      click: () => newRemoteProjectSession(entry, agent),
    }
    return html`<div class="row agent-project" data-id=${entry.id}>
      ${icon('folder')}
      <span class="words">
        <span>
          <b class="cut">${name}</b><span class="badge">${source === 'native' ? '原生项目' : '工作目录'}</span>
        </span>
        ${roots.map(root => html`<small class="cut mono" title=${root} data-full-path=${root}>${root}</small>`)}
      </span>
      <span class="end">
        ${iconButton({ ...threads, icon: 'messages-square' })}
        ${iconButton({ ...begin, icon: 'plus', disabled: !roots.length })}
      </span>
    </div>`
  }

  // Loading is checked before emptiness, so that "no match" isn't claimed while rows may still
  // arrive. After an error the list stays blank and `listTrouble` has the word.
  function entriesView(found: AgentProject[]) {
    if (found.length) return repeat(found.slice(0, shown), entry => entry.id, entryView)
    if (list.loading) return loadingSheets()
    return list.error ? nothing : emptyState('folder-search', '暂无匹配项目')
  }

  function draw(): void {
    const found = matches()
    const { loading, rows, cursor } = list
    // No snapshot is passed here, so the manager reads the list afresh and the added project can
    // appear. It opens for the project's own agent if it has one.
    const add = () => addAgentProject(agent, project => remoteProjectManager(project.agent ?? agent))
    const refresh = { id: 'manager-refresh', icon: 'refresh-cw', title: '刷新远端项目' } as const
    const count = loading && !rows.length ? '正在同步远端项目…' : `${rows.length} 个项目`
    page.draw(html`
      <div class="toolbar">
        <span class="note cut">
          ${serverName(activeServerProfile)} · ${agentName({ agent })} · <span id="manager-count">${count}</span>
        </span>
        ${iconButton({ ...refresh, spinning: loading, click: reload })}
        ${iconButton({ id: 'manager-add-project', icon: 'folder-plus', title: '添加项目', click: add })}
      </div>
      ${searchField({ id: 'manager-search', label: '搜索项目或目录', value: search, input: typeSearch })}
      <div id="manager-projects" class="long-list">${entriesView(found)}</div>
      ${listTrouble(list, 'manager-error', '原生记录较多，仅汇总最近 2000 个会话目录')}
      ${
        cursor || found.length > shown
          ? loadMoreButton({ id: 'manager-more', text: '加载更多项目', spinning: loading, click: more })
          : nothing
      }`)
  }

  // After a failed read, scrolling doesn't ask again; the button still does, as it calls `more`
  // directly.
  onScrollToEnd(page.signal, () => list.error || more())
  if (restored) draw()
  else reload()
}
