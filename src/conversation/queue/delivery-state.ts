/*
 * Puts the state of a message into words. One function gives label, tooltip and icon for a row of
 * the queue, another draws the note under a user message, and a third draws the outcome of a slash
 * command. The first two read the open session from the store, so their wording changes while it
 * is manually stopped. The note takes its label for a failed host row from the queue's function,
 * so both places use the same words. Drawing changes nothing in the store; recovery and command
 * suggestions start from a click.
 */
import { html, nothing } from 'lit-html'
import type { IconName } from '../../shell/frame/icons'
import { icon } from '../../shell/frame/icons'
import { iconButton } from '../../shell/frame/parts'
import { store } from '../../shell/store'
import type { MessageBody, OutboxEntry, QueueEntry, TimelineItem } from '../../shell/types'
import { insertLocalCommandSuggestion, validCommandSuggestion } from '../messages/message-actions'
import { recoverQueuedMessage } from './delivery-recovery'

/** A message of this device that the host's queue doesn't list. */
export interface LocalQueueRow {
  id: string
  body: MessageBody
  status: 'failed' | 'submitting'
  /** Why the last attempt to submit it failed. */
  error?: string
  /**
   * Tells the two kinds of row apart: code tests for the key itself with 'local' in row, so a host
   * row must not carry it.
   */
  local: true
}

interface QueueState {
  label: string
  title: string
  icon: IconName
}

/** What a row of the queue says about its message. */
export function queueDeliveryState(row: QueueEntry | LocalQueueRow): QueueState {
  // Only host rows count as paused. A local row that failed keeps the plain wording even in a
  // stopped session.
  const paused = store.current?.manually_stopped === true && !('local' in row)
  if (row.status === 'failed') {
    return paused
      ? {
          label: '可能未送达，自动恢复已暂停',
          title: '消息可能还没送达，自动恢复已暂停。请从会话菜单恢复连接，请勿重复发送。',
          icon: 'info',
        }
      : { label: '可能未送达', title: '消息可能还没送达，请勿重复发送。', icon: 'info' }
  }
  // Has to come before the general 'queued' case, which would announce a sending that doesn't
  // happen: here the agent fetches the message itself.
  if (row.status === 'queued' && row.channel === 'group-inbox') {
    return {
      label: paused ? '领取已暂停' : '群收件箱托管',
      title: '等待 Agent 通过群工具领取；可以编辑或取消，不会再直接重复发送正文。',
      icon: paused ? 'pause' : 'inbox',
    }
  }
  if (row.status === 'queued') {
    return paused
      ? { label: '发送已暂停', title: '消息已在服务器保留，恢复会话连接后继续发送。', icon: 'pause' }
      : { label: '等待发送', title: '消息保存在服务器，尚未发送给 Agent。', icon: 'clock' }
  }
  // Takes every status not handled above, so 'submitting' and 'interrupting' share the second
  // label. An error of a local row replaces the title only; an empty one falls back to the label.
  const label = row.status === 'sending' ? '正在发送' : '正在提交远端'
  return { label, title: ('error' in row && row.error) || label, icon: 'loader-circle' }
}

/** How far a user message has come. */
export function deliveryStatus(item: TimelineItem | OutboxEntry) {
  const entry = 'messageId' in item ? item : null
  if (entry?.answer || item.id.startsWith('answer-')) return answerStatus(entry)
  if (!entry) return nothing
  const { state, messageId, serverSeen } = entry
  if (state === 'rejected') return problem(messageId, '提交被拒绝 · 点击处理', '查看提交问题')
  // The host's row is asked before the device's own state: a row listed as failed shows its
  // problem even where the entry says 'sent'.
  const row = store.messageQueue.find(({ id }) => id === messageId)
  if (row?.status === 'failed') return problem(messageId, queueDeliveryState(row).label, '查看发送详情')
  if (state === 'sent') return nothing
  if (serverSeen && store.current?.manually_stopped) {
    return quiet(state === 'queued' ? '已排队，发送已暂停' : '接收结果待确认，自动恢复已暂停')
  }
  if (state === 'failed' || state === 'recovering') {
    return problem(messageId, '消息可能还没发出去', '查看发送详情')
  }
  return quiet(state === 'sending' ? '发送中…' : '已排队')
}

/**
 * Without an entry the answer comes from the timeline and counts as sent. Any state but 'sent' and
 * 'sending' asks the user to check the question again.
 */
function answerStatus(entry: OutboxEntry | null) {
  const { state } = entry ?? { state: 'sent' }
  const text =
    state === 'sent' ? '回答已发送' : state === 'sending' ? '回答发送中…' : '回答未确认，请重新检查问题' // also after a new start in its middle
  return html`<div class="delivery-state answer-delivery-state" role="status">${text}</div>`
}

function quiet(text: string) {
  return html`<div class="delivery-state">${text}</div>`
}

function problem(messageId: string, text: string, title: string) {
  // The session is read at the click, not at the drawing; with none open the click does nothing.
  const open = () => store.current && recoverQueuedMessage(store.current.id, messageId)
  return html`<button class="delivery-state delivery-details error" type="button" data-id=${messageId} title=${title}
    aria-label=${title} @click=${open}>${icon('circle-alert')}${text}${icon('chevron-right')}</button>`
}

const commandOutcomes: Record<string, { icon: IconName; text: string }> = {
  unavailable_headless: { icon: 'terminal', text: '需要在 Claude 终端运行' },
  unknown: { icon: 'circle-help', text: '命令不存在' },
  failed: { icon: 'circle-alert', text: '命令执行失败' },
  restart_required: { icon: 'rotate-cw', text: '重连会话后生效' },
}

/** What became of a slash command. */
export function localCommandStatus(item: TimelineItem) {
  const { kind = '', suggestion } = item.localCommand ?? {}
  // The own-key test keeps a kind such as 'constructor' from finding something inherited. An item
  // without a command has kind '' and draws nothing.
  const outcome = Object.hasOwn(commandOutcomes, kind) && commandOutcomes[kind]
  if (!outcome) return nothing
  return html`<div class="local-command-status" role="status">${icon(outcome.icon)}<span>${outcome.text}</span>${
    kind === 'unknown' && validCommandSuggestion(suggestion)
      ? iconButton({
          icon: 'text-cursor-input',
          title: `补入 /${suggestion}`,
          name: 'suggest-local-command',
          small: true,
          click: () => insertLocalCommandSuggestion(item),
        })
      : nothing
  }</div>`
}
