/*
 * Turns an item of the conversation into its `article`: a label that says who speaks, the bubble,
 * and then states and buttons. User messages take one path, with labels for their source and a
 * bubble made here, while plans and agent messages get theirs from `replyBubble`. The text of a
 * user message comes from `visibleMessageText`, so the header of a group task appears as a label
 * instead. `readOnly` goes down to the parts, which then leave out what can be acted on.
 */
import type { TemplateResult } from 'lit-html'
import { html, nothing } from 'lit-html'
import { icon } from '../../shell/frame/icons'
import { hooks } from '../../shell/hooks'
import { agentName, isClaude, store } from '../../shell/store'
import { messageSentTime } from '../../shell/sync/sending/sent-time'
import type { ContentPart, OutboxEntry, TimelineItem } from '../../shell/types'
import { imagePlace } from '../images/conversation-images'
import { deliveryStatus, localCommandStatus } from '../queue/delivery-state'
import { messageActions } from './message-actions'
import { fileName, groupTask, visibleMessageText } from './message-text'
import { timedName } from './message-time'
import { nativeAttachments } from './native-attachments'
import { replyBubble } from './reply-stream'

export interface MessageOptions {
  /** Without buttons and states: another agent's conversation. */
  readOnly?: boolean
  /** The agent's name, where it isn't that of the open session. */
  name?: string
  /** What the message belongs to, if not the open session. */
  scope?: string
  /** Stands after the bubble. */
  extra?: unknown
}

/** A user message, an agent's message or a plan. */
export function conversationMessageHtml(
  item: TimelineItem | OutboxEntry,
  options: MessageOptions = {},
): TemplateResult {
  const { readOnly = false, extra = nothing } = options
  const isUser = item.type === 'userMessage'
  const isPlan = item.type === 'plan'
  // Conditions that don't hold leave `false` in the list, which is filtered out before the names
  // are joined.
  const classes = [
    'message',
    isUser ? 'user' : 'assistant',
    isPlan && 'plan-message',
    readOnly && 'task-message',
  ]
  // A plan has no status of its own. The status is worked out for a read-only message too, but not
  // placed there.
  const status = isUser
    ? deliveryStatus(item)
    : item.type === 'agentMessage'
      ? localCommandStatus(item)
      : nothing
  return html`<article class=${classes.filter(Boolean).join(' ')} data-item=${item.id}>
    ${isUser ? senderLabels(item) : isPlan ? planLabel : assistantMessageLabel(item, options)}
    ${isUser ? userBubble(item, readOnly) : replyBubble(item, { readOnly })}
    ${extra}
    ${isUser && item.goal ? html`<div class="message-goal-label">${icon('target')}目标</div>` : nothing}
    ${readOnly ? nothing : status}
    ${readOnly ? nothing : messageActions(item)}
    ${isPlan && !readOnly ? (hooks.planAction?.(item) ?? nothing) : nothing}
    ${item.truncated ? html`<div class="field-note">单条内容较长，预览已截断。</div>` : nothing}
  </article>`
}

const planLabel = html`<div class="label">${icon('list-checks')}<span>计划</span></div>`

/** Who speaks. Touching the name shows when. */
export function assistantMessageLabel(
  item: TimelineItem,
  { name = agentName(), scope = store.current?.id ?? '' }: MessageOptions = {},
): TemplateResult {
  const time = messageSentTime(item)
  // The two known names decide for themselves. Another name takes the face of the open session:
  // `小林` in a Claude session gets `agent-claude`.
  const face = name === 'Claude Code' || (name !== 'Codex' && isClaude()) ? 'agent-claude' : 'agent-codex'
  // Without a known time there is nothing to show on touch, so the name is plain text.
  return html`<div class="label">${icon(face)}${
    time === null ? html`<span>${name}</span>` : timedName(name, time, scope, item.id)
  }${item.phase === 'commentary' ? html`<span class="message-phase">· 进度</span>` : nothing}</div>`
}

/** A message that came from a group or from a guest says so. */
function senderLabels(item: TimelineItem) {
  const task = groupTask(item)
  // An old header yields an empty sender, which is filtered out: `来自 发布 (一)` then stands without a
  // dangling dot. Without a task, `source` is null and the label is left out.
  const source = task && [`来自 ${task.group}`, task.sender].filter(Boolean).join(' · ')
  return html`${source ? html`<div class="label group-task-source">${icon('users')}<span>${source}</span></div>` : nothing}${
    item.sharedAuthor
      ? html`<div class="label">${icon('user')}<span>${item.sharedAuthor}</span></div>`
      : nothing
  }`
}

/** Spaces between its parts would show: the text keeps its own. */
function userBubble(item: TimelineItem, readOnly: boolean) {
  const parts = item.content ?? []
  // One part that isn't text is enough for the block of references. A message of text alone gets
  // no empty `div`.
  const references = parts.some(part => part.type !== 'text')
    ? html`<div class="references">${parts.map(part => reference(part, readOnly))}${
        readOnly ? nothing : nativeAttachments(item)
      }</div>`
    : nothing
  return html`<div class="bubble">${visibleMessageText(item)}${references}</div>`
}

function reference(part: ContentPart, readOnly: boolean) {
  switch (part.type) {
    case 'image':
    case 'localImage':
      // A read-only message only mentions the image. Elsewhere `imagePlace` gets the bare file
      // name, without its folders.
      return readOnly
        ? html`<div class="image-reference">${icon('image')} 图片</div>`
        : imagePlace(fileName(part.path))
    case 'mention':
    case 'skill': {
      // An empty name counts as missing too: for `/srv/a.ts` the label then says `a.ts`.
      const name = part.name || fileName(part.path)
      return html`<span class="file-reference">${icon(part.type === 'skill' ? 'sparkles' : 'file')}${name}</span>`
    }
    // Text parts already stand in the bubble, and native attachments are added once for the whole
    // message by `nativeAttachments`.
    default:
      return nothing
  }
}
