/*
 * Draws the form in which a group message is written, from two sources: the group's draft and the
 * chat's present state. Input goes the other way, into the draft by changeDraft, and the next draw
 * reads it from there, so the form's elements are not where the message is kept. Sending is left
 * to sendDraft, which the button and the keyboard share. Uploads are filed under the group's
 * conversation id and tell of their changes by an event of their own.
 */
import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { attachmentCards, pendingAttachments } from '../../conversation/attachments/attachment-strip'
import { chooseUpload } from '../../conversation/attachments/uploads'
import { promptLibrary } from '../../navigation/pages'
import { type Tool, toolsView } from '../../runtime/quick-tool'
import { isComposing } from '../../shell/frame/composing'
import { icon } from '../../shell/frame/icons'
import { choice } from '../../shell/frame/option-picker'
import { iconButton } from '../../shell/frame/parts'
import { store } from '../../shell/store'
import type { AttachmentItem } from '../../shell/types'
import { changeDraft, groupDraft } from '../drafts'
import { conversationId, uploadNews } from '../state'
import { mentionPanel } from './mention-panel'
import type { OpenChat } from './open-chat'
import { showGroupAssets, showGroupGoals, showGroupSettings, showGroupTasks } from './pages'
import { everybody, nobody, shownTarget } from './recipients'
import { attachFile, canSend, sendDraft } from './send'

/**
 * In CSS pixels. Text that needs 68 gets 68, text that needs 300 gets 120.
 */
const maxInputHeight = 120

/** Keeps the group's draft in the form, and gives the function that draws it again. */
export function mountComposer(chat: OpenChat, form: HTMLElement): () => void {
  // These two are taken once. The state is read from the chat at each draw, as it may be undefined
  // at first and be replaced later.
  const { gid, signal } = chat
  // Looked up at each call, because the text field exists only after the first draw.
  const field = () => form.querySelector('textarea')!
  const mentions = mentionPanel(chat, field, draw)
  // The text that was last measured. Measuring forces a layout, so draws that leave the text as it
  // was skip it.
  let fittedText = ''

  function typed(): void {
    mentions.follow()
    changeDraft(gid, { text: field().value })
  }

  // Ctrl or Command with Enter sends; Enter alone stays a line break, and an Enter that belongs to
  // an input method is left to it. The default is prevented before the repeat check, so a key held
  // down neither sends again nor falls through to the browser.
  function keyDown(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || isComposing(event)) return
    event.preventDefault()
    if (!event.repeat) void sendDraft(chat)
  }

  function draw(): void {
    if (signal.aborted) return
    // The live directive below compares this text with what the field holds now, not with what was
    // last rendered. Otherwise a draft that was empty, typed into and emptied again would look
    // unchanged to lit, and the typed text would stay.
    const { text } = groupDraft(gid)
    render(
      html`${mentions.view()}
        <div class="quick-tools">${recipientView(chat)}${toolsView(tools(chat))}</div>
        ${goalView(chat)}${attachmentsView(gid, draw)}
        <div class="input-row">
          <textarea id="group-text" rows="1" maxlength="16000" aria-label="群消息" enterkeyhint="enter"
            placeholder="发送或 @成员；忙碌时自动排队…" .value=${live(text)} @input=${typed} @keydown=${keyDown}></textarea>
          ${iconButton({
            id: 'group-submit',
            icon: 'arrow-up',
            title: '发送消息',
            primary: true,
            disabled: !canSend(chat),
            click: () => sendDraft(chat),
          })}
        </div>`,
      form,
    )
    // A hidden field has no height to measure. Returning before the text is noted leaves the
    // measuring to the first draw that finds the form visible.
    if (text === fittedText || !form.checkVisibility()) return
    fittedText = text
    fitHeight(field())
  }

  form.addEventListener('keydown', mentions.closeByEscape, { signal })
  // The source of this event is shared beyond this chat, so the signal has to take the listener
  // away when the chat ends.
  uploadNews.addEventListener('change', draw, { signal })
  form.addEventListener('submit', event => event.preventDefault())
  // The text field keeps the focus, and the phone its keyboard.
  form.addEventListener('pointerdown', event => {
    if (event.target instanceof Element && event.target.closest('button, label')) event.preventDefault()
  })
  return draw
}

