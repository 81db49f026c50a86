/*
 * Leads the user through a rewind: a preview, a single confirmation, and then the wait until the
 * host calls it finalized or rejected. Until `operation` is set the page shows the preview; from
 * then on its status decides the view. Each new state passes through show, and follow hands an
 * unsettled one to verify, which keeps asking. A rewind found already under way when the page
 * opens joins the same path, so only confirm ever sends one.
 */
import './rewind.css'
import { html, nothing } from 'lit-html'
import { insertPrompt } from '../../navigation/insert-prompt'
import { errorText } from '../../shell/errors'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { pageLoad } from '../../shell/frame/loads'
import { toast } from '../../shell/frame/notices'
import { commandButton, errorLine, iconButton, loadingState } from '../../shell/frame/parts'
import { pause } from '../../shell/pause'
import { route } from '../../shell/route'
import { isClaude, store } from '../../shell/store'
import { poll } from '../../shell/sync/poll'
import { outbox } from '../../shell/sync/sending/outbox'
import { api } from '../../shell/transport'
import { isFinal, previewRewind, type RewindState, rewindOnce, rewindStatus } from './rewind-requests'

/**
 * There is no pause after the last round: 15 questions have 14 pauses of a second between them.
 * After that it is up to the user to ask again.
 */
const rounds = 15
const roundPause = 1_000
/**
 * Shortens the quote only before the rewind. Afterwards the message is quoted and filled in whole.
 */
const quoteLength = 500
const refusal = 'Claude 未执行回退，对话和草稿保持不变。请关闭后重新预览。'

