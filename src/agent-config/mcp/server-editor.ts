import { html, nothing } from 'lit-html'
import { disclosure } from '../../shell/frame/disclosure'
import { textField } from '../../shell/frame/fields'
import { commandButton, inlineConfirm } from '../../shell/frame/parts'
import type { ConfigPage } from '../config-page'
import { action, codeField, jsonText, parseJson } from '../config-views'

/** An MCP server's definition while it is edited. */
export interface ServerDraft {
  name: string
  /** Its JSON, as it is typed. */
  text: string
  /** The host has it under this name: it can be deleted, and not renamed. */
  stored: boolean
  /** Its text as the host had it when it was last read. */
  held: string
  /** What was last sent: it may have arrived without an answer. */
  sent?: string
  /** The text was begun before the last read. */
  kept?: boolean
  deleting?: boolean
}

export function newServerDraft(): ServerDraft {
  const text = jsonText({ type: 'stdio', command: '', args: [] })
  return { name: '', text, held: text, stored: false }
}

export function storedServerDraft(name: string, config: unknown): ServerDraft {
  const text = jsonText(config)
  return { name, text, held: text, stored: true }
}

/** What a save sends. Throws where the text is no JSON. */
export function serverDefinition({ name, text, stored }: ServerDraft): { name: string; config: unknown } {
  return { name: stored ? name : name.trim(), config: parseJson(text, '配置必须是有效的 JSON') }
}

interface Named {
  title: string
  label?: string
}

interface ServerEditor {
  maxLength?: number
  save: { title: string; click(): void }
  remove: { title: string; question: string; cancel: Named; confirm: Named; click(): void }
}

export function serverEditorView(
  page: ConfigPage,
  draft: ServerDraft,
  { maxLength, save, remove }: ServerEditor,
) {
  const disabled = page.loading
  const ask = (open: boolean) => page.act(() => (draft.deleting = open))
  const question = inlineConfirm(
    remove.question,
    { ...remove.cancel, disabled, click: ask(false) },
    { ...remove.confirm, disabled, click: remove.click },
    { worded: true },
  )
  const { title } = remove
  const deleteButton = action(title, {
    icon: 'trash-2',
    danger: true,
    disabled,
    click: ask(true),
  })
  const buttons = html`<div class="dialog-actions config-buttons settings-save">
    ${draft.stored ? deleteButton : nothing}
    ${commandButton({ ...save, text: save.title, icon: 'check', primary: true, spinning: disabled })}
  </div>`
  return html`
    ${textField({
      id: 'mcp-name',
      label: '服务名称',
      value: draft.name,
      maxLength: 100,
      disabled: page.writing || draft.stored,
      change: name => (draft.name = name),
    })}
    ${codeField({
      id: 'mcp-json',
      label: '配置（JSON）',
      rows: 8,
      value: draft.text,
      maxLength,
      disabled: page.writing,
      change: text => (draft.text = text),
    })}
    ${draft.deleting ? question : buttons}
    ${draft.kept ? disclosure({ summary: '服务器上现有的配置', content: () => html`<pre>${draft.held}</pre>` }) : nothing}`
}
