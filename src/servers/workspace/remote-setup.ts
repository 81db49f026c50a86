import type { RemoteSetupReply, SetupAction, SetupBody, SetupCommandLog, ToolId } from '../../shell/bridge'
import { clockTime } from '../../shell/dates'
import { errorText, RequestError } from '../../shell/errors'
import { activeServerProfile, bridgeRecord } from '../../shell/host'
import { initialize } from '../../shell/startup'
import { store } from '../../shell/store'
import { unsent } from '../../shell/sync/edited-form'
import { refreshSessions } from '../../shell/sync/sessions'
import { nativeCall } from '../../shell/transport'
import { probeAfresh, probeServer } from '../probes'
import { loadProfiles, takeProfiles } from '../profiles'
import { refreshServerTaskBadges, serverTasks } from '../server-tasks'
import { renderServerView, serverWorkspaceId } from '../server-view'
import { dropSnapshot, reviseSnapshot } from '../snapshots'
import { foldReply } from './fold-reply'
import { logLabel, setupErrorMessage } from './labels'
import { applyInstallResults, reconcileWorkspaceOperation } from './receipts'
import { askHost } from './setup-call'
import { isDropped, type ServerWorkspace, type SetupLogEntry, type SetupRun } from './state'
import { connectorVersions } from './versions'

// All work on a host is a run: one at a time for each server, and its outcome is
// kept wherever the user has gone.

const keptLogEntries = 20

/** Says whether it has succeeded. What waits for the user's trust or for the host's receipt has not. */
export async function runRemoteSetup<Action extends SetupAction>(
  state: ServerWorkspace,
  action: Action,
  body: SetupBody<Action>,
): Promise<boolean> {
  return mayRun(state, action) && (state.run = carryOut(state, { action, body } as SetupRun))
}

/** One run, with a step for each tool. */
export async function installServerTools(state: ServerWorkspace, tools: ToolId[]): Promise<void> {
  if (!tools.length || !mayRun(state, 'install')) return
  state.installToolResults = undefined
  const ok = await (state.run = carryOut(state, { action: 'install', body: { tools } }, tools))
  applyInstallResults(state, state.installToolResults, ok)
  renderServerView()
}

/**
 * Saves what has been entered in a form. The host's settings are read first, since the agent or another device
 * may have changed them, and `send` puts the entered ones over them. Whoever waits for the run waits for both.
 */
export async function saveDraft<Draft extends 'codexDraft' | 'tmuxDraft' | 'githubDraft'>(
  state: ServerWorkspace,
  draft: Draft,
  read: 'detect' | 'github-status',
  send: (entered: NonNullable<ServerWorkspace[Draft]>) => Promise<boolean>,
  sent = state[draft] ?? {},
): Promise<void> {
  if (!mayRun(state, read)) return
  async function save(): Promise<boolean> {
    const known = await carryOut(state, { action: read, body: {} })
    state.failedRead = false // what has failed is the save
    return known && send(sent)
  }
  if (await (state.run = save())) state[draft] = unsent(state[draft] ?? {}, sent)
  else if (state.trust) state.pending = () => saveDraft(state, draft, read, send, sent)
  renderServerView()
}

/**
 * For a read that nobody has pressed for. It would be refused while a run is under way, and leaves that one's failure
 * in sight.
 */
export async function readAfterRun(state: ServerWorkspace, read: () => unknown): Promise<void> {
  let failure = ''
  while (state.busy) {
    await state.run
    failure = state.failedRead ? '' : state.error
  }
  await read()
  if (!failure || state.busy) return
  Object.assign(state, { error: failure, failedRead: false, message: '' })
  renderServerView()
}

/** Trusts the key that the host has shown, and runs what had stopped for it. */
export async function trustHost(state: ServerWorkspace): Promise<void> {
  const { id, trust, pending = () => runRemoteSetup(state, 'detect', {}) } = state
  try {
    await nativeCall('sshTrust', id, trust?.fingerprint ?? '')
  } catch (error) {
    state.error = errorText(error)
    renderServerView()
    return
  }
  state.trust = state.pending = undefined
  // Behind an untrusted key no probe could reach the connector.
  loadProfiles().then(probeAfresh, () => {})
  void pending()
}

const isManagement = (action: SetupAction) => action.startsWith('management-')

const isRead = ({ action, body }: SetupRun) =>
  ['detect', 'performance', 'docker'].includes(action) && !('operation' in body)

