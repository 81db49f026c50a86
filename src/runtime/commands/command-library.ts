/*
 * Runs the dialog that lists a Claude session's commands and sub-agents. The tab, the query, the
 * reload flag and the error live in the closure of one opened page; each handler changes them and
 * calls draw, which renders the loaded catalog anew. The first load and later reloads fill the
 * same `catalog`, so a reload's notice arrives together with its entries.
 */
import './commands.css'
import { html, nothing } from 'lit-html'
import { isBusy } from '../../conversation/messages/conversation-rows'
import { errorText } from '../../shell/errors'
import { openPage } from '../../shell/frame/dialog'
import { tabs } from '../../shell/frame/fields'
import { pageLoad } from '../../shell/frame/loads'
import { errorLine, iconButton, loadingState, searchField } from '../../shell/frame/parts'
import { isClaude, store } from '../../shell/store'
import { catalogList } from './catalog-list'
import { type CatalogReload, type CommandCatalog, readCatalog, reloadCatalog } from './command-catalog'
import { reloadNotice } from './reload-notice'

/** Lists Claude Code's commands, skills and sub-agents. `filter` names the tab that it begins with. */
export function claudeCommandLibrary(filter = 'all'): void {
  if (!store.current || !isClaude()) return
  // Read once on opening: the page stays with this session, and `busy` keeps the status of that
  // moment even if the turn ends meanwhile.
  const { id: sid, project_id: projectId, status } = store.current
  const page = openPage('claude-commands', '技能与命令', { session: sid })
  const catalog = pageLoad(page.signal, () => readCatalog(sid), draw)
  const busy = isBusy(status)
  let chosen = filter
  let query = ''
  let reloading = false
  let error = ''

  // Draws twice, to start the spinner and to show the result. A failure leaves the catalog as it
  // was, so the old list stays usable above the error.
  async function reload(scope: 'commands' | 'agents', force = false): Promise<void> {
    reloading = true
    error = ''
    draw()
    try {
      catalog.set(await reloadCatalog(sid, scope, force))
    } catch (failure) {
      error = errorText(failure)
    }
    reloading = false
    draw()
  }

  function choose(tab: string): void {
    chosen = tab
    showFromTop()
  }

  function search(text: string): void {
    // The list compares in lower case and relies on getting the query that way.
    query = text.trim().toLocaleLowerCase()
    showFromTop()
  }

  function showFromTop(): void {
    // A shorter list drawn at the old scroll position could begin in its middle.
    page.part('claude-command-list').scrollTop = 0
    draw()
  }

  function noticeView(outcome: CatalogReload | undefined) {
    // Empty for a catalog that was simply read, and for a reload with nothing to report.
    const notice = outcome && reloadNotice(outcome)
    if (!notice) return nothing
    const force = iconButton({
      id: 'claude-catalog-force',
      icon: 'check',
      title: '允许缓存失效并刷新代理与插件',
      disabled: busy || reloading,
      click: () => reload('agents', true),
    })
    return html`<div id="claude-catalog-reload" class="banner" role="status">
      <div>${notice}</div>${outcome.status === 'held' ? force : nothing}
    </div>`
  }

  function libraryView(value: CommandCatalog) {
    // An older agent doesn't say which commands are its own.
    const categorized = value.commands.some(({ builtin }) => builtin === true)
    // Without the mark a "custom" tab would show the same commands as "all", so it is left out.
    const offered: Record<string, string> = {
      all: '全部',
      ...(categorized && { custom: '自定义' }),
      agents: '子代理',
    }
    // `chosen` itself is not overwritten. A page opened with "custom" falls back to "all" while
    // that tab is missing, and returns to it if a reload brings marked commands.
    const tab = chosen in offered ? chosen : 'all'
    return html`
      <div class="toolbar">
        ${tabs(offered, tab, choose, false, '原生目录')}
        ${iconButton({
          id: 'claude-catalog-refresh',
          icon: 'refresh-cw',
          title: tab === 'agents' ? '刷新代理与插件' : '刷新技能与命令',
          disabled: busy,
          spinning: reloading,
          click: () => reload(tab === 'agents' ? 'agents' : 'commands'),
        })}
      </div>
      ${noticeView(value.reload)}
      ${searchField({ id: 'claude-command-search', label: '查找技能、命令或子代理', input: search })}
      <div id="claude-command-list" class="scrolling">${catalogList(value, tab, query, projectId)}</div>
      ${errorLine(error, 'claude-catalog-error')}`
  }

  function draw(): void {
    page.draw(catalog.view(libraryView, loadingState('正在加载原生目录…', 3)))
  }

  // Comes last because draw reads the variables declared above, and using them before their
  // declaration has run would throw.
  void catalog.reload()
}
