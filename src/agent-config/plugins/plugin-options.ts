/*
 * Reads the options that a plugin declares, lays what is typed over them and sends only the typed
 * values. The edits are kept apart from the host's data until a save succeeds; then the reply's
 * options, or a copy made here with the edits worked in, become the new data and the edits are
 * emptied. The form's own revision goes along with each save, and a fresh read can settle whether
 * an earlier one arrived.
 */
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { listOf } from '../../shell/border'
import { choiceField, switchField, typed } from '../../shell/frame/fields'
import { emptyState, iconButton, note } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { repeatableSave } from '../../shell/sync/repeatable'
import { dotted } from '../../shell/text'
import { openConfigPage } from '../config-page'
import { action, inSteps, unread } from '../config-views'
import type { NativePlugin, PluginConfigField, PluginConfigForm, PluginConfigResult } from './records'

/** The options that a plugin declares, as a form. Only what the person has touched is sent. */
export function showClaudePluginConfig(back: () => void, { key, revision, name }: NativePlugin): void {
  let data: PluginConfigForm | undefined
  /** The host could not read the options again after a save: this form may be stale. */
  let uncertain = false
  // Values by field name, all as text, a switch as 'true' or 'false'. An empty string is an edit
  // too and clears the option, whereas a missing entry leaves it alone. Typing the old value back
  // does not remove the entry.
  const edits = new Map<string, string>()

  const page = openConfigPage('claude-plugin-config', '插件配置', {
    toolbar: () => ({
      back: { title: '返回插件管理', click: back },
      caption: data?.label || name,
      refresh: { title: '刷新原生配置', click: load },
    }),
    content: () => html`
      ${note('配置按插件标识共享，保存后需重新连接会话。已设置的敏感项留空会保留。')}
      ${data ? formView(data) : unread(page.loading, '正在读取原生配置…', '尚未读取配置')}`,
  })
  const steps = inSteps(page, 24, '加载更多配置项')
  const read = () => page.ask<PluginConfigForm>('plugin-config', { key, revision })
  // Two revisions travel together: `revision` is the plugin's, from the list it was opened from,
  // and `configRevision` is that of the form being saved.
  const send = repeatableSave(
    (values: Record<string, string>, configRevision: string) =>
      page.ask<PluginConfigResult>('plugin-config-save', { key, revision, configRevision, values }),
    readSaved,
  )
  load()

  function load(): void {
    // The edits are not emptied: what was typed survives a refresh and lies over the new values.
    // The doubt ends only when the read has succeeded.
    void page.load(async () => {
      data = await read()
      uncertain = false
    })
  }

  async function readSaved() {
    const config = await read()
    // Of a secret nobody can tell: it is refused, and kept in the form.
    const is = (values: Record<string, string>) =>
      Object.entries(values).every(([name, value]) => {
        // A sent port of '8080' matches a stored 8080, as both are compared as text, and an
        // emptied option matches one without input. A single field that is missing, secret or
        // different makes the whole save count as not found.
        const field = listOf(config.fields).find(field => field.name === name)
        return field && !field.sensitive && String(field.input ?? '') === value
      })
    return [{ is, base: config.revision, reply: { saved: true, config } }]
  }

  function save(event: Event, form: PluginConfigForm): void {
    // Otherwise the browser would submit the form itself and leave the page.
    event.preventDefault()
    void page.write(async () => {
      const { saved, refreshFailed, config } = await send(Object.fromEntries(edits), form.revision)
      const asSaved = (field: PluginConfigField) => ({
        ...field,
        input: field.sensitive ? '' : shownText(field),
      })
      // This must come before the edits are emptied, because asSaved reads them through shownText.
      // Secrets are blanked, so that what was typed does not stay in the data.
      data = config ?? { ...form, fields: listOf(form.fields).map(asSaved) }
      edits.clear()
      // Blocks the save button until a later read succeeds.
      uncertain = refreshFailed === true
      const doubt = uncertain ? '配置刷新失败，请刷新核对后再编辑。' : ''
      page.notice = saved ? `配置已保存，请重新连接会话后生效。${doubt}` : '没有配置变化。'
    })
  }

  /** Of a secret only what was typed here, whatever the host has sent. */
  function shownText(field: PluginConfigField): string {
    // Only a missing edit falls through to the host's value. With 'abc' stored and the field
    // emptied, the edit '' is shown; a test for truth would bring 'abc' back.
    return edits.get(field.name) ?? (field.sensitive ? '' : String(field.input ?? ''))
  }

  // A form, so that the browser checks the numbers: a half-typed one reads as empty, and would clear its option.
  function formView(form: PluginConfigForm) {
    const fields = listOf(form.fields)
    return html`<form @submit=${(event: Event) => save(event, form)}>
      ${repeat(steps.shown(fields), field => field.name, fieldView)}
      ${fields.length ? nothing : emptyState('puzzle', '此插件没有可配置项')}
      ${steps.more(fields)}
      ${note(form.truncated && '配置项过多，仅展示部分字段；其他字段会保留。')}
      <div class="dialog-actions">
        ${action('保存插件配置', {
          icon: 'check',
          primary: true,
          disabled: page.busy || uncertain || !edits.size,
          spinning: page.loading,
        })}
      </div>
    </form>`
  }

  function fieldView(field: PluginConfigField) {
    const { type = '', editable, required, sensitive } = field
    // Only records the text; nothing is sent before the form is submitted.
    const change = page.act((text: string) => edits.set(field.name, text))
    // Secrets are left out because an empty one means that the stored value is kept, not cleared.
    const clearable = editable && !required && !sensitive && type !== 'number' && type !== 'boolean'
    const clear = {
      title: '置空此项',
      small: true,
      disabled: page.loading || page.busy,
      click: () => change(''),
    }
    const state = dotted(
      field.configured ? '已配置' : '未配置',
      sensitive && '敏感项',
      !editable && '请在服务器编辑',
      ['file', 'directory'].includes(type) && '远端路径',
    )
    return html`<div class="plugin-option" data-option=${field.name}>
      ${inputView(field, shownText(field), page.loading || !editable, change)}
      <div class="settings-line">
        ${note(state)}${clearable ? iconButton({ icon: 'x', ...clear }) : nothing}
      </div>
      ${note(field.description)}
    </div>`
  }
}