/** Takes a message of the user, and all that came after it, out of Claude Code's context. */
export function claudeConversationRewind(id: string): void {
  if (!store.current || !isClaude()) return
  const sid = store.current.id
  const page = openPage('conversation-rewind', '回退对话', { session: sid })
  const preview = pageLoad(page.signal, readPreview, draw)
  /** The rewind, once there is one. */
  let operation: RewindState | undefined
  /** The button has been pressed, which it can be only once. */
  let confirmed = false
  let underWay: 'confirming' | 'verifying' | 'reconnecting' | undefined
  let error = ''

  async function readPreview() {
    const state = await page.reply(previewRewind(sid, id))
    // Any other status means that a rewind exists already. It is followed without waiting, so that
    // the preview can finish loading.
    if (state.status !== 'preview') void follow(state)
    return { state, blocked: hasUnconfirmed(sid) }
  }

  /** One step at a time; what goes wrong stands in the error line. */
  async function step(name: typeof underWay, work: () => Promise<void>): Promise<void> {
    underWay = name
    error = ''
    draw()
    try {
      await work()
    } catch (failure) {
      error = errorText(failure)
    }
    underWay = undefined
    draw()
  }

  function confirm(state: RewindState): Promise<void> {
    // Set before the first draw and never taken back, so that the button stays disabled after a
    // failure as well.
    confirmed = true
    return step('confirming', async () => {
      // Asked again, since a message may have entered the outbox after the preview was loaded.
      if (hasUnconfirmed(sid)) throw new Error('存在尚未确认的本地消息，请关闭后处理消息并重新预览。')
      const doubt = () => {
        underWay = 'verifying'
        // The word is none of those that draw looks for, so the page shows that the outcome is in
        // doubt.
        show({ status: 'unknown' })
      }
      const outcome = await rewindOnce(sid, id, state, page.signal, doubt).catch(failure => {
        if (page.signal.aborted) toast(errorText(failure))
        // A doubt may have set it. Without it the page returns to the confirmation, where step
        // then shows the error beside the disabled button.
        operation = undefined
        throw failure
      })
      if (!page.signal.aborted) await follow(outcome)
      else if (outcome.status === 'rejected') toast(refusal) // a rewind that has worked shows in the chat
    })
  }

  async function follow(state: RewindState): Promise<void> {
    show(state)
    if (!isFinal(state)) await verify()
  }

  function show(state: RewindState): void {
    // A state that lacks the id takes over the one known before, because rewindStatus asks by it.
    // All other fields come from the new state alone.
    operation = { ...state, operationId: state.operationId ?? operation?.operationId }
    draw()
    if (state.status === 'finalized') void poll(store.selecting, true)
  }

  const verify = () =>
    step('verifying', async () => {
      for (let round = 1; ; round++) {
        // `operation` is set here: follow calls show first, and the buttons that lead here are
        // drawn only when there is one.
        const state = await page.reply(rewindStatus(sid, operation!, page.signal))
        show(state)
        // Asking goes on only while it may help. If the agent must be connected again or the
        // rounds are used up, the doubt stays on the page with its buttons enabled.
        if (isFinal(state) || state.reconnectRequired || round === rounds) return
        await pause(roundPause, page.signal)
      }
    })

  const reconnect = () =>
    step('reconnecting', async () => {
      // The restart must be answered before the outcome is asked for, as it can't be verified
      // without the connection.
      await page.reply(api(route`/sessions/${sid}/restart`, {}))
      await verify()
    })

  function confirmationView({ state, blocked }: { state: RewindState; blocked: boolean }) {
    if (blocked) return errorLine('请先处理尚未确认的本地消息，再回退对话。')
    const { removedMessages = 0, prefillText: text = '' } = state
    // The chosen message is part of the number: 3 removed means 2 later ones. A missing number
    // gives 0 instead of -1.
    const later = Math.max(0, removedMessages - 1)
    return html`
      <p class="rewind-note">将从 Claude 上下文和聊天区移除此条用户消息及之后的 ${later} 条消息。文件不会恢复；历史累计用量保留。已有草稿保持不变。</p>
      ${quoteView(text.length > quoteLength ? `${text.slice(0, quoteLength)}…` : text)}
      ${errorLine(error, 'rewind-error')}
      <div class="dialog-actions">${commandButton({
        id: 'confirm-conversation-rewind',
        icon: 'history',
        text: '确认回退对话',
        danger: true,
        primary: true,
        disabled: confirmed,
        spinning: underWay === 'confirming',
        click: () => confirm(state),
      })}</div>`
  }

  function doubtView({ reconnectRequired }: RewindState) {
    const button = commandButton({
      id: 'rewind-reconnect',
      icon: 'plug-zap',
      text: '恢复会话连接',
      primary: true,
      disabled: underWay !== undefined,
      spinning: underWay === 'reconnecting',
      click: reconnect,
    })
    return html`
      <div class="toolbar">
        <p class="rewind-note" role="status">回退结果仍在核对，发送暂时锁定。请勿重复提交回退。</p>
        ${iconButton({
          id: 'rewind-check',
          icon: 'refresh-cw',
          title: '重新核对结果',
          disabled: underWay !== undefined,
          spinning: underWay === 'verifying',
          click: verify,
        })}
      </div>
      ${errorLine(error, 'rewind-error')}
      ${reconnectRequired ? html`<div class="dialog-actions">${button}</div>` : nothing}`
  }

  function draw(): void {
    if (!operation) page.draw(preview.view(confirmationView, loadingState('正在核对回退范围…', 1)))
    else if (operation.status === 'finalized') page.draw(doneView(operation.prefillText))
    else if (operation.status === 'rejected') page.draw(errorLine(refusal))
    else page.draw(doubtView(operation))
  }

  void preview.reload()
}

/** A message on its way would arrive in the rewound conversation. An answer is never sent from the outbox. */
function hasUnconfirmed(sid: string): boolean {
  // A failed message blocks as well as a waiting one.
  return [...outbox(sid).values()].some(({ state, answer }) => state !== 'sent' && !answer)
}

/**
 * Without a text, both the quote and the button are left out.
 */
function doneView(text = '') {
  const fill = () => {
    closeModal()
    insertPrompt(text)
  }
  const button = commandButton({
    id: 'rewind-fill-draft',
    icon: 'pencil',
    text: '填入输入框',
    primary: true,
    click: fill,
  })
  return html`
    <p class="rewind-note" role="status">对话已回退，文件保持不变。原消息不会自动发送。</p>
    ${quoteView(text)}
    ${text ? html`<div class="dialog-actions">${button}</div>` : nothing}`
}

function quoteView(text: string) {
  return text ? html`<blockquote class="rewind-quote">${text}</blockquote>` : nothing
}
