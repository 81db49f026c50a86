/*
 * Edits one Compose file of a host in a text area and writes it back. The document as read and the
 * draft typed over it live in the workspace state, so a redraw loses neither. Saving sends the
 * text with the revision it was read at; a lost reply is settled by reading the file again.
 * Closing drops document and draft together, after a question where there are changes.
 */
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { errorText } from '../../../shell/errors'
import { whileBusy } from '../../../shell/frame/busy'
import { typed } from '../../../shell/frame/fields'
import { iconButton } from '../../../shell/frame/parts'
import { repeatableSave } from '../../../shell/sync/repeatable'
import { renderServerView } from '../../server-view'
import { runRemoteSetup } from '../remote-setup'
import { askHost } from '../setup-call'
import { asTyped, hasComposeChanges, type ServerWorkspace } from '../state'
import { dockerConfirm } from './controls'

export function closeComposeFile(state: ServerWorkspace): void {
  // The Docker page gives way to the editor as long as composeDocument is set, so clearing it
  // brings the page back.
  state.composeDocument = state.composeDraft = undefined
  renderServerView()
}

type OpenFile = NonNullable<ServerWorkspace['composeDocument']>

/** For each text that was read. */
const saves = new WeakMap<OpenFile, ReturnType<typeof newSave>>()

/** The run shows how it goes, and takes its reply. Where that was lost, the host's text is the answer. */
function newSave(state: ServerWorkspace, { project, path }: OpenFile) {
  return repeatableSave<string, string, OpenFile | undefined>(
    async (content, revision) => {
      const body = { operation: 'save', project, path, revision, content } as const
      // A run that did not succeed leaves its reason in state.error. Thrown here, it reaches the
      // catch in save().
      if (!(await runRemoteSetup(state, 'docker', body))) throw new Error(state.error)
      return undefined
    },
    async () => {
      const { composeDocument: held } = await askHost(state.id, 'docker', {
        operation: 'read',
        project,
        path,
      })
      if (!held) return []
      // The one candidate counts as ours if the host holds exactly the text that was sent. Its
      // revision is the base for a further attempt, and the project is added from the request, as
      // foldReply does.
      return [{ is: text => text === held.content, base: held.revision, reply: { ...held, project } }]
    },
  )
}

export function composeEditor(state: ServerWorkspace, file: OpenFile) {
  const { busy } = state
  const { path, revision } = file

  async function save(): Promise<void> {
    // A text area reports line ends as \n, so the first one found in the file is put back
    // everywhere: with \r\n, a draft "a\nb" is sent as "a\r\nb". A file without line breaks gets
    // \n. Unchanged text is sent as it was read, mixed line ends included.
    const lineEnd = /\r\n?|\n/.exec(file.content)?.[0] ?? '\n'
    const content = hasComposeChanges(state) ? state.composeDraft!.replaceAll('\n', lineEnd) : file.content
    // Keyed by the document object: pressing save again on the same one reuses its save, while a
    // file read anew is a new object and starts afresh.
    if (!saves.has(file)) saves.set(file, newSave(state, file))
    try {
      const held = await saves.get(file)!(content, revision)
      // Set only when the answer came from reading back. The user may have closed this file or
      // opened another during the wait, and that one must not be overwritten.
      if (held && state.composeDocument === file)
        Object.assign(state, { composeDocument: held, error: '', message: '已保存，重新部署后生效' })
    } catch (error) {
      state.error = errorText(error)
    }
    renderServerView()
  }

  function close(): void {
    if (hasComposeChanges(state)) dockerConfirm('放弃未保存的 Compose 修改？', () => closeComposeFile(state))
    else closeComposeFile(state)
  }

  return html`<div class="toolbar compose-heading">
      ${iconButton({ name: 'toolbar-back', icon: 'x', title: '关闭编辑器', disabled: busy, click: close })}
      <span class="mono">${path}</span>
      ${iconButton({ icon: 'save', title: '保存 Compose 文件', primary: true, disabled: busy, click: event => whileBusy(event.currentTarget, save) })}
    </div>
    <label class="field">
      <textarea id="compose-content" class="source" aria-label="Compose 文件内容" wrap="off"
        spellcheck="false" autocapitalize="off" autocorrect="off" ?readonly=${busy}
        .value=${live(state.composeDraft ?? asTyped(file.content))}
        @input=${(event: Event) => (state.composeDraft = typed(event))}></textarea>
    </label>`
}
