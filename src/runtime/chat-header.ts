/*
 * Draws the top bar and the composer's controls from the store, and sets off the drawing of the
 * activity line, the suggestion and the quick tools. renderHeader is the way in, offered to other
 * modules as a hook, and it works everything out afresh on each call. The only state kept here is
 * `delivery`, the last seen session, pause and status, by which it knows when the queue and the
 * messages need drawing again.
 */
import { isStopping } from '../conversation/composer/send'
import { updateSessionEvents } from '../conversation/session-events'
import { $, update } from '../shell/frame/elements'
import { renderConnection } from '../shell/frame/notices'
import { hooks, provide } from '../shell/hooks'
import { activeServerProfile } from '../shell/host'
import { parsedAddress } from '../shell/links'
import { agentName, isClaude, isRunning, isWatching, store } from '../shell/store'
import { dotted } from '../shell/text'
import type { SessionState } from '../shell/types'
import { renderActivity } from './activity-line'
import { fitQuestionLayout } from './composer-popover'
import { renderClaudeSuggestion } from './prompt-suggestion'
import { renderQuickTools } from './quick-tools'
import { chatRunStatus, hasStopped } from './run-status'

export function initChatHeader(): void {
  provide({ renderHeader, chatFollowAllowed })
}

/**
 * Draws all that steers the open conversation. It runs on every keystroke and several times a second: what has
 * not changed is not written.
 */
export function renderHeader(): void {
  renderDeliveryMarks()
  renderConnection()
  const { current } = store
  store.sideChatParent = (current?.side_chat && current.parent_id) || ''
  $('app').classList.toggle('no-session', !current)
  update($('project-files'), { hidden: !current })
  update($('session-events'), { hidden: !current })
  updateSessionEvents(false)
  update($('title'), { textContent: current?.title || '最近会话' })
  const text = subtitle(current)
  update($('subtitle'), { textContent: text, title: text })
  renderComposerControls()
  renderClaudeSuggestion()
  renderActivity()
  renderQuickTools()
  fitQuestionLayout()
}

/**
 * Starts out equal to what no session yields, so the first draw without one sets nothing off.
 */
let delivery = { sid: '', paused: false, status: '' }

/** Whether messages are sent, and which may join the running turn, shows on rows that are not drawn here. */
function renderDeliveryMarks(): void {
  const { id: sid = '', manually_stopped: paused = false, status = '' } = store.current ?? {}
  const last = delivery
  if (sid === last.sid && paused === last.paused && status === last.status) return
  // Stored before the return and the hooks. If a change of session returned first, the old id
  // would stay and no later change of the new session would ever be noticed; and a hook that draws
  // the header again finds nothing new.
  delivery = { sid, paused, status }
  if (sid !== last.sid) return // whoever opened the session draws it
  hooks.renderQueue?.()
  hooks.renderMessages?.()
}

/** Models of the gateway carry the id of their source in front. */
const modelSource = /^[0-9a-f]{24}\//

function subtitle(session: SessionState | null): string {
  if (!session) return store.paired ? serverTitle() || '已连接服务器' : 'Agent · 未连接'
  // The hook may know settings that differ from the record; without it the session's own are
  // shown.
  const { model = '', effort } = hooks.effectiveSessionSettings?.(session) ?? session
  // Claude sessions show their sub-agent here, others their effort. A model such as
  // "0123456789abcdef01234567/m1" is shown as "m1", and an empty one as the default.
  return dotted(
    agentName(session),
    isClaude(session) && session.claude_agent,
    model.replace(modelSource, '') || '默认模型',
    !isClaude(session) && effort,
    settingsMark(session),
  )
}

function serverTitle(): string {
  const { name, host, apiUrl = '' } = store.serverProfiles.find(({ id }) => id === activeServerProfile) ?? {}
  return dotted(name, host || parsedAddress(apiUrl)?.hostname)
}

function settingsMark({ pending_config: pending }: SessionState): string {
  if (pending?.status === 'failed') return '设置未生效'
  return pending?.status === 'pending' || pending?.status === 'applying' ? '待生效' : ''
}

function renderComposerControls(): void {
  const { current, goalInput } = store
  const sid = current?.id ?? ''
  const hasText = $<HTMLTextAreaElement>('input').value.trim() !== ''
  const hasAttachments = store.attachments.length > 0
  const hasContent = hasText || hasAttachments
  const busy = isRunning(chatRunStatus())
  const watching = isWatching()
  // Sending and uploading are kept by session, so work in another session doesn't lock this
  // composer.
  const underWay = store.sending.has(sid) || store.uploadStates.has(sid)
  const closed = !current || underWay || current.status === 'archived' || watching
  const sendTitle = busy ? '加入消息队列' : '发送消息'

  // Attachments alone can be sent, but a goal needs text: one file and no text enables the button
  // only while goalInput is off. A pause by hand blocks sending, yet the input below stays open
  // for writing.
  update($<HTMLButtonElement>('send'), {
    hidden: busy && !hasContent,
    title: sendTitle,
    ariaLabel: sendTitle,
    disabled:
      closed ||
      current.manually_stopped === true ||
      current.status === 'deleting' ||
      (!hasText && (goalInput || !hasAttachments)),
  })
  // Complements the send button: in a running turn, empty content shows stop and any content shows
  // send. A user who only watches gets no stop button.
  update($('stop'), { hidden: !busy || hasContent || watching, ariaBusy: isStopping() ? 'true' : null })
  update($<HTMLButtonElement>('attach'), { disabled: closed })
  update($<HTMLTextAreaElement>('input'), {
    disabled: !current || watching,
    placeholder: goalInput ? '输入持续目标…' : busy ? '发送到队列…' : `发送消息给 ${agentName()}…`,
  })
  update($('add-native-file'), { hidden: !isClaude() })
}

function chatFollowAllowed(): boolean {
  return !hasStopped(chatRunStatus())
}
