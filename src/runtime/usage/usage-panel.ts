/*
 * Shows what Claude Code itself reports of a session: estimated cost, time, lines changed, use per
 * model and the subscription's limits. `showClaudeUsage` opens the page and keeps its whole state
 * in a closure, namely one load of the report and a flag for exact numbers. Each redraw builds the
 * page anew from these two and from the store, through small view functions that keep nothing
 * themselves. `readUsage` puts the two lists in order before a view sees them, so the views deal
 * only with single values that may be absent.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import { openPage } from '../../shell/frame/dialog'
import { disclosure } from '../../shell/frame/disclosure'
import { icon } from '../../shell/frame/icons'
import { pageLoad } from '../../shell/frame/loads'
import { failureBanner, iconButton, loadingState, note } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { route } from '../../shell/route'
import { hostNow, store } from '../../shell/store'
import { elapsedDuration } from '../../shell/text'
import { api } from '../../shell/transport'
import { listen } from '../news'
import { nativeStateView } from './native-state'
import { count, dateTime, dollars, isNumber, minorUnits } from './usage-formats'
import { backToContext, figure, meter, section } from './usage-parts'

/** Claude Code's own account of what a session has cost, and of the subscription's limits. */
interface NativeUsageReport {
  subscription?: string
  session?: {
    costUsd?: number
    apiDurationMs?: number
    durationMs?: number
    linesAdded?: number
    linesRemoved?: number
  }
  models: ModelUsage[]
  modelsTruncated?: boolean
  rateLimitsAvailable?: boolean
  /**
   * `utilization` is already a percentage, so 82.5 is shown as "82.5%" with no scaling. `resetsAt`
   * is a date text for `Date.parse`, not a number of seconds.
   */
  windows: { name: string; utilization?: number; resetsAt?: string }[]
  windowsTruncated?: boolean
  /** Amounts are in the smallest unit of the currency. */
  extraUsage?: {
    enabled?: boolean
    utilization?: number
    currency?: string
    usedCredits?: number
    monthlyLimit?: number
  }
}

interface ModelUsage {
  name: string
  costUsd?: number
  inputTokens?: number
  outputTokens?: number
  /**
   * Part of the output tokens by its label. When it is undefined its row is left out, whereas the
   * other absent counts show a dash.
   */
  thinkingTokens?: number
  cacheReadInputTokens?: number
  cacheCreationInputTokens?: number
  webSearchRequests?: number
  contextWindow?: number
  maxOutputTokens?: number
  /**
   * A key of `costBases`. An absent key, or one that is not in the table, reads as an unknown
   * price.
   */
  costBasis?: string
}

const costBases: Record<string, string> = {
  list: 'CLI 标价',
  managed: '组织配置价格',
  unknown: '未知价格，使用估算',
}

export function showClaudeUsage(sid: string, back: () => void): void {
  const page = openPage('native-usage', '用量与限额', { session: sid })
  // `draw` can be handed over here because function declarations are hoisted. It reads `report`
  // and `exact`, though, so it must not run before both have been assigned; the first reload is
  // therefore asked for at the very end.
  const report = pageLoad(page.signal, () => readUsage(sid), draw)
  // Belongs to this page alone and starts rounded at each opening. The context page has its own
  // switch in `precision`, and neither changes the other.
  let exact = false

  function flipPrecision(): void {
    exact = !exact
    draw()
  }

  const reportView = (value: NativeUsageReport) => [
    sessionView(value, exact),
    section(
      '分模型用量',
      modelsView(value, exact),
      html`<button id="usage-precision" class="icon" type="button" title="切换数字精度" aria-label="切换数字精度"
        aria-pressed=${exact} @click=${flipPrecision}>${icon('hash')}</button>`,
    ),
    limitsView(value),
  ]

  function draw(): void {
    // Read from the load at every draw. A report that is there is shown before loading is
    // considered, so a refresh, or one that fails, leaves the old figures in place beside the
    // spinning button or the error banner.
    const { value, loading, error, reload } = report
    page.draw(html`
      <div class="toolbar">
        ${backToContext('usage-back', back)}
        <span class="note cut">${value?.subscription}</span>
        ${iconButton({ id: 'usage-refresh', icon: 'refresh-cw', title: '刷新用量', spinning: loading, click: reload })}
      </div>
      ${failureBanner(error, reload, 'usage-error')}
      ${value ? reportView(value) : loading ? loadingState('正在读取原生用量…', 1) : note('尚未读取用量数据')}
      ${nativeStateView(store.usage, hostNow())}`)
  }

  // The native state at the foot of the page comes from the store and not from the report, so news
  // must redraw it without another request.
  listen('header', page.signal, draw)
  void report.reload()
}

