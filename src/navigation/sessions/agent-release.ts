/*
 * Stops the live sessions of one agent on one server, from a menu entry through a confirmation to
 * a progress line. The dialog first loads its targets, then hands them to a release that runs
 * apart from the page and reports through a shared `Progress` object. The map of running releases
 * ties the two ends together: it blocks a second start for the same server and agent, and lets a
 * reopened menu show that one is under way. The active server and other servers are reached by
 * different calls, chosen by comparing the server's id.
 */
import { html } from 'lit-html'
import { listOf } from '../../shell/border'
import { errorText } from '../../shell/errors'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { icon } from '../../shell/frame/icons'
import { pageLoad } from '../../shell/frame/loads'
import { commandButton, failureBanner } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { activeServerProfile } from '../../shell/host'
import { agentName, serverName } from '../../shell/store'
import { refreshSessions } from '../../shell/sync/sessions'
import { nativeCall } from '../../shell/transport'
import type { AgentKind } from '../../shell/types'
import { drawMenu } from '../menu'
import { changeRuntime, type RuntimeEntry, readRuntimeEntries } from './session-runtime'

/** The releases under way, by "<server>:<agent>". They go on when their dialog is closed. */
const agentReleaseOperations = new Map<string, Promise<void>>()

/**
 * Written by `release` and read by the dialog at each draw; it is changed in place, so both must
 * hold the same object.
 */
interface Progress {
  total: number
  /**
   * Counts the sessions that have been dealt with, refused ones included.
   */
  completed: number
  /** One line for each session that has refused. */
  failures: string[]
  refreshFailure?: string
}

export function showAgentMenu(serverId: string, agent: AgentKind): void {
  const page = openPage('agent-menu', `${agentName({ agent })} 菜单`)
  const draw = () => {
    const running = agentReleaseOperations.get(`${serverId}:${agent}`)
    const text = running ? '正在释放会话…' : '释放所有会话'
    const choose = () => confirmAgentRelease(serverId, agent)
    drawMenu(page, [{ id: 'agent-release', icon: 'unplug', text, disabled: Boolean(running), choose }])
    // The stored promise settles after its key has been deleted, so this redraw finds no release
    // and enables the entry again.
    void running?.then(draw)
  }
  draw()
}

function confirmAgentRelease(serverId: string, agent: AgentKind): void {
  const key = `${serverId}:${agent}`
  const page = openPage('agent-release', '释放所有会话')
  const targets = pageLoad(page.signal, () => readTargets(serverId, agent), draw)
  let progress: Progress | undefined

  function start(): void {
    // Another dialog may already have started a release for this key, and the targets may not have
    // loaded.
    if (agentReleaseOperations.has(key) || !targets.value) return
    // Has to be set before `release` is called: that runs synchronously up to its first await and
    // may already call `draw`.
    progress = { total: targets.value.length, completed: 0, failures: [] }
    const running = release(serverId, targets.value, progress, draw)
    agentReleaseOperations.set(
      key,
      running.finally(() => agentReleaseOperations.delete(key)),
    )
    draw()
  }

  function statusText(): string {
    if (progress) {
      const { total, completed, failures } = progress
      if (completed < total) return `正在释放 ${completed}/${total}…`
      // With 3 targets of which 1 refused, `completed` is 3 and the line reads 2/3.
      return `已释放 ${completed - failures.length}/${total} 个会话`
    }
    if (!targets.value) return targets.error ? '无法检查会话' : '正在检查会话…'
    return targets.value.length ? `将释放 ${targets.value.length} 个会话` : '没有需要释放的会话'
  }

  function actionsView() {
    if (progress && progress.completed === progress.total) {
      return commandButton({ text: '返回', click: closeModal })
    }
    // A finished release has returned above, so any progress here means that one is still running.
    const spinning = Boolean(progress)
    const disabled = !targets.value?.length
    return html`${commandButton({ text: '返回', disabled: spinning, click: () => showAgentMenu(serverId, agent) })}
      ${commandButton({ text: '确认释放所有会话', danger: true, primary: true, disabled, spinning, click: start })}`
  }

  function draw(): void {
    const failures = [...(progress?.failures ?? []), progress?.refreshFailure].filter(Boolean)
    page.draw(html`
      <div class="facts"><b>${serverName(serverId)} · ${agentName({ agent })}</b></div>
      <ul class="outcome">
        <li class="bad">
          ${icon('minus')}独立管理的会话会停止 Agent 进程及当前任务；外部共享服务会话仅断开 App 连接，原生任务可能继续运行。
        </li>
        <li>${icon('check')}两者均暂停本端队列，保留会话记录、附件和项目文件，可重新连接。</li>
      </ul>
      <p class="status-line" role="status">${statusText()}</p>
      ${failureBanner(targets.error, targets.reload)}
      <p class="form-error release-failures" role="alert" tabindex="0"
        ?hidden=${!failures.length}>${failures.join('\n')}</p>
      <div class="dialog-actions">${actionsView()}</div>`)
  }

  // Comes last because `draw` reads `targets` and `progress`, which must both be initialised
  // before a load can trigger it.
  void targets.reload()
}

async function readTargets(serverId: string, kind: AgentKind): Promise<RuntimeEntry[]> {
  const entries =
    serverId === activeServerProfile
      ? await readRuntimeEntries()
      : listOf((await askOtherServer(serverId, '')) as RuntimeEntry[])
  // An entry without an agent counts as codex. `tmux_alive` must be exactly true, so a session
  // whose state is unknown is left alone.
  return entries.filter(
    ({ agent = 'codex', tmux_alive, status }) =>
      agent === kind && tmux_alive === true && status !== 'archived' && status !== 'deleting',
  )
}

/** Stops the sessions two at a time. Never rejects: what goes wrong is written into `progress`. */
async function release(serverId: string, targets: RuntimeEntry[], progress: Progress, moved: () => void) {
  const active = serverId === activeServerProfile
  // One iterator shared by both workers, so no session is taken twice. With a, b and c, the first
  // two start together and whichever worker is done first takes c.
  const waiting = targets.values()
  const work = async () => {
    for (const { id, title } of waiting) {
      try {
        // The call stands inside the `try` because `askOtherServer` can throw before it returns a
        // promise; that too becomes a line for this session, and the worker goes on.
        await (active ? changeRuntime(id, 'tmux-stop') : askOtherServer(serverId, id))
      } catch (error) {
        progress.failures.push(`${title || id}：${errorText(error)}`)
      }
      progress.completed++
      moved()
    }
  }
  // The lists are refreshed once, after both workers have run out of sessions.
  await Promise.all([work(), work()])
  try {
    await (active ? refreshSessions() : hooks.refreshServerPreviews?.(true))
  } catch (error) {
    progress.refreshFailure = `会话状态刷新失败：${errorText(error)}`
    // The count was already complete, so without this further draw the refresh failure would not
    // show.
    moved()
  }
}

/** Without a session it lists the server's processes; with one it stops that. */
function askOtherServer(serverId: string, sid: string): Promise<unknown> {
  // Thrown at once, not as a rejection. While reading targets it fails the load; while releasing
  // it is noted as that session's failure.
  if (!globalThis.Native?.agentSessionRequest) throw new Error('请更新 App 以管理其他服务器的会话')
  return nativeCall('agentSessionRequest', serverId, sid)
}
