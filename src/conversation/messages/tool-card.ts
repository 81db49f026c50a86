/*
 * Turns one timeline item into a card that folds, with a title, an icon, a status badge and a
 * body. The item's type decides title and icon, and also yields a function for the details, so
 * that long output is formatted only when a body is drawn. Thinking steps take their text from
 * elsewhere and carry no badge. The badge's colour depends partly on the wording of the status, so
 * the two must change together.
 */
import type { TemplateResult } from 'lit-html'
import { html, nothing } from 'lit-html'
import type { IconName } from '../../shell/frame/icons'
import { icon } from '../../shell/frame/icons'
import { hooks } from '../../shell/hooks'
import type { TimelineItem } from '../../shell/types'
import { reasoningText } from './conversation-rows'
import { asPrinted } from './printed-output'

/** Whoever draws the card again and again says whether it is open; else the browser keeps that. */
interface Drawn {
  /**
   * False leaves the body out. Without a `Drawn` the body is there from the start, because the
   * browser then opens the card without a new drawing.
   */
  open: boolean
  toggle(event: Event): void
}

/** The card of one step. */
export function toolHtml(item: TimelineItem, drawn?: Drawn): TemplateResult | typeof nothing {
  const thinks = item.type === 'reasoning'
  if (thinks && !reasoningText(item)) return nothing
  const { title, icon: face, detail } = thinks ? thoughts : describe(item)
  const status = toolStatus(item)
  // The text of a closed card may be long, and nobody sees it.
  const body = () =>
    thinks
      ? html`<div class="reasoning-text">${reasoningText(item)}</div>`
      : html`${fitsTitle(item.command) ? nothing : html`<pre class="whole-command">${item.command}</pre>`}<pre>${
          detail() || (item.completed ? '无输出' : '等待结果…')
        }</pre>`
  return html`<details class=${thinks ? 'tool reasoning' : 'tool'} data-item=${item.id}
    data-completed=${String(item.completed === true)} ?open=${drawn?.open}>
    <summary @click=${drawn?.toggle}>${icon(face)}<span class="tool-name">${title}</span>${
      thinks ? nothing : html`<span class=${badgeClass(item, status)}>${status}</span>`
    }${icon('chevron-down')}</summary>${drawn?.open === false ? nothing : body()}
  </details>`
}

/** Whether the title shows all of it, on the narrowest phone too. */
const fitsTitle = (command = '') => /^[ -~]{0,24}$/.test(command)

interface Card {
  title: string
  icon: IconName
  /**
   * An empty string makes the body say that there is no output, or that the result is still
   * awaited.
   */
  detail(): string
}

/**
 * `detail` is never called here: the body of a thinking step comes from `reasoningText`.
 */
const thoughts: Card = { title: '思考过程', icon: 'brain', detail: () => '' }

function describe(item: TimelineItem): Card {
  const { tool, error, result, action } = item
  switch (item.type) {
    case 'commandExecution':
      return { title: item.command || '执行命令', icon: 'terminal', detail: () => commandOutput(item) }
    case 'fileChange': {
      const changes = item.changes ?? []
      // A path 'a.ts' with the diff '+x' gives 'a.ts' and '+x' on two lines; an empty line parts
      // it from the next change.
      const detail = () => changes.map(({ path, diff = '' }) => `${path}\n${diff}`).join('\n\n')
      return { title: '文件修改', icon: 'file-diff', detail }
    }
    case 'mcpToolCall':
      return {
        title: `${item.server || 'MCP'} / ${tool || '工具'}`,
        icon: 'wrench',
        // Keys that are undefined vanish from the JSON, so a call with neither result nor error
        // shows its arguments alone.
        detail: () => json({ arguments: item.arguments, result, error }),
      }
    case 'dynamicToolCall':
      return {
        title: tool || '工具调用',
        icon: 'wrench',
        detail: () => json({ arguments: item.arguments, content: item.content }),
      }
    case 'webSearch':
      return { title: item.query || '网页搜索', icon: 'search', detail: () => json(action ?? item) }
    case 'collabAgentToolCall':
    case 'subAgentActivity':
      return {
        title: `子代理 · ${tool || item.kind || '状态更新'}`,
        icon: 'network',
        detail: () => agentStates(item),
      }
    case 'contextCompaction':
      return { title: '上下文整理', icon: 'archive', detail: () => '' }
    case 'hookExecution': {
      // Missing parts leave no stray separator: with the event 'Stop' and no name, the title is
      // 'Hook · Stop'.
      const title = ['Hook', item.hookEvent, item.hookName].filter(Boolean).join(' · ')
      return { title, icon: 'webhook', detail: () => hookOutput(item) }
    }
    // A type without a case of its own still gets a card, with the whole item as its details.
    default:
      return { title: item.type, icon: 'wrench', detail: () => json(item) }
  }
}

