/*
 * Renders the connector page of one server: the facts about the service, and below them the
 * buttons that deploy, reconnect or verify it. The facts come from three places, the workspace
 * state, the store's snapshot and the version check. The buttons start runs through
 * `runRemoteSetup`; while a job's result is outstanding the deploying ones are locked, and the
 * verifying one leads to the background tasks instead.
 */
import { html, nothing } from 'lit-html'
import type { ServerProfile, SetupBody } from '../../../shell/bridge'
import { commandButton } from '../../../shell/frame/parts'
import { hooks } from '../../../shell/hooks'
import { store } from '../../../shell/store'
import { dotted } from '../../../shell/text'
import { factsView } from '../../host-values'
import { probeAfresh } from '../../probes'
import { defaultAgentPort } from '../../profiles'
import { renderServerView } from '../../server-view'
import { isWindowsHost } from '../parts'
import { runRemoteSetup } from '../remote-setup'
import type { ServerWorkspace } from '../state'
import { type ConnectorVersionCheck, connectorVersions } from '../versions'

/** The connector on the host: how it is reached, how it is doing, and how to install or update it. */
export function connectionView(state: ServerWorkspace, profile: ServerProfile) {
  // A port of 0 falls through like a missing one: with 0 in the profile and 9000 in the report,
  // 9000 is shown.
  const port = profile.agentPort || state.environment?.service.port || defaultAgentPort
  const versions = connectorVersions(state.id)
  return html`<div class="sheet card setup-connection">
      <div class="facts">
        <b>SSH 加密转发</b><span class="mono">${profile.host}:${profile.port} → 127.0.0.1:${port}</span>
      </div>
      ${factsView([
        ['远端服务', serviceState(state)],
        ['常驻方式', keeperOf(state, profile)],
        ['服务端口', `${port} · 通过 SSH 访问`, 'wide'],
        ['远端版本', versions.remote || '待检测'],
        ['客户端内附版本', versions.bundled || '未知'],
      ])}
      <p class="note">${state.connectionStale ? '上次检测结果，待重新检验' : versions.message}</p>
    </div>
    ${buttonsView(state, versions)}`
}

const isOnline = (id: string) => store.serverSnapshots.get(id)?.agent === 'online'

/**
 * The first match wins, so the order matters: a pending job or a stale result hides even an online
 * snapshot, and the snapshot outranks the stored report. `installed` is compared with undefined
 * because false is an answer of its own.
 */
function serviceState({ id, remotePending, connectionStale, environment, error }: ServerWorkspace): string {
  if (remotePending) return '等待任务结果'
  if (connectionStale) return '待重新检验'
  if (isOnline(id)) return '在线'
  const { online, installed, version } = environment?.service ?? {}
  if (online) return dotted('在线', version)
  if (installed !== undefined) return installed ? '已安装 · 未在线' : '未安装'
  return error ? '无法确认 · 连接失败' : '未检测'
}

function keeperOf(state: ServerWorkspace, profile: ServerProfile): string {
  if (isWindowsHost(state, profile)) return 'Windows 计划任务'
  return profile.remoteSystem === 'wsl' ? 'systemd / Windows 计划任务 · tmux' : 'Linux 后台服务'
}

/**
 * When the host's connector is `newer` than the bundled one, both updating buttons are out of
 * reach. Reconnecting sends `update: false` and stays possible.
 */
function buttonsView(state: ServerWorkspace, { remote, newer }: ConnectorVersionCheck) {
  const { busy, remotePending, sshUpdateFallback } = state
  const installed = state.environment?.service.installed
  // A known version counts as installed even without a report. Only an explicit false offers a
  // first installation; if nothing is known, the wording covers both cases.
  const offer =
    installed || remote ? '更新连接服务' : installed === false ? '安装并连接' : '部署或修复连接服务'
  const disabled = busy || remotePending
  const deploy = (body: SetupBody<'deploy'>) => () => runRemoteSetup(state, 'deploy', body)
  const push = deploy({ update: true, forceSsh: true })
  return html`<div class="button-pairs">
    ${commandButton({
      id: 'setup-deploy',
      name: 'wide',
      text: remotePending ? '等待任务结果' : offer,
      icon: 'download',
      primary: true,
      spinning: remotePending,
      disabled: disabled || newer,
      click: deploy({ update: true }),
    })}
    ${
      sshUpdateFallback && !newer
        ? commandButton({
            id: 'setup-push',
            name: 'wide',
            text: '使用 SSH 推送更新',
            icon: 'upload',
            disabled,
            click: push,
          })
        : nothing
    }
    ${commandButton({
      id: 'setup-reconnect',
      text: '重新连接',
      icon: 'plug-zap',
      disabled,
      click: deploy({ update: false, forceSsh: true }),
    })}
    ${commandButton({
      id: 'setup-verify',
      text: remotePending ? '查看任务进度' : '检验连接',
      icon: remotePending ? 'list-checks' : 'radar',
      disabled: busy,
      click: () => (remotePending ? hooks.showBackgroundTasks?.() : verifyConnection(state)),
    })}
  </div>`
}

/**
 * Only what this check's own probe has found counts: an older result may be of a
 * connector that has gone since.
 */
async function verifyConnection(state: ServerWorkspace): Promise<void> {
  // A failed detection ends here and leaves the message as that run has set it.
  if (!(await runRemoteSetup(state, 'detect', {}))) return
  // `state` is changed in place, so the number has to be copied before the wait. Taken after the
  // detection, it differs later only if something else has begun during the probe.
  const { id, started } = state
  const probed = await probeAfresh()
  if (state.started !== started) return // the message is another run's by now
  state.message = probed?.has(id) && isOnline(id) ? 'Agent 连接已验证' : 'Agent 未连接，请检查服务与 SSH 转发'
  renderServerView()
}
