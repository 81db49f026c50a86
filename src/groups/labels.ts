/*
 * Puts the states of deliveries and reminders into the texts that the user reads, and Unix seconds
 * into times. Tables hold the texts, and a state without an entry falls back to a general one. A
 * delivery's label looks at a paused group first, then at an inbox reminder, and last at the state
 * of the task.
 */
import { dateWriter } from '../shell/dates'
import type { GroupDelivery, GroupWake } from './types'

// The host's states in the user's words.

/** A newer connector may know states that this app doesn't. */
export function stateLabel(labels: Record<string, string>, state = '', unknown = '状态待确认'): string {
  // `Object.hasOwn` keeps a state such as `toString` from finding what the table inherits from its
  // prototype.
  return Object.hasOwn(labels, state) ? labels[state]! : unknown
}

const deliveryStates = {
  queued: '等待处理',
  claimed: '待确认接收',
  received: '已接收',
  editing: '编辑中',
  sending: '提交中',
  interrupting: '提交中',
  sent: '已送达',
  failed: '待恢复',
  cancelled: '已取消',
  working: '处理中',
  approval: '等待确认',
  completed: '执行结束',
  interrupted: '已停止',
}

const claimStates = { sent: '已提醒 · 待领取', sending: '提醒中', uncertain: '核对提醒', pending: '等待领取' }

/**
 * The task's state goes before that of the delivery: `sent` with a task at `working` reads 处理中.
 */
export const workState = ({ task_status, status }: GroupDelivery) => task_status || status

export function deliveryLabel(delivery: GroupDelivery, paused = false): string {
  const { status, wake } = delivery
  // A pause is told only of what still waits in the queue. Work that has begun keeps its own
  // label.
  if (paused && status === 'queued') return '派发已暂停 · 已保留'
  if (wake?.kind === 'inbox') return stateLabel(claimStates, wake.state, '等待处理')
  // The message arrived and its task failed. Without this case the table would give 待恢复, the text
  // for a delivery that itself failed.
  if (status === 'sent' && workState(delivery) === 'failed') return '执行失败'
  return stateLabel(deliveryStates, workState(delivery))
}

/** What follows the label. */
export function replyNote(delivery: GroupDelivery): string {
  if (delivery.replied) return ' · 已回复'
  return workState(delivery) === 'completed' ? ' · 未在群内回复' : ''
}

const wakeReasons = {
  manually_stopped: '会话已暂停，等待用户恢复',
  goal_held: '目标暂不允许自动恢复，等待用户处理',
  user_confirmation: '等待用户回答或授权',
  native_confirmation: '等待原生会话确认状态',
  private_input_pending: '优先处理会话中的排队消息',
  group_input_pending: '优先处理群消息队列',
  input_unresolved: '等待排队消息确认发送结果',
  settings_pending: '等待会话设置生效',
  configuration_busy: '等待会话配置完成',
  model_unconfirmed: '等待模型连接就绪',
  children_running: '等待子智能体结束',
  connection_unconfirmed: '等待连接服务确认',
  inbox_tools_unavailable: '群收件箱工具未就绪，请检查该成员的群工具',
  worker_upgrade_required: '成员连接需升级，请更新服务后重连该成员',
  native_unknown: '暂无法确认原生任务状态',
  receipt_pending: '正在核对恢复提醒，避免重复发送',
}

export function groupTaskWakeLabel({ kind, state, reason, attention_notified }: GroupWake): string {
  const action = kind === 'inbox' ? '领取' : '恢复'
  switch (state) {
    case 'sent':
      if (!attention_notified) return `${action}提醒已送达，等待成员处理`
      return `提醒已送达，${kind === 'inbox' ? '尚未领取' : '尚未报告继续'} · 已提醒用户`
    case 'uncertain':
      return `正在核对${action}提醒，避免重复发送`
    case 'sending':
      return `正在发送${action}提醒`
    case 'obsolete':
      return '恢复条件已变化，原提醒已取消'
    default:
      // Other states, among them one that this switch doesn't know, are explained by the reason
      // for waiting.
      return stateLabel(wakeReasons, reason, '等待安全恢复条件满足')
  }
}

/** Writes a time of day, and before it the day where that is not today. */
export function clockWriter(options: Intl.DateTimeFormatOptions): (seconds?: number) => string {
  const time = timeWriter(options)
  const day = timeWriter({ month: 'numeric', day: 'numeric' })
  // `setHours` returns today's local midnight in milliseconds. It is worked out on each call, so a
  // writer that is kept past midnight stays right. Missing seconds become NaN, which is not less
  // than midnight, so no day is put before them.
  return seconds =>
    Number(seconds) * 1_000 < new Date().setHours(0, 0, 0, 0)
      ? `${day(seconds)} ${time(seconds)}`
      : time(seconds)
}

/** Writes Unix seconds; a time that is none gives nothing. */
export function timeWriter(options: Intl.DateTimeFormatOptions): (seconds?: number) => string {
  const write = dateWriter(options)
  return seconds => write(Number(seconds) * 1_000)
}