const json = (value: unknown) => JSON.stringify(value, null, 2)

/**
 * Keyed by `reasonCode`. A code that isn't listed adds no line; the denial's own reason and
 * message still show.
 */
const denials: Record<string, string> = {
  outside_reads_blocked: '原生设置禁止读取工作目录外的文件',
  memory_paused: '原生会话已暂停记忆访问',
  classifier_transcript_too_long: '自动审批分类器的上下文过长',
}

function commandOutput({ permissionDenial: denial, aggregatedOutput }: TimelineItem): string {
  const output = asPrinted(aggregatedOutput)
  if (!denial) return output
  const reasons = [denials[denial.reasonCode ?? ''], denial.reason, denial.message, output]
  // The set drops repeated texts and keeps the order: if reason and message are both 'not
  // allowed', it stands there once, ahead of the output.
  return [...new Set(reasons.filter(Boolean))].join('\n\n')
}

function agentStates({ agentPath, agentsStates = {} }: TimelineItem): string {
  // An agent without an entry counts as having an empty status. If the hook is absent or gives
  // nothing, the raw status is shown.
  const lines = Object.entries(agentsStates).map(
    ([id, { status = '' } = {}]) => `${id} · ${hooks.codexTaskStatus?.(status) ?? status}`,
  )
  return [agentPath, lines.join('\n')].filter(Boolean).join('\n\n')
}

function hookOutput({ output, completed, status, exitCode }: TimelineItem): string {
  const silence = !completed ? '' : status === 'unknown' ? '未收到原生执行结果' : '无输出'
  // Compared with null, so that exit code 0 is printed too: a completed, silent hook with code 0
  // reads '无输出', then '退出码：0'.
  const code = exitCode == null ? '' : `退出码：${exitCode}`
  return [output || silence, code].filter(Boolean).join('\n\n')
}

const hookStatuses: Record<string, string> = {
  running: '执行中',
  completed: '完成',
  failed: '失败',
  cancelled: '已取消',
}

function toolStatus(item: TimelineItem): string {
  const { exitCode, status = '' } = item
  // The order decides. A denial outranks everything, and hooks are settled before `completed` and
  // the exit code are looked at. A completed command with exit code 0 reads '退出 0'; only without a
  // code does `status` choose between failed and done.
  if (item.permissionDenial) return '权限拒绝'
  if (item.type === 'hookExecution')
    return item.blocksInput ? '已拦截输入' : (hookStatuses[status] ?? '结果未知')
  if (!item.completed) return '执行中'
  if (exitCode != null) return `退出 ${exitCode}`
  return status === 'failed' ? '失败' : '完成'
}

function badgeClass({ completed, exitCode, status }: TimelineItem, label: string): string {
  if (label === '执行中') return 'badge own'
  // Exit code 0 is falsy and doesn't count as failed, while 1 does. Before completion neither code
  // nor status turns the badge red.
  const failed = completed && (exitCode || status === 'failed')
  return failed || label === '权限拒绝' ? 'badge failed' : 'badge'
}
