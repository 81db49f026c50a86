import { html, nothing } from 'lit-html'
import type { ServerProfile } from '../../shell/bridge'
import { clockTime } from '../../shell/dates'
import { icon } from '../../shell/frame/icons'
import { iconButton } from '../../shell/frame/parts'
import { startHold } from '../../shell/frame/touch/hold'
import { activeServerProfile } from '../../shell/host'
import { store } from '../../shell/store'
import { agentState, connectionNames, sshState, statusDot } from '../connection-state'
import { amount, factsView } from '../host-values'
import { openServerWorkspace, pairProfile } from '../pages'
import { expandedServers } from '../profiles'
import { renderServerView } from '../server-view'
import { serverWorkspaces } from '../workspace/state'
import { type ConnectorVersionCheck, connectorVersions } from '../workspace/versions'
import { serverConnectionChoice, serverOptions } from './server-menus'

export function serverCard(profile: ServerProfile) {
  const { id, name, host } = profile
  const [ssh, agent] = [sshState(id), agentState(profile)]
  const versions = connectorVersions(id)
  const expanded = expandedServers.has(id)
  const expandTitle = expanded ? '收起' : '展开状态与参数'
  const hold = (event: PointerEvent) => startHold(event, () => serverConnectionChoice(id), { reach: 10 })
  return html`<article class="sheet server-card ${expanded ? 'expanded' : ''}" data-id=${id}>
    <div class="server-card-top">
      <button class="server-card-main" type="button" title="服务器管理" @pointerdown=${hold}
        @click=${() => openServerWorkspace(id)}>
        ${icon('server')}
        <span>
          <b><span class="cut">${name}</span>${id === activeServerProfile ? activeBadge : nothing}</b>
          <small class="cut">${host}</small>
        </span>
        <span class="server-states">
          <span>${statusDot(ssh)}SSH · ${connectionNames[ssh]}</span>
          <span>${statusDot(agent)}Agent · ${connectionNames[agent]}</span>
          <span title=${versions.message}>服务 · ${versions.remote || '版本待检测'}</span>
        </span>
      </button>
      <div class="server-card-controls">
        ${connectorButton(profile, versions)}
        <button class="icon server-expand" type="button" title=${expandTitle} aria-label=${expandTitle}
          aria-expanded=${expanded} @click=${() => toggleDetails(id)}>
          ${icon(expanded ? 'chevron-up' : 'chevron-down')}
        </button>
        ${iconButton({
          name: 'server-menu',
          icon: 'ellipsis',
          title: '服务器操作',
          click: () => serverOptions(id),
        })}
      </div>
    </div>
    ${expanded ? serverDetails(profile) : nothing}
  </article>`
}

const activeBadge = html`<span class="badge own">当前</span>`

function toggleDetails(id: string): void {
  if (!expandedServers.delete(id)) expandedServers.add(id)
  renderServerView()
}

function connectorButton(profile: ServerProfile, { remote, outdated }: ConnectorVersionCheck) {
  const deploying = Boolean(serverWorkspaces.get(profile.id)?.deploymentProgress)
  const missing = profile.host && !remote && agentState(profile) === 'unconfigured'
  if (!deploying && !missing && !outdated) return nothing
  return iconButton({
    name: 'offer',
    icon: 'download',
    title: deploying ? '正在配置连接服务' : missing ? '安装并连接' : '更新连接服务',
    spinning: deploying,
    click: () => openServerWorkspace(profile.id, 'connection'),
  })
}

function serverDetails(profile: ServerProfile) {
  const { id, host, port, username, auth, apiUrl, fingerprint } = profile
  const probe = store.serverSnapshots.get(id)
  const status = probe?.status
  const storage = status?.storage
  const gib = (bytes: number) => (Number.isFinite(bytes) ? (bytes / 2 ** 30).toFixed(1) : '—')
  const pair = iconButton({ icon: 'link', title: '配对 Agent', small: true, click: () => pairProfile(id) })
  return factsView([
    ['服务器 · SSH', connectionNames[sshState(id)]],
    ['Agent', connectionNames[agentState(profile)]],
    ['地址', `${host}:${port}`, 'wide'],
    ['用户', username],
    ['认证', auth === 'key' ? '私钥' : '密码'],
    apiUrl && ['Agent 地址', html`<span>${apiUrl}</span>${pair}`, 'wide'],
    probe?.latencyMs !== undefined && ['TCP 延迟', `${probe.latencyMs} ms`],
    status && ['Agent 版本', status.version || '—'],
    status && ['Agent 运行', `${Math.floor(amount(status.uptimeSeconds) / 60)} 分钟`],
    status && ['运行任务', amount(status.sessions?.running)],
    status && ['排队消息', amount(status.queuedMessages)],
    storage && ['数据盘可用', `${gib(storage.freeBytes)} / ${gib(storage.totalBytes)} GiB`],
    fingerprint && ['主机指纹', fingerprint, 'wide'],
    probe && ['检测时间', clockTime(probe.checkedAt, '—')],
  ])
}
