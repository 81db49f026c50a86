/*
 * Draws a server's Docker page from its workspace state and keeps none of its own. An open Compose
 * file takes the whole page; otherwise there is a section with the missing requirements, if any,
 * above the content of the current tab. The buttons start remote runs, and what those replies
 * change in the state is what the next drawing shows.
 */
import { html, nothing } from 'lit-html'
import type { DockerContainer, DockerReport } from '../../../shell/bridge'
import { icon } from '../../../shell/frame/icons'
import { commandButton } from '../../../shell/frame/parts'
import { repeat } from '../../../shell/frame/repeat'
import { dotted } from '../../../shell/text'
import { missingReport, quietNote, refreshButton, section } from '../parts'
import { runRemoteSetup } from '../remote-setup'
import type { ServerWorkspace } from '../state'
import { composeEditor } from './compose-editor'
import { projectsView } from './compose-projects'
import { dockerControls } from './controls'

/**
 * The host's containers, its Compose projects, or Docker itself.
 * An open file stands in front of them all.
 */
export function dockerView(state: ServerWorkspace) {
  const { docker: report, composeDocument: file, busy } = state
  if (file) return composeEditor(state, file)
  // One requirement that is not ready brings up the list, which then shows the ready ones as well.
  // Without a report this is undefined and nothing is listed.
  const lacking = report?.requirements.some(({ ready }) => !ready)
  return section(
    dotted('Docker', report?.status.version),
    html`${report && lacking ? requirementsView(state, report) : nothing}${tabView(state)}`,
    refreshButton('刷新 Docker 状态', busy, () => runRemoteSetup(state, 'docker', {})),
  )
}

function tabView(state: ServerWorkspace) {
  const { docker: report, tab, busy } = state
  // Comes before the checks on the report, because Docker itself must remain startable while its
  // daemon is down, when the other tabs have only a note to show.
  if (tab === 'docker-daemon') return daemonView(state)
  if (!report) return missingReport(busy, '正在加载 Docker 状态…', '尚未读取 Docker 状态')
  // An empty container list from a host whose daemon does not answer proves nothing, so this must
  // be told before "no containers" can be.
  if (!report.status.daemon) return quietNote('Docker 未连接，可补齐缺失项后重新检测。')
  if (tab === 'docker-projects') return projectsView(state, report)
  if (!report.containers.length) return quietNote('暂无容器')
  // Rows are keyed by container ID, as names and positions may change between two reports.
  return html`<div class="sheet docker-rows">${repeat(
    report.containers,
    container => container.ID,
    container => containerRow(state, container),
  )}</div>`
}

function containerRow(
  state: ServerWorkspace,
  { ID = '', Names, Image, State, Status, Ports }: DockerContainer,
) {
  // State decides the colours, while the badge prefers the wordier Status. A container without a
  // name is shown by the first twelve digits of its ID.
  const running = State === 'running'
  return html`<div class="row docker-container" data-name=${Names ?? nothing}>
    <i class="dot ${running ? 'online' : 'muted'}"></i>
    <span class="words">
      <b>${Names || ID.slice(0, 12)}</b>
      <small class="mono">${Image}</small>
      ${Ports ? html`<small class="mono">${Ports}</small>` : nothing}
      <span class="badge ${running ? 'own' : ''}"><span class="cut">${Status || State || '未知'}</span></span>
    </span>
    ${dockerControls(state, { operation: 'container', target: ID, name: Names })}
  </div>`
}

function daemonView(state: ServerWorkspace) {
  const status = state.docker?.status
  // The controls stay disabled until a report says that Docker is installed; a missing report
  // counts as not installed.
  return html`<div class="sheet docker-rows"><div class="row">
    ${icon('container')}
    <span class="words"><b>Docker Engine</b><small>${daemonState(status)}</small></span>
    ${dockerControls(state, { operation: 'daemon', target: 'docker' }, state.busy || !status?.installed)}
  </div></div>`
}

/**
 * The order matters: no report yet, then not installed, and only then the daemon. An installed
 * Docker that cannot be reached may be stopped or may refuse this user, so the text names both.
 */
function daemonState(status?: DockerReport['status']): string {
  if (!status) return '等待检测'
  if (!status.installed) return '未安装 Docker'
  return status.daemon ? `服务在线 · ${status.access === 'sudo' ? 'sudo' : '当前用户'}` : '服务离线或权限不足'
}

function requirementsView(state: ServerWorkspace, report: DockerReport) {
  const row = ({ name, ready }: DockerReport['requirements'][number]) =>
    html`<div class="row">
      ${ready ? icon('circle-check', 'ok') : icon('circle-alert', 'wait')}
      <span>${name}</span><span class="note">${ready ? '就绪' : '待补齐'}</span>
    </div>`

  async function install(): Promise<void> {
    // Docker is managed through Python, so a failed Python run ends here and leaves its error on
    // the page. Only after it, or where Python is present, is the host asked for the rest.
    if (report.needsPython && !(await runRemoteSetup(state, 'install', { tool: 'python' }))) return
    await runRemoteSetup(state, 'docker', { operation: 'install' })
  }

  // Only an explicit false blocks the button. A report that leaves canInstall out still allows the
  // attempt.
  const disabled = state.busy || report.canInstall === false
  return html`<div class="sheet setup-tools">${report.requirements.map(row)}</div>
    ${commandButton({
      id: 'docker-install',
      text: '安装缺失项',
      icon: 'download',
      primary: true,
      disabled,
      click: install,
    })}
    ${report.installReason ? html`<p class="field-note">${report.installReason}</p>` : nothing}`
}
