import { html, nothing } from 'lit-html'
import { $ } from '../../shell/frame/elements'
import type { IconName } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import { iconButton } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { isClaude, store } from '../../shell/store'
import { copyText } from '../../shell/text'
import type { AttachmentItem, ContentPart, TimelineItem } from '../../shell/types'
import { renderAttachments } from '../attachments/attachment-strip'
import { hasDraft, writeText } from '../composer/composer'
import { isBusy } from './conversation-rows'
import { fileName, textContent, visibleMessageText } from './message-text'
import { hasNativeAttachments } from './native-attachments'

/** The buttons under a message. An agent's reply gets them once it is complete. */
export function messageActions(item: TimelineItem) {
  const isUser = item.type === 'userMessage'
  if (!isUser && !item.completed && item.type !== 'plan') return nothing
  return html`<div class="message-actions">
    ${button('copy', '复制', 'copy-message', () => copyText(visibleMessageText(item)))}
    ${
      isUser && !hasNativeAttachments(item)
        ? button('pencil', '编辑并重新发送', 'edit-message', () => editMessage(visibleMessageText(item)))
        : nothing
    }
    ${
      item.type === 'agentMessage'
        ? button('quote', '引用回复', 'quote-message', () => quoteIntoComposer(visibleMessageText(item)))
        : nothing
    }
    ${isUser && isClaude() && item.completed && !item.optimistic ? claudeActions(item.id) : nothing}
  </div>`
}

function button(icon: IconName, title: string, name: string, click: () => void) {
  return iconButton({ icon, title, name, click, small: true })
}

/** Claude Code can take back what it has done since a message. */
function claudeActions(id: string) {
  const disabled = isBusy(store.current?.status)
  return html`${iconButton({
    icon: 'undo-2',
    title: '预览文件恢复',
    name: 'restore-message-files',
    small: true,
    disabled,
    click: () => hooks.claudeFileRestore?.(id),
  })}${iconButton({
    icon: 'history',
    title: '回退对话到此消息之前',
    name: 'rewind-conversation',
    small: true,
    disabled,
    click: () => hooks.claudeConversationRewind?.(id),
  })}`
}

/** The composer is at another message, of which something would be lost. */
export function isWriting(): boolean {
  return hasDraft({ blanks: false }) || store.queueEdits.has(store.current?.id ?? '')
}

const finishFirst = '请先处理当前草稿，再修改该提问'

function editMessage(text: string): void {
  if (isWriting()) toast(finishFirst)
  else writeText(text)
}

/** Adds a quotation to what the composer holds. */
export function quoteIntoComposer(text: string): void {
  const draft = $<HTMLTextAreaElement>('input').value.trimEnd()
  const quote = text.split('\n').map(line => `> ${line}`)
  writeText(`${draft && `${draft}\n\n`}${quote.join('\n')}\n\n`)
}

/** Puts a message that the host has refused back into the composer. */
export function editRefusedMessage({ modelNotice }: Pick<TimelineItem, 'modelNotice'>): void {
  const message = modelNotice?.retryMessage
  if (!message) return
  if (message.content?.some(part => part.type === 'nativeAttachment')) {
    toast('原生附件暂不支持重新发送，请在原客户端编辑这条消息')
    return
  }
  if (isWriting()) {
    toast(finishFirst)
    return
  }
  store.attachments = (message.content ?? []).flatMap(attachment)
  store.goalInput = Boolean(message.goal)
  hooks.setComposerPanel?.(null)
  renderAttachments()
  writeText(textContent(message))
}

function attachment(part: ContentPart): AttachmentItem[] {
  const name = fileName(part.path)
  if (!name) return []
  if (part.type === 'image' || part.type === 'localImage') return [{ name, kind: 'image' }]
  return part.type === 'mention' ? [{ name, kind: 'file', displayName: part.name || name }] : []
}

/** A command's name as the agent's program gives it: one word. */
export function validCommandSuggestion(name: unknown): name is string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must not be in it
  return typeof name === 'string' && /^[^\s/\u0000-\u001f\u007f]{1,256}$/.test(name)
}

/** Writes the command that was probably meant. */
export function insertLocalCommandSuggestion({ localCommand }: TimelineItem): void {
  const { kind, suggestion } = localCommand ?? {}
  if (kind !== 'unknown' || !validCommandSuggestion(suggestion)) return
  if (isWriting() || store.goalInput || store.requests.length) toast('请先处理当前草稿或待答问题')
  else writeText(`/${suggestion}`)
}
