/*
 * Offers a dialog that restarts a session's connection and tells whether it really works again. A
 * click reads the session's present state, posts a repair if one is due, and closes the dialog
 * when the result is fully ready. Otherwise the dialog stays with a status line, and `uncertain`
 * turns the button into a check so that an unanswered repair isn't blindly repeated.
 */
import { closeModal, openPage } from '../../shell/frame/dialog'
import { toast } from '../../shell/frame/notices'
import { commandButton } from '../../shell/frame/parts'
import { route } from '../../shell/route'
import { catchUpLists } from '../../shell/sync/sessions'
import { api } from '../../shell/transport'
import type { SessionState } from '../../shell/types'
import { recoveryView } from './recovery-view'
import { readRuntime, type SessionRuntime } from './session-runtime'

/** Rebuilds the connection of a session that was stopped by hand. */
export function showSessionRepair(session: SessionState): void {
  const { id: sid, thread_id } = session
  const page = openPage('session-repair', '修复连接')
  /** A repair has been asked for and its outcome is not known: the next click only looks. */
  let uncertain = false

  // A missing, null or empty thread id all count as "no thread yet" and match one another.
  const isSameThread = (runtime?: SessionRuntime) =>
    runtime?.id === sid && (runtime.thread_id || '') === (thread_id || '')

  function show(status: string): void {
    const click = (event: Event) => page.change(event, attempt, repaired => repaired && finish())
    const text = uncertain ? '核对修复状态' : '修复连接'
    const submit = commandButton({ text, icon: 'wrench', primary: true, click })
    page.draw(
      recoveryView(
        session.title,
        '重新启动此会话的连接。当前任务会暂停，历史和排队消息保留。',
        status,
        submit,
      ),
    )
  }

  /** Says whether the session works again. */
  async function attempt(): Promise<boolean> {
    let runtime = await page.reply(readRuntime(sid))
    if (!isSameThread(runtime)) throw new Error('原生会话已变化，请重新打开修复窗口')
    if (!runtime.repair_commands_supported) throw new Error('请更新此服务器的连接服务后修复连接')
    // Read before `uncertain` is set below. The first click repairs; a later one does so only if
    // the host still reports the session as stopped by hand.
    const repairs = !uncertain || runtime.manually_stopped
    // Set before the request goes out, so that a lost reply also leads to a check next time.
    uncertain = true
    if (runtime.lifecycle_busy) {
      show('服务端正在处理连接，可关闭窗口稍后查看。')
      return false
    }
    if (repairs) runtime = await repair()
    const { connection_alive, agent_state_known, model_activation_pending, manually_stopped } = runtime
    // A live connection is not enough: the agent's state must be known, no model change pending
    // and the manual stop lifted.
    if (connection_alive && agent_state_known && !model_activation_pending && !manually_stopped) return true
    show(
      model_activation_pending
        ? '连接已恢复，等待模型配置生效。消息仍保留在队列中。'
        : '正在等待 Agent 就绪，请稍后核对状态。',
    )
    return false
  }

  async function repair(): Promise<SessionRuntime> {
    show('正在恢复连接…')
    const body = { expected_thread_id: thread_id || null, rebuild: true }
    // Clears the progress line on success and on failure alike, and redraws the button under its
    // new label.
    const runtime = await api<SessionRuntime>(route`/sessions/${sid}/repair`, body).finally(() => show(''))
    if (!isSameThread(runtime)) throw new Error('修复结果与原会话不匹配，请刷新状态')
    // The dialog was closed while the host was working, so the lists are caught up from here.
    if (page.signal.aborted) void catchUpLists()
    return runtime
  }

  function finish(): void {
    void catchUpLists()
    closeModal()
    toast('连接已修复，会话可以继续使用')
  }

  show('')
}
