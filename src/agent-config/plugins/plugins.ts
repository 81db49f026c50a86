/*
 * Draws the page that lists a project's plugins and lets each be switched, inspected, or opened
 * for configuration and removal. A load fills the shared catalog, and each drawing derives the
 * cards from it. A switch first becomes a pending question on its card; the confirmed request then
 * replaces the catalog with the one in the result and drops the question. Bringing the change into
 * the running session takes a separate reload, which the host may hold until the user accepts the
 * loss of the cache.
 */
import { html, nothing } from 'lit-html'
import { type CatalogReload, reloadCatalog } from '../../runtime/commands/command-catalog'
import { listOf } from '../../shell/border'
import { iconButton, inlineConfirm, note } from '../../shell/frame/parts'
import { unlessMade } from '../../shell/sync/repeatable'
import { openConfigPage } from '../config-page'
import { action, cards, inSteps, unread } from '../config-views'
import { scopeLabel } from '../scopes'
import { showClaudePluginInstall, showClaudePluginLifecycle } from './plugin-lifecycle'
import type { NativePlugin, NativePluginCatalog, PluginToggleResult } from './records'

/** The plugins of the session's project: one row for each scope that declares one. */
export function showClaudePlugins(back: () => void): void {
  let data: NativePluginCatalog | undefined
  // Tied to the row object itself, not to its key: a row from a newer catalog doesn't match, so
  // the question can't outlive the state it was asked about.
  let question: { plugin: NativePlugin; enabled: boolean } | undefined
  /** The host has paused the last reload: it would cost the agent its cache. */
  let held = false
  // Filed under key and revision together, so text read for an older state of a plugin isn't shown
  // for a newer one.
  const details = new Map<string, string>()
  const here = () => showClaudePlugins(back)

  const page = openConfigPage('claude-plugins', '插件管理', {
    toolbar: () => ({
      back: { title: '返回会话设置', click: back },
      caption: `${data ? listOf(data.plugins).length : '…'} 个插件来源`,
      refresh: { title: '刷新已安装插件', click: load },
      actions: [
        {
          icon: 'plus',
          title: '从已配置市场安装',
          disabled: blocked(),
          click: () => showClaudePluginInstall(here, data?.plugins),
        },
        { icon: 'plug-zap', title: '重新加载到当前会话', disabled: blocked(), click: () => reload(false) },
      ],
    }),
    content,
  })
  // The steps need the page, and content needs the steps, so content must not be drawn before this
  // line has run.
  const steps = inSteps(page, 30, '加载更多插件')
  load()

  function blocked(): boolean {
    return page.loading || page.busy
  }

  function load(): void {
    void page.load(async () => {
      data = await page.ask<NativePluginCatalog>('native-plugins')
      question = undefined
    })
  }

  function toggle({ key, revision }: NativePlugin, enabled: boolean): void {
    void page.write(async () => {
      const request = page.ask<PluginToggleResult>('plugin-toggle', { key, revision, enabled })
      // When the reply is lost, a fresh catalog settles whether the switch was made. If a plugin
      // was enabled for the user but the project disables it, scopeEnabled is true and enabled is
      // false: the switch counts as saved, yet scopeConfirmed is false.
      const result = await unlessMade(request, async () => {
        const catalog = await page.ask<NativePluginCatalog>('native-plugins')
        const plugin = listOf(catalog.plugins).find(plugin => plugin.key === key)
        if (plugin?.scopeEnabled !== enabled) return undefined
        return { saved: true, scopeConfirmed: plugin.enabled === enabled, catalog }
      })
      data = result.catalog
      question = undefined
      page.notice = toggleNotice(result)
    })
  }

  async function toggleDetails(plugin: NativePlugin): Promise<void> {
    // Delete returns true when text was there, so a second tap closes the details. Otherwise they
    // are asked for, and a failed request stores nothing.
    if (details.delete(detailsKey(plugin))) return
    const { key, revision } = plugin
    const reply = await page.ask<{ text?: string; truncated?: boolean }>('plugin-details', { key, revision })
    details.set(detailsKey(plugin), `${reply.text ?? ''}${reply.truncated ? '\n…仅显示部分内容' : ''}`)
  }

  function reload(force: boolean): void {
    void page.write(async () => {
      const { reload } = await page.reply(reloadCatalog(page.sid, 'agents', force))
      // Set from each reply, so the button that forces a reload goes away as soon as a reload
      // isn't held.
      held = reload?.status === 'held'
      page.notice = reloadNotice(reload)
    })
  }

  function content() {
    const plugins = listOf(data?.plugins)
    const force = { primary: true, disabled: blocked(), click: () => reload(true) }
    return html`
      ${held ? action('允许缓存失效并重新加载', { icon: 'check', ...force }) : nothing}
      ${note('列表为当前项目的原生有效状态。修改指定来源后，需重新加载到当前会话；项目设置可覆盖用户设置。')}
      ${
        data
          ? cards(steps.shown(plugins), pluginView, 'puzzle', '当前项目没有已安装插件')
          : unread(page.loading, '正在读取原生插件…', '尚未读取插件列表')
      }
      ${steps.more(plugins)}
      ${note(data?.truncated && '插件列表过长，仅显示部分来源。')}`
  }

  function pluginView(plugin: NativePlugin) {
    // Three cases, since enabled may be missing: neither true nor false reads as unknown.
    const state = plugin.enabled === true ? '已启用' : plugin.enabled === false ? '已禁用' : '状态未知'
    const version = plugin.version || '未知版本'
    const text = details.get(detailsKey(plugin))
    return html`<article class="sheet card plugin">
      <div class="words">
        <b>${plugin.name}</b>
        <small>${scopeLabel(plugin.scope)} · <span class="mono">${version}</span> · ${state}</small>
      </div>
      ${text === undefined ? nothing : html`<pre class="plugin-details" tabindex="0">${text}</pre>`}
      ${question?.plugin === plugin ? questionView(question) : buttonsView(plugin)}
    </article>`
  }

  function buttonsView(plugin: NativePlugin) {
    // Compares with the row's own scope, not with the effective state, because a source can be
    // enabled here while another overrides it. If scopeEnabled is missing, neither button is
    // disabled on that account.
    const switchButton = (enabled: boolean) =>
      iconButton({
        icon: enabled ? 'power' : 'power-off',
        title: enabled ? '在此来源启用插件' : '在此来源禁用插件',
        disabled: blocked() || plugin.scopeEnabled === enabled,
        click: page.act(() => (question = { plugin, enabled })),
      })
    return html`<footer>
      ${plugin.editable ? [switchButton(true), switchButton(false)] : nothing}
      ${iconButton({
        icon: 'info',
        title: '查看原生当前解析的组件与预计用量',
        disabled: page.loading,
        click: () => page.perform(() => toggleDetails(plugin)),
      })}
      ${iconButton({
        icon: 'settings-2',
        title: '配置、更新或卸载插件',
        disabled: blocked(),
        click: () => showClaudePluginLifecycle(here, plugin),
      })}
    </footer>`
  }

  function questionView({ plugin, enabled }: NonNullable<typeof question>) {
    const reach = plugin.scope === 'user' ? '这会影响该用户的所有项目。' : ''
    // Cancelling stays possible while the page is busy, since it sends nothing; confirming has to
    // wait.
    const cancel = page.act(() => (question = undefined))
    const confirm = () => toggle(plugin, enabled)
    return inlineConfirm(
      `${enabled ? '启用' : '禁用'} ${scopeLabel(plugin.scope)} 的此插件？${reach}`,
      { title: '取消', label: '取消修改插件', disabled: page.loading, click: cancel },
      { title: '确认修改', label: '确认修改插件', icon: 'check', disabled: blocked(), click: confirm },
      { worded: true, harmless: true },
    )
  }
}

const detailsKey = ({ key, revision }: NativePlugin) => `${key}\n${revision}`

function toggleNotice({ saved, scopeConfirmed, refreshFailed }: PluginToggleResult): string {
  if (!saved) return '该来源设置未变化；当前会话如未更新，可重新加载。'
  const state = scopeConfirmed ? '原生列表已确认' : '来源状态尚未确认或受其他来源覆盖'
  return `已保存来源设置，${state}；请重新加载到当前会话。${refreshFailed ? '列表刷新失败，请手动刷新核对。' : ''}`
}

function reloadNotice(reload: CatalogReload | undefined): string {
  if (reload?.status !== 'held')
    return `原生已重新加载${reload?.errorCount ? `，${reload.errorCount} 个配置错误` : ''}。`
  const impact = reload.cacheImpact
  // Only the counts reach the notice: two added servers and none removed read as 新增 2 个 MCP、移除 0 个
  // MCP.
  const [added, removed] = [listOf(impact?.addedMcpServers).length, listOf(impact?.removedMcpServers).length]
  const tools = impact?.lspToolChange ? '，LSP 工具有变化' : ''
  return `原生暂停加载：新增 ${added} 个 MCP、移除 ${removed} 个 MCP${tools}。继续会使缓存失效。`
}
