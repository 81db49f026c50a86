/*
 * Lists the host's Compose projects, or shows one of them with its files and services. Which of
 * the two is drawn depends on composeDetail alone: a press on a row asks the host for it, and
 * going back clears it. A press on a file asks for its text, and the reply opens the editor. The
 * controls send the project's files along with its name, so that the host can tell whether it is
 * still the same project.
 */
import { html, nothing } from 'lit-html'
import type { ComposeDetail, ComposeProject, DockerReport } from '../../../shell/bridge'
import { icon } from '../../../shell/frame/icons'
import { errorLine, iconButton } from '../../../shell/frame/parts'
import { dotted } from '../../../shell/text'
import { renderServerView } from '../../server-view'
import { quietNote } from '../parts'
import { runRemoteSetup } from '../remote-setup'
import type { ServerWorkspace } from '../state'
import { dockerControls } from './controls'

/** The Compose projects of the host, or the one that has been opened. */
export function projectsView(state: ServerWorkspace, { projects, composeError = '' }: DockerReport) {
  if (state.composeDetail) return detailView(state, state.composeDetail)
  const rows = projects.map(project => projectRow(state, project))
  return html`${errorLine(composeError)}
    ${rows.length ? html`<div class="sheet docker-rows">${rows}</div>` : quietNote('暂无 Compose 编排')}`
}

function projectRow(state: ServerWorkspace, { Name: project, Status, ConfigFiles }: ComposeProject) {
  // One string names all files: "a.yaml,b.yaml" gives two paths. An empty string splits into one
  // empty path, which the filter drops, and a missing one stays undefined.
  const files = ConfigFiles?.split(',').filter(Boolean)
  const open = () => runRemoteSetup(state, 'docker', { operation: 'project-detail', project })
  return html`<div class="row compose-project">
    <button class="row-button" type="button" ?disabled=${state.busy} @click=${open}>
      ${icon('layers')}
      <span class="words">
        <b>${project}</b><small class="mono">${Status || '未知'}</small><small class="mono">${ConfigFiles}</small>
      </span>
    </button>
    ${dockerControls(state, { operation: 'project', target: project, files })}
  </div>`
}

function detailView(state: ServerWorkspace, { name: project, files, services, containers }: ComposeDetail) {
  // Asks nothing of the host, since the last report is still in the state. A fresh report clears
  // the detail too, unless its reply brings a new one.
  function close(): void {
    state.composeDetail = undefined
    renderServerView()
  }

  // The project must go with the path: foldReply takes the document only from a request that names
  // one.
  const fileRow = (path: string) =>
    html`<button class="row" type="button" title="编辑 Compose 文件" ?disabled=${state.busy}
      @click=${() => runRemoteSetup(state, 'docker', { operation: 'read', project, path })}>
      ${icon('file-code')}<span class="mono">${path}</span><span class="icon small">${icon('pencil')}</span>
    </button>`

  function serviceRow(service: string) {
    // A service may have no container yet, or several. One running container is enough for the
    // bright dot, even if two others have stopped; with none, the row says so in place of the
    // list.
    const own = containers.filter(({ Service }) => Service === service)
    const lines = own.map(({ Name, Names, Status, State }) => dotted(Name || Names, Status || State))
    return html`<div class="row compose-service" data-id=${service}>
      <i class="dot ${own.some(({ State }) => State === 'running') ? 'online' : 'muted'}"></i>
      <span class="words"><b>${service}</b><small class="mono">${lines.join(' / ') || '未创建容器'}</small></span>
      ${dockerControls(state, { operation: 'project', target: project, files, service })}
    </div>`
  }

  return html`<div class="toolbar">
      ${iconButton({ name: 'toolbar-back', icon: 'arrow-left', title: '返回编排列表', click: close })}
      <b class="cut">${project}</b>
      ${dockerControls(state, { operation: 'project', target: project, files })}
    </div>
    ${files.length ? html`<div class="sheet docker-rows">${files.map(fileRow)}</div>` : nothing}
    ${services.length ? html`<div class="sheet docker-rows">${services.map(serviceRow)}</div>` : nothing}`
}
