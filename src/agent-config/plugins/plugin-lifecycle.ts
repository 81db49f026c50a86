/*
 * Two pages that carry out one operation on one plugin: the first picks an offer from the
 * marketplaces and installs it, the second updates or uninstalls a plugin that is there. Both keep
 * their state in an Undertaking and leave the button and the request to undertakingView and run. A
 * request can come back with a command to be agreed to instead of a result; agreeing sends it
 * again with the token. The first answer that asks for no consent closes the undertaking, and its
 * controls stay locked from then on.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import { choiceField, optionsOf, switchField, tabs } from '../../shell/frame/fields'
import { iconButton, note } from '../../shell/frame/parts'
import { patiently, unlessMade } from '../../shell/sync/repeatable'
import { type ConfigPage, openConfigPage } from '../config-page'
import { action, cards, inSteps, unread } from '../config-views'
import { scopeLabel, scopeLabels } from '../scopes'
import { showClaudeMarkets } from './plugin-markets'
import { showClaudePluginConfig } from './plugin-options'
import type {
  AvailablePlugin,
  AvailablePluginCatalog,
  NativePlugin,
  NativePluginCatalog,
  PluginCommandConsent,
  PluginLifecycleResult,
  Revised,
} from './records'

const view = 'claude-plugin-lifecycle'
/**
 * The keys are the operations themselves: Undertaking takes its type from them, and run builds the
 * name of the request from them. A new key also needs its test in lookFor.
 */
const words = { install: '安装', update: '更新', uninstall: '卸载' }

/** What is about to be done with a plugin, and how far it has come. */
interface Undertaking {
  /**
   * The plugin as it was when the undertaking began. Its key and revision go into the request, and
   * its version is what lookFor measures an update against.
   */
  plugin: Revised & { name: string; version?: string }
  operation: keyof typeof words
  scope: string
  /**
   * Sent with each operation, though only an uninstall shows the switch for it. It starts as true,
   * so that deleting the data takes a deliberate step.
   */
  keepData: boolean
  /** The command that the host wants to run for it. */
  consent?: PluginCommandConsent
  /** The plugins that were there before, if they are known. */
  before?: NativePlugin[]
  /** It is done, or not ours to do. */
  closed: boolean
}

/** Installs one of the plugins that the configured marketplaces offer. `before` are those that there are. */
export function showClaudePluginInstall(back: () => void, before?: NativePlugin[]): void {
  let data: AvailablePluginCatalog | undefined
  // Unset, the page lists the offers; set, it shows the install form, and the toolbar loses its
  // refresh and its way to the markets. Nothing here unsets it: the way back leaves the page.
  let picked: Undertaking | undefined
  // Coming back from the markets builds this page anew and so reads the catalogue again, while
  // `before` is passed on unchanged.
  const openMarkets = () => showClaudeMarkets(() => showClaudePluginInstall(back, before))
  const page = openConfigPage(view, '安装插件', {
    toolbar: () => ({
      back: { title: '返回插件列表', click: back },
      caption: '已配置的插件市场',
      ...(!picked && {
        refresh: { title: '刷新市场插件', click: load },
        actions: [{ icon: 'store', title: '管理插件市场', disabled: page.loading, click: openMarkets }],
      }),
    }),
    content: () => (picked ? installView(picked) : offersView()),
  })
  const steps = inSteps(page, 30, '加载更多市场插件')
  load()

  // The assignment waits for the answer: if the read fails, the offers of the last good one stay
  // in `data`.
  function load(): void {
    void page.load(async () => (data = await page.ask<AvailablePluginCatalog>('plugin-available')))
  }

  function offersView() {
    if (!data) return unread(page.loading, '正在读取原生市场目录…', '尚未读取市场目录')
    const plugins = listOf(data.plugins)
    return html`
      ${cards(steps.shown(plugins), offerView, 'puzzle', '已配置市场中没有可安装插件')}
      ${steps.more(plugins)}
      ${note(data.truncated && '目录过长，仅展示部分插件。')}`
  }

  function offerView(plugin: AvailablePlugin) {
    const version = plugin.version ? html` · <span class="mono">${plugin.version}</span>` : nothing
    const disabled = page.loading || page.busy
    const pick = () =>
      (picked = { plugin, operation: 'install', scope: 'project', keepData: true, before, closed: false })
    return html`<article class="sheet card plugin">
      <header>
        <div class="words"><b>${plugin.name}</b><small>${plugin.marketplace}${version}</small></div>
        ${iconButton({ icon: 'download', title: '选择安装', disabled, click: page.act(pick) })}
      </header>
      ${note(plugin.description)}
    </article>`
  }

  // The scope is also frozen while a command awaits consent, because agreeing has to repeat the
  // request that the token was given for.
  function installView(job: Undertaking) {
    return html`
      <b class="config-subject">${job.plugin.name}</b>
      ${choiceField({
        id: 'plugin-scope',
        label: '安装来源',
        value: job.scope,
        options: optionsOf(scopeLabels),
        disabled: isLocked(page, job) || job.consent !== undefined,
        change: page.act(scope => (job.scope = scope)),
      })}
      ${undertakingView(page, job)}`
  }
}

