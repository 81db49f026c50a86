import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { typed } from '../../../shell/frame/fields'
import { iconButton } from '../../../shell/frame/parts'
import { renderServerView } from '../../server-view'
import { runRemoteSetup } from '../remote-setup'
import { asTyped, hasComposeChanges, type ServerWorkspace } from '../state'
import { dockerConfirm } from './controls'

export function closeComposeFile(state: ServerWorkspace): void {
  state.composeDocument = state.composeDraft = undefined
  renderServerView()
}

export function composeEditor(state: ServerWorkspace, file: NonNullable<ServerWorkspace['composeDocument']>) {
  const { busy } = state
  const { project, path, revision } = file

  function save(): void {
    const lineEnd = /\r\n?|\n/.exec(file.content)?.[0] ?? '\n'
    const content = hasComposeChanges(state) ? state.composeDraft!.replaceAll('\n', lineEnd) : file.content
    void runRemoteSetup(state, 'docker', { operation: 'save', project, path, revision, content })
  }

  function close(): void {
    if (hasComposeChanges(state)) dockerConfirm('放弃未保存的 Compose 修改？', () => closeComposeFile(state))
    else closeComposeFile(state)
  }

  return html`<div class="toolbar compose-heading">
      ${iconButton({ name: 'toolbar-back', icon: 'x', title: '关闭编辑器', disabled: busy, click: close })}
      <span class="mono">${path}</span>
      ${iconButton({ icon: 'save', title: '保存 Compose 文件', primary: true, disabled: busy, click: save })}
    </div>
    <label class="field">
      <textarea id="compose-content" class="source" aria-label="Compose 文件内容" wrap="off"
        spellcheck="false" autocapitalize="off" autocorrect="off" ?readonly=${busy}
        .value=${live(state.composeDraft ?? asTyped(file.content))}
        @input=${(event: Event) => (state.composeDraft = typed(event))}></textarea>
    </label>`
}