/**
 * The order of the cases decides: switch, then choices, then a plain input. A secret passes by the
 * first two whatever its type and ends as a password field. A boolean or number that takes
 * multiple values is edited as text, unless it has choices.
 */
function inputView(
  field: PluginConfigField,
  value: string,
  disabled: boolean,
  change: (text: string) => void,
) {
  const label = dotted(field.label || field.name, field.required && '必填')
  const single = (type: string) => !field.sensitive && field.type === type && !field.multiple
  const choices = field.sensitive ? [] : listOf(field.choices)
  if (single('boolean')) {
    // Upper and lower case are alike: 'TRUE' and 'Yes' are on, while an empty or unknown text is
    // off.
    const on = ['true', '1', 'yes', 'on'].includes(value.toLowerCase())
    return switchField({ label, value: on, disabled, change: on => change(String(on)) })
  }
  if (choices.length) {
    // The empty value stands first, so that a choice can be taken back.
    const options = [{ value: '', text: '未设置' }, ...choices.map(value => ({ value, text: value }))]
    return choiceField({ label, value, options, prompt: value, disabled, change })
  }
  const number = single('number')
  // Serves as flag and placeholder at once: false for an ordinary field, otherwise one of two
  // texts, neither of them empty.
  const secret = field.sensitive && (field.configured ? '已设置，留空保留' : '尚未设置')
  // `live` compares with what the input holds now, not with what was last rendered. Without it, a
  // value that renders the same as before would not replace what was typed in between.
  return html`<label class="field">${label}
    <input class="mono" type=${secret ? 'password' : number ? 'number' : 'text'} .value=${live(value)}
      step=${number ? 'any' : nothing} min=${field.min ?? nothing} max=${field.max ?? nothing}
      placeholder=${secret || nothing} autocomplete=${secret ? 'new-password' : 'off'} autocapitalize="off"
      spellcheck="false" ?disabled=${disabled} @input=${(event: Event) => change(typed(event))}>
  </label>`
}