/** Updates or uninstalls a plugin in the scope that it is installed in, and leads to its options. */
export function showClaudePluginLifecycle(back: () => void, plugin: NativePlugin): void {
  const { scope } = plugin
  // A plugin that is not editable starts out closed: tabs, switch and confirmation are disabled,
  // but the way to its options stays open.
  const job: Undertaking = { plugin, operation: 'update', scope, keepData: true, closed: !plugin.editable }
  // The way back calls this function again, so the choices made here are lost: the new undertaking
  // is an update that keeps the data.
  const openOptions = () => showClaudePluginConfig(() => showClaudePluginLifecycle(back, plugin), plugin)
  const page = openConfigPage(view, '更新与卸载', {
    toolbar: () => ({ back: { title: '返回插件列表', click: back }, caption: '当前安装来源' }),
    content,
  })
  page.redraw()

  // A token belongs to the operation that asked for it. Without the reset, a change of tab would
  // leave the update's command on screen above a button that uninstalls.
  function choose(operation: string): void {
    Object.assign(job, { operation, consent: undefined })
    page.clearError()
  }

  function content() {
    const { update, uninstall } = words
    const locked = isLocked(page, job)
    const keepData = switchField({
      label: '保留插件数据',
      value: job.keepData,
      disabled: locked,
      change: page.act(keep => (job.keepData = keep)),
    })
    return html`
      <div class="words">
        <b class="config-subject">${plugin.name}</b>
        <small>${scopeLabel(scope)} · <span class="mono">${plugin.version || '未知版本'}</span></small>
      </div>
      <div class="plugin-tabs">
        ${tabs<string>({ update, uninstall }, job.operation, page.act(choose), locked)}
        ${action('配置', { icon: 'settings-2', small: true, disabled: page.loading, click: openOptions })}
      </div>
      ${job.operation === 'uninstall' ? keepData : nothing}
      ${undertakingView(page, job)}`
  }
}

/**
 * Loading and busy pass with the request; `closed` does not, as nothing sets it back to false.
 * This keeps a finished operation from being sent twice from the same page.
 */
const isLocked = (page: ConfigPage, job: Undertaking) => page.loading || page.busy || job.closed

/** Agreeing is the same request again, with the token. However that ends, the token is spent. */
function run(page: ConfigPage, job: Undertaking): Promise<void> {
  return page.write(async () => {
    const { plugin, operation, scope, keepData, consent } = job
    const body = { key: plugin.key, revision: plugin.revision, scope, keepData, confirmation: consent?.token }
    const request = page.ask<PluginLifecycleResult>(`plugin-${operation}`, body)
    // lookFor is handed over as a function, since the list of plugins is worth reading only once
    // the request has failed to give an answer.
    const asked = unlessMade(request, () => lookFor(page, job), patiently)
    // The order matters: the old token goes first, on success and on failure, and only then may
    // the answer bring a new one. Say the first answer holds a confirmation: it is stored and the
    // undertaking stays open. The second holds none, so the undertaking is closed and the notice
    // set. A failure skips all of that, and the next attempt starts without a token.
    const result = await asked.finally(() => (job.consent = undefined))
    job.consent = result.confirmation
    if (job.consent) return
    job.closed = true
    page.notice = outcome(operation, result)
  })
}