function mayRun(state: ServerWorkspace, action: SetupAction): boolean {
  if (state.trust || state.busy || isDropped(state)) return false
  const blocked = reconcileWorkspaceOperation(state) && !isManagement(action)
  const able = Boolean(globalThis.Native?.remoteSetup)
  if (!blocked && !able) state.error = '远程配置需要更新 Android App'
  if (blocked || !able) renderServerView()
  return able && !blocked
}

async function carryOut(state: ServerWorkspace, run: SetupRun, tools: ToolId[] = []): Promise<boolean> {
  const { action, body } = run
  state.busy = true
  state.started = Date.now()
  state.steps = tools.map(tool => ({ tool, status: 'running' }))
  state.error = ''
  state.failedRead = false
  state.message = action === 'detect' ? '正在检测远端环境…' : '正在执行远端操作…'
  const progress = action === 'deploy' ? beginDeploy(state) : undefined
  renderServerView()

  let logs: SetupCommandLog[] = []
  let failure: string | undefined
  let outcome: SetupLogEntry['outcome']
  try {
    const reply = await askHost(state.id, action, body).finally(() => clearInterval(progress))
    logs = reply.logs ?? []
    outcome = foldReply(state, run, reply)
    if (state.trust) state.pending = () => runRemoteSetup(state, action, body)
    if (outcome === 'failed') throw new Error(reply.error || '远程操作失败')
    if (outcome === 'done') {
      if (!isDropped(state)) await followUp(state, run, reply)
      const message = reply.message || (action === 'detect' ? '环境检测完成' : '操作完成并已检验')
      state.message = reply.localDownload ? `${message} · 已通过本机下载并推送` : message
    }
  } catch (error) {
    failure = errorText(error)
    outcome = isInDoubt(state, error) ? 'unknown' : 'failed'
    logs = [...logs, { command: action, output: failure }]
    Object.assign(state, { error: setupErrorMessage(failure), message: '', connectionStale: true })
    state.failedRead = isRead(run)
    void probeServer(state.id) // it may be the connection
  }

  if (!state.trust && !isManagement(action)) {
    const time = clockTime(Date.now())
    const entry = { action: logLabel(run), time, outcome, message: failure ?? state.message, logs }
    state.logs = [...state.logs, entry].slice(-keptLogEntries)
    if ('tools' in body) state.installTicks = undefined
  }
  state.deploymentProgress = undefined
  state.busy = false
  renderServerView()
  refreshServerTaskBadges()
  return outcome === 'done'
}

/** The time was up, or the connection broke while the host was at work. */
function isInDoubt({ id }: ServerWorkspace, error: unknown): boolean {
  if (!(error instanceof RequestError)) return false
  const status = serverTasks().findLast(row => row.profile === id)?.status
  return error.diagnostics?.exception === 'BridgeTimeout' || status === 'interrupted' || status === 'unknown'
}

/**
 * Gives the timer that follows its progress.
 * The bar never falls, and is full only when the work is verified.
 */
function beginDeploy(state: ServerWorkspace): ReturnType<typeof setInterval> {
  const shown = { tab: state.tab, percent: 0, label: '正在连接 SSH 并上传安装包' }
  Object.assign(state, { connectionStale: true, sshUpdateFallback: false, deploymentProgress: shown })
  return setInterval(() => {
    const { percent = Number.NaN, label } = bridgeRecord('remoteSetupProgress', state.id)
    const reached = Math.max(0, Math.min(95, percent))
    if (!Number.isFinite(percent) || reached < shown.percent) return
    Object.assign(shown, { percent: reached, label: label || '正在部署' })
    if (serverWorkspaceId() === state.id) renderServerView()
  }, 700)
}

/** What a success means outside the workspace. */
async function followUp(state: ServerWorkspace, { action, body }: SetupRun, reply: RemoteSetupReply) {
  const { id, connectorVersion: version } = state
  if (reply.profiles) takeProfiles(reply.profiles)
  if (action === 'detect') reviseSnapshot(id, ({ status }) => ({ status: status && { ...status, version } }))
  if (action !== 'deploy') return

  Object.assign(state.deploymentProgress!, { percent: 100, label: '连接服务与 SSH 转发已验证' })
  store.nativeRecent.delete(id)
  dropSnapshot(id)
  renderServerView()
  await loadProfiles()
  void probeAfresh() // a server that is down must not hold this one's outcome up
  if (id === activeServerProfile) {
    store.paired = true
    await (store.navigationReady ? refreshSessions() : initialize())
  }
  const { bundled } = connectorVersions(id)
  if (body.update && bundled && bundled !== version) {
    throw new Error(`连接服务更新未生效：预期 ${bundled}，远端返回 ${version || '未知版本'}，请查看执行日志`)
  }
}