/** The row keeps its height while the field is measured: the feed above would grow, and lose its place. */
function fitHeight(field: HTMLTextAreaElement): void {
  const row = field.parentElement!
  row.style.minHeight = `${row.offsetHeight}px`
  // The scroll height is never less than the field's own height, so without this step the field
  // could grow but not shrink.
  field.style.height = '0'
  field.style.height = `${Math.min(field.scrollHeight, maxInputHeight)}px`
  // Released only after the new height is set, so that the row can follow the field.
  row.style.minHeight = ''
}

/**
 * Until there is a state the draft's target is shown as it stands, since there are no members to
 * check it against. The choice of everybody is left out only for a group known to have no members;
 * while the state is undefined it is offered.
 */
function recipientView({ gid, state }: OpenChat) {
  const { target = everybody } = groupDraft(gid)
  const value = state ? shownTarget(target, state.members) : target
  const options = [
    ...(state?.members.length === 0 ? [] : [{ value: everybody, text: '@ 全体成员' }]),
    { value: nobody, text: '仅留言，不派发' },
    ...(state?.members ?? []).map(({ id, name }) => ({ value: id, text: `@ ${name}` })),
  ]
  const change = (chosen: string) => chosen !== value && changeDraft(gid, { target: chosen })
  return html`<div class="group-recipient"><span>发送给</span>
    ${choice({ id: 'group-target', label: '发送对象', value, options, change })}
  </div>`
}

/**
 * The goals tool stays hidden until the state says outright that goals are supported, so also
 * before there is a state.
 */
function tools({ gid, state }: OpenChat): Tool[] {
  const sid = conversationId(gid)
  const worded = (id: string, label: string, symbol: Tool['icon'], open: (gid: string) => unknown): Tool => ({
    id,
    label,
    title: label,
    icon: symbol,
    click: () => open(gid),
  })
  return [
    { id: 'group-image', title: '添加图片', icon: 'image', click: () => chooseUpload('image', sid) },
    {
      id: 'group-file',
      title: '添加文件',
      icon: 'paperclip',
      // The callback holds the group's id and not the chat, so an upload that ends after the page
      // was left still reaches the right draft.
      click: () => chooseUpload('file', sid, item => attachFile(gid, item)),
    },
    worded('group-prompts', '快捷指令', 'book-text', () => promptLibrary()),
    {
      ...worded('group-goals', '群目标', 'target', showGroupGoals),
      hidden: state?.group_goals_supported !== true,
    },
    worded('group-tasks', '任务状态', 'list-checks', showGroupTasks),
    worded('group-assets', '公共资产', 'folder', showGroupAssets),
    worded('group-settings', '群设置', 'settings-2', showGroupSettings),
  ]
}

/**
 * A goal in the draft is shown even where the host does not support goals, so that it can be taken
 * off. The note waits for a confirmed state, since a missing flag says nothing before that.
 */
function goalView({ gid, state, confirmed }: OpenChat) {
  const { goal } = groupDraft(gid)
  if (!goal) return nothing
  const click = () => changeDraft(gid, { goal: undefined })
  return html`<div class="group-goal-chip">
      ${icon('target')}<span class="cut">追加到目标：${goal.title}</span>
      ${iconButton({ icon: 'x', title: '取消本条消息的目标关联', small: true, click })}
    </div>
    <p class="note wait" role="status" ?hidden=${!confirmed || state?.group_goals_supported === true}>
      当前服务不支持群目标，请更新连接服务；也可取消目标关联后发送普通消息。
    </p>`
}

/**
 * Finished attachments belong to the draft, those under way to the conversation. The strip is
 * hidden only when both lists are empty.
 */
function attachmentsView(gid: string, redraw: () => void) {
  const sid = conversationId(gid)
  const { attachments } = groupDraft(gid)
  const pending = pendingAttachments(sid)
  const upload = store.uploadStates.get(sid)
  // Compared by identity, so of two attachments with the same name only the one tapped goes. The
  // filter makes a new list and leaves the draft's own untouched.
  const remove = (item: AttachmentItem) =>
    changeDraft(gid, { attachments: attachments.filter(other => other !== item) })
  return html`
    <p class="upload-status" role="status" ?hidden=${!upload}>
      ${icon('loader-circle', 'spin')}<span class="cut">${upload}</span>
    </p>
    <div id="group-attachments" class="attachment-strip" ?hidden=${!attachments.length && !pending.length}>
      ${attachmentCards(sid, attachments, remove, redraw)}${pending}
    </div>`
}