/** What has become of it when the reply was lost: the host refuses to do it again. */
async function lookFor(
  page: ConfigPage,
  { plugin, operation, scope, before }: Undertaking,
): Promise<PluginLifecycleResult | undefined> {
  const plugins = listOf((await page.ask<NativePluginCatalog>('native-plugins')).plugins)
  const own = plugins.find(({ key }) => key === plugin.key)
  // Without a list from before, the optional chain gives undefined, which is not false, so no row
  // counts as new and an install is never taken for done. With a known [a], a row b gives false
  // === false and is new, while a row a is not.
  const isNew = ({ key }: NativePlugin) => before?.some(known => known.key === key) === false
  // An install is looked up by name and scope, the other two by key. For an update from 1.0, a row
  // at 1.1 is proof; the same version, or no row at all, proves nothing.
  const isDone = {
    install: () => plugins.some(row => row.name === plugin.name && row.scope === scope && isNew(row)),
    update: () => own !== undefined && own.version !== plugin.version,
    uninstall: () => !own,
  }[operation]
  return isDone() ? { saved: true, restartRequired: true, catalogConfirmed: true } : undefined
}

/**
 * Shows one of two stages: the plain confirmation, or the host's command with its own pair of
 * buttons. In the second, the event's `detail` counts the clicks in a row: a single click gives 1
 * and a key press 0, so both pass, and the second click of a double gives 2 and is ignored.
 */
function undertakingView(page: ConfigPage, job: Undertaking) {
  const removes = job.operation === 'uninstall'
  const button = { primary: true, disabled: isLocked(page, job), spinning: page.loading }
  if (!job.consent) {
    const icon = removes ? 'trash-2' : 'download'
    const click = () => run(page, job)
    return html`
      ${note(consequences(job))}
      ${action(`确认${words[job.operation]}`, { ...button, icon, danger: removes, click })}`
  }
  // This button comes to stand where the one before it was: the second half of a double tap is no consent.
  const agree = (event: Event) => (event as MouseEvent).detail < 2 && run(page, job)
  const { mode, command, archiveUrl } = job.consent
  // Nothing is sent: the token is dropped here, and the first button returns to ask afresh.
  const cancel = page.act(() => (job.consent = undefined))
  return html`
    ${note(consequences(job))}
    <section class="plugin-consent" role="alert">
      <p>此操作需要在服务器执行以下原生命令${mode ? `（${mode}）` : ''}：</p>
      <pre>${command}</pre>
      ${archiveUrl ? html`<p class="note mono">${archiveUrl}</p>` : nothing}
    </section>
    <div class="config-buttons">
      ${action('取消命令确认', { disabled: page.loading, click: cancel })}
      ${action('同意此命令并继续', { ...button, icon: 'check', click: agree })}
    </div>`
}

function consequences({ operation, scope, keepData }: Undertaking): string {
  if (operation === 'uninstall') {
    const data = keepData ? '保留插件持久数据。' : '同时删除插件持久数据，此操作无法撤销。'
    return `从 ${scopeLabel(scope)} 卸载此插件。${data}`
  }
  const next = operation === 'install' ? '安装完成后需重新加载到当前会话。' : '更新安装文件后需重新连接会话。'
  return next + (scope === 'user' ? '用户级操作会影响所有项目。' : '')
}

function outcome(operation: Undertaking['operation'], result: PluginLifecycleResult): string {
  if (!result.saved) return '已是最新版本，无需更新。'
  const next = result.restartRequired ? '请重新连接会话以应用更新。' : '请返回列表，重新加载到当前会话。'
  return `${words[operation]}已完成。${next}${result.catalogConfirmed ? '' : '原生列表尚未确认，请刷新核对。'}`
}
