/*
 * Shows what the agent reports about its status, permissions and sandbox, one tab at a time.
 * Choosing a tab creates its loader the first time and only redraws later, so switching back costs
 * no request; the refresh button reads the open tab again. The current tab decides which loader
 * and which view are used, so it is set before anything is drawn. Long lists come folded, and how
 * far each has been unfolded is remembered until the tab or its data changes.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import { disclosure } from '../../shell/frame/disclosure'
import { tabs } from '../../shell/frame/fields'
import { type Load, pageLoad } from '../../shell/frame/loads'
import { emptyState, note } from '../../shell/frame/parts'
import { keyed } from '../../shell/frame/repeat'
import { dotted, labelOf } from '../../shell/text'
import { openConfigPage } from '../config-page'
import { cards, inSteps, type Steps, unread } from '../config-views'
import type {
  DiagnosticsSection,
  NativeDiagnosticList,
  NativeDiagnostics,
  PermissionRule,
  PermissionsReport,
  SandboxReport,
  StatusReport,
} from './records'

const sections = { status: '状态', permissions: '权限', sandbox: '沙箱' }

type ListView = (title: string, list: NativeDiagnosticList | undefined) => unknown

/** What the agent reports of itself. Each tab is read by itself, and keeps what it has read. */
export function showClaudeDiagnostics(back: () => void): void {
  const reports = new Map<DiagnosticsSection, Load<NativeDiagnostics>>()
  /** How far each list of the open report has been unfolded. */
  const lists = new Map<string, Steps>()
  let tab: DiagnosticsSection = 'status'

  const page = openConfigPage('claude-diagnostics', '原生状态与权限', {
    toolbar: () => ({
      back: { title: '返回会话设置', click: back },
      refresh: { title: '刷新诊断', spinning: report().loading, click: report().reload },
    }),
    content() {
      // The waiting text depends on the value, not on loading alone: once a report is there, a
      // refresh doesn't bring the text back.
      const { value, loading, view } = report()
      const waiting = value ? nothing : unread(loading, '正在读取原生状态…', '尚未读取数据')
      return html`${tabs(sections, tab, show)}${view(data => keyed(data, reportView(data)), nothing)}${waiting}`
    },
  })
  // Drawing needs these steps for the rules and a loader for the open tab, so this line and the
  // call to show must both run before the first drawing.
  const rules = inSteps(page, 40, '加载更多权限规则')
  show(tab)

  function report(): Load<NativeDiagnostics> {
    return reports.get(tab)!
  }

  function show(section: DiagnosticsSection): void {
    // Lists are remembered by title alone, so leaving a tab has to forget them; otherwise a list
    // with the same title in the next tab would start as far unfolded as the old one.
    if (section !== tab) lists.clear()
    tab = section
    if (reports.has(tab)) page.redraw()
    else {
      // Stored before the reading starts, because report() relies on an entry for the current tab.
      // The loader is bound to section, not to tab, so it goes on reading its own part after the
      // user has moved on.
      reports.set(
        tab,
        pageLoad(page.signal, () => read(section), page.redraw),
      )
      void report().reload()
    }
  }

  async function read(section: DiagnosticsSection): Promise<NativeDiagnostics> {
    const data = await page.ask<NativeDiagnostics>('native-diagnostics', { section })
    // A late reply for a tab the user has left must not fold up the lists of the one now open.
    if (section === tab) lists.clear()
    return data
  }

  function reportView(data: NativeDiagnostics) {
    // These are functions, not finished views, so only the one for the open tab runs and the data
    // of one section isn't read as that of another.
    const views = {
      status: () => statusView(data),
      permissions: () => permissionsView(data, listView, rules),
      sandbox: () => sandboxView(data, listView),
    }
    return html`${views[tab]()}${note(data.truncated && '条目过多，当前仅展示部分原生数据。')}`
  }

  function listView(title: string, { items, truncated }: NativeDiagnosticList = {}) {
    const texts = listOf(items)
    // Steps are kept between drawings, or each redraw would return the list to its first 40
    // entries. Titles within one report have to differ, since two equal ones would share their
    // steps.
    const steps = lists.get(title) ?? inSteps(page, 40, '加载更多条目')
    lists.set(title, steps)
    // The number counts what arrived, so a truncated list of 40 entries is headed 40+.
    return disclosure({
      summary: `${title} · ${texts.length}${truncated ? '+' : ''}`,
      content: () => html`
        ${texts.length ? steps.shown(texts).map(text => html`<pre>${text}</pre>`) : note('无列表数据')}
        ${note(truncated && '列表过长，仅显示部分条目。')}
        ${steps.more(texts)}`,
    })
  }
}

function statusView({ sections }: StatusReport) {
  if (!listOf(sections).length) return emptyState('info', '原生 CLI 未提供状态条目')
  return listOf(sections).map(
    ({ title, rows }) => html`<section class="section">
      <header><h2>${title}</h2></header>
      <div class="sheet report">${factsView(listOf(rows).map(({ label, value }) => [label, value]))}</div>
    </section>`,
  )
}

