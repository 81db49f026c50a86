/*
 * Renders what the last detection has reported of a host: system and login, one row for each entry
 * of `toolNames`, and a button that detects again. There may be no report yet; then the login
 * falls back to the profile's user name. The install page words its versions with `toolCaption`
 * too.
 */
import { html } from 'lit-html'
import type { EnvironmentReport, ServerProfile, ToolId } from '../../../shell/bridge'
import { icon } from '../../../shell/frame/icons'
import { commandButton } from '../../../shell/frame/parts'
import { dotted } from '../../../shell/text'
import { toolNames } from '../labels'
import { runRemoteSetup } from '../remote-setup'
import type { ServerWorkspace } from '../state'

/** What the host has. */
export function environmentView(state: ServerWorkspace, { username, host }: ServerProfile) {
  const { environment: report, busy } = state
  const system = report?.system
  const login = dotted(`${system?.user || username}@${host}`, system && `Python ${system.python || '—'}`)
  const rows = (Object.keys(toolNames) as ToolId[]).map(tool => toolRow(tool, report))
  const detect = () => runRemoteSetup(state, 'detect', {})
  return html`<div class="facts">
      <b>${system ? `${system.name || '—'} ${system.arch}` : '等待检测'}</b>
      <span class="mono">${login}</span>
    </div>
    <div class="sheet setup-tools">${rows}</div>
    ${commandButton({ id: 'setup-detect', text: '重新检测', icon: 'refresh-cw', disabled: busy, click: detect })}`
}

/**
 * Unknown and absent look different: without a report the icon is a question mark, with a report
 * that lacks the tool it is a minus.
 */
function toolRow(tool: ToolId, report?: EnvironmentReport) {
  const { installed, daemon, access } = report?.tools[tool] ?? {}
  // `access` counts only while the daemon answers.
  const service = daemon ? (access === 'sudo' ? '服务在线（sudo）' : '服务在线') : '服务未连接 / 权限不足'
  const caption = dotted(toolCaption(tool, report), installed && tool === 'docker' && service)
  return html`<div class="row">
    ${installed ? icon('circle-check', 'ok') : icon(report ? 'minus' : 'circle-help')}
    <span>${toolNames[tool]}</span>
    <span class="note mono">${caption}</span>
  </div>`
}

/** Its version, or why it has none. */
export function toolCaption(tool: ToolId, report?: EnvironmentReport): string {
  if (!report) return '未检测'
  // An installed tool with an empty version gets a dash, so that it isn't taken for a missing one.
  return report.tools[tool]?.installed ? report.tools[tool].version || '—' : '未安装'
}
