import { whileBusy } from '../../shell/frame/busy'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { toast } from '../../shell/frame/notices'
import { commandButton } from '../../shell/frame/parts'
import { isAppForeground } from '../../shell/host'
import { openSession } from '../../shell/open-session'
import { pause } from '../../shell/pause'
import { route } from '../../shell/route'
import { store } from '../../shell/store'
import { catchUpLists, changeLists } from '../../shell/sync/sessions'
import { messageId } from '../../shell/text'
import { api } from '../../shell/transport'
import type { SessionState } from '../../shell/types'
import { sharedServiceSession } from '../session-status'
import { recoveryView } from './recovery-view'
import { readRuntime, type SessionRuntime, type TakeoverReceipt, takeoverStatuses } from './session-runtime'

const isUnderWay = (receipt?: TakeoverReceipt) =>
  receipt?.status === 'queued' || receipt?.status === 'running'

/**
 * Moves a session from a shared service into a process of its own. The host does it as a command, which goes on
 * when the dialog is closed: before anything is sent, the host is asked whether one is under way.
 */
export function showSessionTakeover(session: SessionState): void {
  const { id: sid, thread_id } = session
  const page = openPage('session-takeover', '转为 Vantle 独立管理')
  /** Sent again after a doubtful failure, so that the host starts no second command. */
  let commandId: string | undefined

  function show(progress: string): void {
    const click = (event: Event) => whileBusy(event.currentTarget, attempt)
    const confirm = commandButton({ text: '接管此会话', icon: 'check', primary: true, click })
    page.draw(
      recoveryView(session.title, '将当前会话恢复到独立进程，保留历史、排队消息和目标。', progress, confirm),
    )
  }

  async function attempt(): Promise<void> {
    let submitted = false
    page.clearError()
    show('')
    try {
      const known = commandToFollow(await checkRuntime())
      submitted = true
      const receipt = await follow(known ?? (await submit()))
      if (receipt.status !== 'completed') {
        commandId = undefined
        throw new Error(receipt.error || '接管未完成，队列仍保留，请重试')
      }
      finish(receipt.result)
    } catch (error) {
      page.fail(error)
      if (!submitted || page.signal.aborted) return
      show('正在核对接管结果…')
      await verify().catch(() => show('接管结果暂未确认，重新打开此页面可核对；当前连接和队列状态尚未更新。'))
    }
  }

  /** Reads how the session runs, and writes it into the lists. */
  async function checkRuntime(): Promise<SessionRuntime> {
    const runtime = await page.reply(readRuntime(sid))
    if (runtime.id !== sid || typeof runtime.connection_alive !== 'boolean') {
      throw new Error('连接服务未返回完整运行状态，请更新连接服务后重试')
    }
    const records = [runtime, store.current, ...store.sessions]
    if (records.some(record => record?.id === sid && record.thread_id !== thread_id)) {
      throw new Error('原生会话已变化，请重新打开接管窗口')
    }
    writeIntoLists(runtime)
    return runtime
  }

  /** The last command of this session and thread, if the runtime names one. */
  function ownCommand({ takeover_command: command }: SessionRuntime): TakeoverReceipt | undefined {
    return command?.session_id === sid && command.thread_id === thread_id ? command : undefined
  }

  /** A command that makes a new one needless. Throws where none may be sent. */
  function commandToFollow(runtime: SessionRuntime): TakeoverReceipt | undefined {
    if (!runtime.takeover_commands_supported) {
      throw new Error('请更新此服务器的连接服务后使用一键接管；尚未断开会话')
    }
    const command = ownCommand(runtime)
    if (isUnderWay(command)) return command
    if (sharedServiceSession(runtime)) return undefined
    if (command?.status === 'completed') return command
    throw new Error('会话已由 Vantle 管理，请重新打开会话查看当前状态')
  }

  function submit(): Promise<TakeoverReceipt> {
    commandId ??= messageId()
    const confirmed_cwd = store.projects.find(({ id }) => id === session.project_id)?.path ?? ''
    return page.reply(api(route`/sessions/${sid}/takeover`, { id: commandId, thread_id, confirmed_cwd }))
  }

  function isValid(receipt: TakeoverReceipt | undefined): boolean {
    if (!receipt?.id || !takeoverStatuses.includes(receipt.status)) return false
    return receipt.session_id === sid && receipt.thread_id === thread_id
  }

  /** Shows a command's stages until it has ended. */
  async function follow(first: TakeoverReceipt): Promise<TakeoverReceipt> {
    if (!isValid(first)) throw new Error('接管回执无效，请刷新运行状态后重试')
    let receipt = first
    while (isUnderWay(receipt)) {
      show(receipt.stage || '正在恢复会话…')
      await pause(800, page.signal)
      if (!isAppForeground()) continue
      receipt = await page.reply(api(route`/sessions/${sid}/takeover/${first.id}`))
      if (!isValid(receipt) || receipt.id !== first.id) {
        throw new Error('接管回执与当前任务不一致，请刷新运行状态')
      }
    }
    return receipt
  }

  /** After a failure the command may have run all the same: says what has become of it. */
  async function verify(): Promise<void> {
    const runtime = await checkRuntime()
    const command = ownCommand(runtime)
    if (command?.status === 'completed' && !sharedServiceSession(runtime)) return finish(command.result)
    if (isUnderWay(command)) {
      page.clearError()
      return show('接管仍在服务端处理中，可关闭此窗口，稍后重新打开查看结果。')
    }
    const ended = command?.status === 'failed' || command?.status === 'interrupted'
    if (ended && command.id === commandId) commandId = undefined
    show(
      runtime.manually_stopped
        ? '自动发送已暂停，已有记录和排队消息保留。请核对运行状态后恢复连接或重试接管。'
        : '接管未确认完成，已有记录和消息队列保留。请核对运行状态后重试。',
    )
  }

  function finish(moved: SessionState | undefined): void {
    if (moved?.id !== sid || moved.thread_id !== thread_id || moved.daemon_socket) {
      throw new Error('尚未确认此会话已完成接管，请刷新运行状态')
    }
    writeIntoLists({ management_mode: undefined, daemon_socket: undefined, ...moved })
    void catchUpLists()
    closeModal()
    if (store.current?.id === sid) void openSession(sid)
    toast('连接已恢复，可以继续使用此会话')
  }

  function writeIntoLists(fields: Partial<SessionState>): void {
    changeLists({ revise: listed => (listed.id === sid ? { ...listed, ...fields } : listed) })
  }

  show('')
}