const sources = {
  userSettings: '用户设置',
  projectSettings: '项目设置',
  localSettings: '项目本地设置',
  flagSettings: '启动设置',
  policySettings: '管理策略',
  cliArg: '启动参数',
  command: '命令授权',
  session: '本次会话',
  toolsNarrowing: '工具范围',
  mcpServerPolicy: 'MCP 策略',
  hostCredential: '主机凭据',
}
const sourceName = (source?: string) => labelOf(sources, source, '未知来源')

function permissionsView(data: PermissionsReport, listView: ListView, steps: Steps) {
  const rules = listOf(data.rules)
  // Each directory becomes one line of text with its source, because listView takes plain strings.
  const items = listOf(data.directories).map(({ path, source }) => dotted(path, sourceName(source)))
  return html`
    ${data.errorCount ? problem(`原生配置存在 ${data.errorCount} 条错误，部分配置可能未生效。`) : nothing}
    <div class="sheet report">
      ${factsView([
        ['原始工作目录', data.originalCwd],
        ['仅使用管理策略规则', data.managedOnly],
      ])}
      ${listView('额外工作目录', { items })}
    </div>
    ${cards(steps.shown(rules), ruleView, 'shield', '当前原生会话没有权限规则')}
    ${steps.more(rules)}`
}

function ruleView({ behavior, source, editability, notInEffect, rule }: PermissionRule) {
  const kinds = { persistent: '持久规则', session: '会话规则', readonly: '只读规则' }
  return html`<article class="sheet card permission-rule ${notInEffect ? 'inactive' : ''}">
    <header>
      <b>${labelOf({ allow: '允许', deny: '拒绝', ask: '询问' }, behavior)}</b>
      <span class="note">${dotted(sourceName(source), labelOf(kinds, editability))}</span>
      ${notInEffect ? html`<span class="badge">未生效</span>` : nothing}
    </header>
    <pre>${rule}</pre>
  </article>`
}

const sandboxModes = { 'auto-allow': '沙箱内自动允许', regular: '常规审批', disabled: '未启用' }
const unsupported = {
  wsl1: 'WSL1 不支持沙箱',
  platform: '当前平台不支持沙箱',
  excluded_platform: '当前平台被管理策略排除',
}

function sandboxView(data: SandboxReport, listView: ListView) {
  // Either group may be missing from the report; the empty defaults let its rows be drawn all the
  // same, as unknown facts or lists without entries.
  const { dependencies = {}, restrictions = {} } = data
  // Without a reason, the filter drops the missing part, so no colon is left hanging at the end.
  const idle = ['配置已开启，但当前会话未运行沙箱', data.unavailable_reason].filter(Boolean).join('：')
  return html`
    ${data.enabled_in_settings && !data.enabled ? problem(idle) : nothing}
    ${note(labelOf(unsupported, data.unsupported_reason, ''))}
    <div class="sheet report">
      ${factsView([
        ['平台支持', data.supported],
        ['当前沙箱运行', data.enabled],
        ['配置启用沙箱', data.enabled_in_settings],
        ['运行模式', labelOf(sandboxModes, data.mode)],
        ['配置由策略锁定', data.locked],
        ['覆盖项锁定', data.overrides_locked],
        ['允许关闭沙箱', data.no_sandbox_allowed],
        ['允许非沙箱重试', data.unsandboxed_fallback],
        ['自动允许模式可用', data.auto_allow_available],
      ])}
      ${listView('缺失的必要依赖', dependencies.errors)}
      ${listView('依赖警告', dependencies.warnings)}
      ${listView('排除的命令', data.excluded_commands)}
    </div>
    <section class="section">
      <header><h2>配置限制</h2></header>
      ${note('下列为配置项，不包含运行时内置限制。')}
      <div class="sheet report">
        ${factsView([
          ['网络由管理策略控制', restrictions.network_managed],
          ['允许所有 Unix 套接字', restrictions.allow_all_unix_sockets],
        ])}
        ${listView('禁止读取', restrictions.fs_deny_read)}
        ${listView('额外允许读取', restrictions.fs_allow_read)}
        ${listView('额外允许写入', restrictions.fs_allow_write)}
        ${listView('禁止写入', restrictions.fs_deny_write)}
        ${listView('允许的域名', restrictions.network_allowed_domains)}
        ${listView('禁止的域名', restrictions.network_denied_domains)}
        ${listView('允许的 Unix 套接字', restrictions.unix_sockets)}
        ${listView('不支持的匹配模式', restrictions.ignored_glob_patterns)}
      </div>
    </section>`
}

function factsView(rows: [label: string | undefined, value: string | boolean | undefined][]) {
  // Booleans are tested first, so false reads as 否. A missing value reads as 未知, which keeps a
  // plain no apart from something the agent didn't report.
  const shown = (value?: string | boolean) =>
    typeof value === 'boolean' ? (value ? '是' : '否') : (value ?? '未知')
  return html`<dl>
    ${rows.map(([label, value]) => html`<div><dt>${label}</dt><dd>${shown(value)}</dd></div>`)}
  </dl>`
}

function problem(text: string) {
  return html`<p class="banner bad">${text}</p>`
}
