import { html, nothing } from 'lit-html'
import type { ComposeVerb, ContainerVerb, DockerBody } from '../../../shell/bridge'
import { closeModal, openPage } from '../../../shell/frame/dialog'
import type { IconName } from '../../../shell/frame/icons'
import { commandButton, iconButton } from '../../../shell/frame/parts'
import { runRemoteSetup } from '../remote-setup'
import type { ServerWorkspace } from '../state'

type Verb = ContainerVerb | ComposeVerb

const verbs: Record<Verb, [title: string, symbol: IconName]> = {
  start: ['启动', 'play'],
  up: ['部署 / 启动', 'play'],
  stop: ['停止', 'square'],
  restart: ['重启', 'rotate-cw'],
  down: ['移除编排（保留数据卷）', 'trash-2'],
}

interface Subject {
  operation: 'container' | 'project' | 'daemon'
  target: string
  /** Of a project. Without it the whole project is meant. */
  service?: string
  /** Those of the project that the row shows: another one may have taken its name since. */
  files?: string[]
  /** What the user knows a container by. */
  name?: string
}

/** Starts, stops and restarts a container, a project, one of its services or Docker itself. */
export function dockerControls(state: ServerWorkspace, subject: Subject, disabled = state.busy) {
  const { operation, target, service = '', files, name } = subject
  const offered: Verb[] = [operation === 'project' ? 'up' : 'start', 'stop', 'restart']
  if (operation === 'project' && !service) offered.push('down')

  function button(verb: Verb) {
    const [title, symbol] = verbs[verb]
    const own = operation === 'project' ? { project: target, files, service } : { name }
    const body = { operation, target, verb, ...own }
    const run = () => runRemoteSetup(state, 'docker', body as DockerBody)
    // A container's id is shown as Docker shows it, by its first twelve digits.
    const shown = service || target.replace(/^([\da-f]{12})[\da-f]{52}$/, '$1')
    const question = `${title} ${shown}？${operation === 'daemon' ? '这会影响该服务器上的容器。' : ''}`
    const click = verb === 'start' || verb === 'up' ? run : () => dockerConfirm(question, run, name)
    return iconButton({ icon: symbol, title, danger: verb === 'stop' || verb === 'down', disabled, click })
  }
  return html`<span class="workspace-controls">${offered.map(button)}</span>`
}

export function dockerConfirm(question: string, act: () => unknown, subject?: string): void {
  function confirm(): void {
    closeModal()
    act()
  }
  openPage('docker-confirm', '确认 Docker 操作').draw(html`
    <div class="facts docker-question">${subject ? html`<b>${subject}</b>` : nothing}<p>${question}</p></div>
    <div class="dialog-actions">
      ${commandButton({ text: '返回', click: closeModal })}
      ${commandButton({ id: 'docker-confirm', text: '确认', danger: true, primary: true, click: confirm })}
    </div>`)
}
