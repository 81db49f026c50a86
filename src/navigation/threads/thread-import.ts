/*
 * Holds the state of turning a thread into a session: the ticks, the consent to close the desktop
 * app, the running request and its failure. The views read this state and every change ends in the
 * caller's `draw`. All requests go through `ask`, which allows the views to show progress and
 * blocks the buttons meanwhile. `open` runs in it for the plain button, the interruption and the
 * closing of the desktop app, which differ in what they send along. The last of these needs
 * `askForConsent` first.
 */
import { html, nothing } from 'lit-html'
import { errorText } from '../../shell/errors'
import { closeModal, type Page } from '../../shell/frame/dialog'
import { disclosure } from '../../shell/frame/disclosure'
import { toast } from '../../shell/frame/notices'
import { commandButton, errorLine } from '../../shell/frame/parts'
import { openSession } from '../../shell/open-session'
import { requestReport } from '../../shell/request-log'
import { catchUpLists } from '../../shell/sync/sessions'
import type { AgentKind, NativeThread } from '../../shell/types'
import { consentTick } from '../consent'
import { askDesktopClose, type DesktopCloseConsent, type OpenOptions, openThread } from './host-threads'

/** The part of a thread's preview that makes a session of it: the button, and what the user must allow first. */
export function threadImport(page: Page, thread: NativeThread, agent: AgentKind, draw: () => void) {
  // A thread that already has a session needs no word about its client, since it is not taken up
  // anew.
  const asksClient = agent === 'claude' && !thread.sessionId
  const offersTakeover = agent === 'codex' && !thread.sessionId && !thread.archived
  const ticked = { client: false, directory: false, interrupt: false, closeDesktop: false }
  /** The host has refused the thread's folder. */
  let asksDirectory = false
  let consent: DesktopCloseConsent | undefined
  // Tells which request is running. Both kinds disable the ticks and buttons, but only "open"
  // changes the main button.
  let request: 'open' | 'consent' | undefined
  let status = ''
  let failure: unknown

  // Holds for all the ways of opening. Interrupting and closing the desktop app add a tick of
  // their own.
  const isBlocked = () =>
    Boolean(request) || (asksClient && !ticked.client) || (asksDirectory && !ticked.directory)

  // Never rejects: a failure from `work` is kept for the status line. Draws once before the work
  // and once after it.
  async function ask(kind: typeof request, doing: string, work: () => Promise<void>): Promise<void> {
    request = kind
    status = doing
    failure = undefined
    draw()
    try {
      await work()
    } catch (error) {
      failure = error
      // Known by the host's wording. Once set it stays, so the tick for the folder remains through
      // later attempts.
      if (errorText(error).includes('原会话目录不在允许的项目根目录内')) asksDirectory = true
      // The preview is gone and can't show the failure, so an opening that was left behind reports
      // it in a toast.
      if (page.signal.aborted && kind === 'open') toast(errorText(error))
    }
    request = undefined
    status = ''
    draw()
  }

  function open(force: Pick<OpenOptions, 'takeover' | 'consent'>, doing: string): Promise<void> {
    return ask('open', doing, async () => {
      // A Claude thread with a session goes straight to it. A Codex thread is sent to the host
      // even if it has one.
      let sid = agent === 'claude' ? thread.sessionId : undefined
      if (!sid) {
        const allowed = { directoryAllowed: ticked.directory, clientClosed: ticked.client }
        sid = await openThread(agent, thread, { ...allowed, ...force })
        // Comes before the check below, so the lists learn of the new session even if the reader
        // has left the preview.
        await catchUpLists()
      }
      // Whoever has gone elsewhere is not pulled into the session.
      if (page.signal.aborted) return
      closeModal()
      void openSession(sid)
    })
  }

  /** Gives the consent that is held, and forgets it with the user's word on it. */
  function takeConsent(): DesktopCloseConsent | undefined {
    // `closeDesktop` calls this while it builds its arguments, so consent and tick are already
    // gone when `ask` draws for the first time, and a second press finds no button.
    const held = consent
    consent = undefined
    ticked.closeDesktop = false
    return held
  }

  function askForConsent(): Promise<void> {
    // The old consent goes before the new one is asked for. A tick given for the first can't count
    // for the second, and a failed request leaves none.
    takeConsent()
    return ask('consent', '', async () => {
      consent = await askDesktopClose(thread.id)
    })
  }

  const interrupt = () => open({ takeover: true }, '正在保存目标、中断桌面任务并等待会话释放…')

  // One attempt spends the consent, whatever comes of it.
  const closeDesktop = () =>
    open(
      { takeover: true, consent: takeConsent() },
      '正在备份并暂停当前目标，按本次授权关闭桌面端并等待会话释放…',
    )

  function tick(name: keyof typeof ticked, id: string, text: string) {
    // Redraws at once, because the ticks decide which buttons are enabled.
    const change = (given: boolean) => {
      ticked[name] = given
      draw()
    }
    return consentTick({ id, text, given: ticked[name], disabled: Boolean(request), change })
  }

  function takeoverView() {
    return html`${tick('interrupt', 'native-takeover-confirm', '中断桌面任务并保留目标')}
      <div class="button-pairs">
        ${commandButton({
          id: 'native-takeover',
          text: '中断并接管',
          ends: true,
          disabled: isBlocked() || !ticked.interrupt,
          click: interrupt,
        })}
        ${commandButton({
          id: 'native-desktop-preview',
          text: '关闭桌面端…',
          disabled: Boolean(request),
          spinning: request === 'consent',
          click: askForConsent,
        })}
      </div>
      ${consent ? consentView(consent) : nothing}`
  }

  function consentView({ processCount, expiresIn }: DesktopCloseConsent) {
    // A count of 3 gives "3 个相关进程". An unknown count is worded as all related processes, while a 0
    // would be shown as a number.
    const processes = processCount === undefined ? '全部相关进程' : ` ${processCount} 个相关进程`
    const impact =
      `将强制结束当前账户的 Codex 桌面端及其${processes}，影响该主机上所有桌面会话。` +
      '仅当前会话会先备份并暂停目标；其他会话的任务和未保存内容可能丢失。' +
      `授权${expiresIn === undefined ? '' : `有效期 ${expiresIn} 秒，`}仅使用一次。`
    return html`<div id="native-desktop-consent">
      <p id="native-desktop-impact" class="banner bad">${impact}</p>
      ${tick('closeDesktop', 'native-desktop-confirm', '我授权结束该主机的 Codex 桌面进程，接受所有桌面会话被中断')}
      ${commandButton({
        id: 'native-desktop-close',
        text: '授权关闭并接管',
        danger: true,
        disabled: isBlocked() || !ticked.closeDesktop,
        click: closeDesktop,
      })}
    </div>`
  }

  function statusView() {
    // Without a failure this is the progress text. It is empty at rest, when the caller hides the
    // whole line.
    if (!failure) return html`<p class="note">${status}</p>`
    return html`${errorLine(errorText(failure))}${requestReport(failure)}`
  }

  return {
    // Asking for a consent doesn't count, so older messages can still be read meanwhile.
    isOpening: () => request === 'open',

    buttonView() {
      // An existing session comes first: an archived thread that has one is opened, not restored.
      const text = thread.sessionId ? '打开会话' : thread.archived ? '恢复并继续' : '继续会话'
      return commandButton({
        id: 'native-open',
        text: request === 'open' ? '正在接入…' : text,
        primary: true,
        disabled: isBlocked(),
        spinning: request === 'open',
        // Sends neither a takeover nor a consent. The ticks for the folder and the client are
        // added in `open`.
        click: () => open({}, '正在检查原生会话并读取历史…'),
      })
    },

    // The tick for the folder appears after the host has refused it, the one for the client from
    // the start.
    optionsView: () => html`
      <div id="native-open-status" aria-live="polite" ?hidden=${!status && !failure}>${statusView()}</div>
      ${asksDirectory ? tick('directory', 'native-directory-confirm', '允许使用此会话目录') : nothing}
      ${asksClient ? tick('client', 'native-import-confirm', '原 Claude 客户端已退出') : nothing}
      ${offersTakeover ? disclosure({ summary: '接管选项', content: takeoverView }) : nothing}`,
  }
}
