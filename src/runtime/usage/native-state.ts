/*
 * Turns the last reported rate limit, auto-compact policy and fast mode into sections of labelled
 * figures. The three views are independent: one whose key field is missing or unknown draws
 * nothing, and the others still appear. Wire words are translated through the tables at the top,
 * and times arrive in seconds.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import { note } from '../../shell/frame/parts'
import { dotted } from '../../shell/text'
import type { TokenUsage } from '../../shell/types'
import { dateTime, isNumber, percentage } from './usage-formats'
import { figure, section, tokens } from './usage-parts'

// What Claude Code has last reported of its limits and of its own settings.

const limitStates: Record<string, { label: string; tone?: 'wait' | 'bad' }> = {
  allowed: { label: '可用' },
  allowed_warning: { label: '接近限额', tone: 'wait' },
  rejected: { label: '已达限额', tone: 'bad' },
}
/**
 * Further windows are left out.
 */
const shownWindows = 6

/**
 * A source that isn't in this table is shown as its raw word, so a new one still tells the reader
 * something.
 */
const sources: Record<string, string> = {
  env: '环境变量',
  clientdata: '服务端策略',
  experiment: '原生实验策略',
  'model-default': '模型默认',
  'unknown-model': '默认（模型未识别）',
  auto: '自动',
  settings: '原生设置',
}

/**
 * Unlike a source, a state missing here hides the whole fast mode section.
 */
const fastStates: Record<string, string> = { on: '已开启', off: '已关闭', cooldown: '冷却中' }
const fastReasons: Record<string, string> = {
  not_first_party: '当前连接方式不支持',
  disabled_by_env: '环境配置禁用',
  model_not_allowed: '当前模型不支持或未获组织允许',
  sdk_opt_in_required: 'SDK 未显式启用',
  pending: '正在检查可用性',
  free: '当前套餐不支持',
  preference: '原生偏好或策略禁用',
  extra_usage_disabled: '额外用量未开启',
  network_error: '网络连接异常',
  unknown: '原生未提供明确原因',
}

/** `now` is the host's time, in ms. */
export function nativeStateView(usage: TokenUsage | null, now: number) {
  return html`
    <div id="native-rate-limit">${rateLimitView(usage?.rateLimit, now)}</div>
    <div id="native-runtime-state">${autoCompactView(usage?.autoCompact)}${fastModeView(usage?.fastMode)}</div>`
}

function rateLimitView(limit: TokenUsage['rateLimit'], now: number) {
  // A missing status is looked up as '', which the table doesn't have, so it ends like an unknown
  // one: no section at all.
  const state = limitStates[limit?.status ?? '']
  if (!limit || !state) return nothing
  // An unknown overage status takes away only the two overage lines, not the section.
  const overage = limitStates[limit.overageStatus ?? '']
  const standing = dotted(state.label, percentage(limit.utilization))
  // The reset time is in seconds and `now` in ms, hence the factor: 1_700_000_000 becomes
  // 1_700_000_000_000, and from that `now` on the line adds that the time has come. The `!` holds
  // because the product is reached only after `dateTime` has given a text.
  const reset = (seconds: number | undefined) => {
    const time = dateTime(seconds)
    return note(time && `重置于 ${time}${seconds! * 1_000 <= now ? ' · 已到重置时间，等待原生更新' : ''}`)
  }
  // Gives a pair for each window, its figure and its reset line, in the order reported.
  const windows = listOf(limit.windows)
    .slice(0, shownWindows)
    .map(({ name, utilization, resetsAt }) => [figure(name, percentage(utilization)), reset(resetsAt)])
  return section('最近原生限额状态', [
    figure(limit.name || '原生限额', standing, state.tone),
    reset(limit.resetsAt),
    windows,
    overage ? [figure('额外用量', overage.label, overage.tone), reset(limit.overageResetsAt)] : nothing,
    note((limit.isUsingOverage || limit.overageInUse) && '正在使用额外用量'),
    note(limit.rateLimitGraceActive && '原生宽限期生效中'),
    note(limit.overageEnabled === true && '额外用量已开启'),
    received(limit.receivedAt),
  ])
}

function autoCompactView(policy: TokenUsage['autoCompact']) {
  // `false` is a real answer and is shown as off; only a policy without a boolean is skipped.
  if (typeof policy?.enabled !== 'boolean') return nothing
  const { enabled, threshold, effectiveWindow, enforced, source, receivedAt } = policy
  // 0 is a valid amount and is written out; a missing or negative one, such as -1, reads "暂无数据".
  const amount = (value?: number) => (isNumber(value) && value >= 0 ? `${tokens(value)} Token` : '暂无数据')
  // `enforced` has three cases: true and false each have a text, and anything else claims neither.
  return section('自动压缩策略', [
    figure('状态', enabled ? '已开启' : '已关闭'),
    figure('压缩阈值', amount(threshold)),
    figure('有效窗口', effectiveWindow !== undefined && amount(effectiveWindow)),
    figure('触发方式', typeof enforced === 'boolean' && (enforced ? '按阈值触发' : '由原生按需触发')),
    source ? figure('来源', sources[source] ?? source) : nothing,
    received(receivedAt),
  ])
}

/**
 * A reason without a translation is shown as it came; no reason means no line.
 */
function fastModeView(mode: TokenUsage['fastMode']) {
  const state = fastStates[mode?.state ?? '']
  if (!mode || !state) return nothing
  return section('最近原生快速模式', [
    figure('状态', state),
    mode.reason ? figure('原因', fastReasons[mode.reason] ?? mode.reason) : nothing,
    received(mode.receivedAt),
  ])
}

/**
 * Says how old the report is, as these figures are the last ones received and not a live reading.
 */
function received(seconds: number | undefined) {
  const time = dateTime(seconds)
  return note(time && `接收于 ${time}`)
}