async function readUsage(sid: string): Promise<NativeUsageReport> {
  const report = await api<NativeUsageReport>(route`/sessions/${sid}/native-usage`, {})
  // The views use `length` and `map` on both lists without asking first, so each goes through
  // `listOf` here.
  return { ...report, models: listOf(report.models), windows: listOf(report.windows) }
}

/**
 * The default covers a report without a session: every figure then shows a dash instead of the
 * destructured reads throwing.
 */
function sessionView({ session = {} }: NativeUsageReport, exact: boolean) {
  // `elapsedDuration` takes two moments, so a length of time is given as the way from 0 to `ms`.
  const duration = (ms?: number) => (isNumber(ms) ? elapsedDuration(0, ms) : '—')
  return section('原生会话累计', [
    figure('CLI 估算费用', dollars(session.costUsd)),
    figure('API 用时', duration(session.apiDurationMs)),
    figure('会话用时', duration(session.durationMs)),
    figure('新增行', count(session.linesAdded, exact)),
    figure('删除行', count(session.linesRemoved, exact)),
    note('费用由 Claude Code 按原生价格估算，实际扣费以服务商账单为准。'),
  ])
}

function modelsView({ models, modelsTruncated }: NativeUsageReport, exact: boolean) {
  const amount = (name: string, value?: number) => figure(name, count(value, exact))
  const modelView = (model: ModelUsage) =>
    disclosure({
      name: 'model-usage',
      summary: html`<span class="cut" title=${model.name}>${model.name}</span>
        <span class="mono">${dollars(model.costUsd)}</span>`,
      // A function, so the rows of a model are built only when the disclosure calls for them.
      content: () => [
        amount('输入 Token', model.inputTokens),
        amount('输出 Token', model.outputTokens),
        model.thinkingTokens === undefined ? nothing : amount('其中思考 Token', model.thinkingTokens),
        amount('缓存读取', model.cacheReadInputTokens),
        amount('缓存写入', model.cacheCreationInputTokens),
        amount('网页搜索', model.webSearchRequests),
        amount('上下文窗口', model.contextWindow),
        amount('最大输出', model.maxOutputTokens),
        figure('价格依据', costBases[model.costBasis ?? ''] ?? '未知价格'),
      ],
    })
  return html`${repeat(models, model => model.name, modelView)}
    ${note(!models.length && '暂无模型用量')}
    ${note(modelsTruncated && '仅显示前 64 个模型的明细，会话合计包含全部模型。')}`
}

function limitsView({ rateLimitsAvailable, windows, windowsTruncated, extraUsage }: NativeUsageReport) {
  // Only an explicit false means that the connection offers no limits. If the flag is undefined
  // the windows decide: an empty list gives the second text, and one window gives false, so that
  // the windows are drawn.
  const absence =
    rateLimitsAvailable === false ? '当前连接未提供订阅限额' : !windows.length && '暂未获取到限额窗口'
  return section('订阅限额', [
    absence ? note(absence) : windows.map(windowView),
    extraUsage ? extraUsageView(extraUsage) : nothing,
    note(windowsTruncated && '仅显示前 32 个分模型限额窗口。'),
  ])
}

function windowView({ name, utilization, resetsAt = '' }: NativeUsageReport['windows'][number]) {
  // `Date.parse` gives milliseconds and `dateTime` wants seconds, hence the division. An
  // unreadable date is NaN, for which `dateTime` returns no text, and the line on the reset falls
  // away.
  const reset = dateTime(Date.parse(resetsAt) / 1_000)
  return [
    figure(name, isNumber(utilization) ? `${utilization}%` : '暂无数据'),
    meter(name, utilization),
    note(reset && `重置于 ${reset}`),
  ]
}

/**
 * The two amounts depend on the currency and not on `enabled`, so they also stand under extra
 * usage that is switched off. With USD, 1235 is shown as 12.35; without a currency the unit cannot
 * be told, and both rows are left out.
 */
function extraUsageView(extra: NonNullable<NativeUsageReport['extraUsage']>) {
  const { enabled, utilization, currency, usedCredits, monthlyLimit } = extra
  return [
    figure('额外用量', !enabled ? '未开启' : isNumber(utilization) ? `${utilization}%` : '已开启'),
    currency ? figure('额外用量已花费', minorUnits(usedCredits, currency)) : nothing,
    currency ? figure('额外用量月限额', minorUnits(monthlyLimit, currency)) : nothing,
  ]
}
