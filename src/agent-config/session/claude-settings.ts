/*
 * Builds the settings dialog of the open Claude Code session and saves its form. Three sources
 * meet in it: the saved settings from the store, the user's draft in `edited`, and the host's
 * catalogue of models, modes and styles. `fitted` joins them into the form that is drawn and sent,
 * and changes to any of them end in `draw`. Linked pages replace the dialog, so `back` opens it
 * anew with the draft and the catalogue. Requests are bound to the session id taken at the start,
 * not to whichever session is current later.
 */
import { html, nothing } from 'lit-html'
import { isBusy } from '../../conversation/messages/conversation-rows'
import { listen } from '../../runtime/news'
import { errorText } from '../../shell/errors'
import { closeForGood, openPage } from '../../shell/frame/dialog'
import { choiceField, optionsOf, switchField, textField } from '../../shell/frame/fields'
import { type IconName, icon } from '../../shell/frame/icons'
import { pageLoad } from '../../shell/frame/loads'
import { toast } from '../../shell/frame/notices'
import { choice } from '../../shell/frame/option-picker'
import { failureBanner, iconButton } from '../../shell/frame/parts'
import { store } from '../../shell/store'
import { type EditedForm, editedForm } from '../../shell/sync/edited-form'
import { readSession, refreshSessions } from '../../shell/sync/sessions'
import type { ConfigSubmitResult, SessionState } from '../../shell/types'
import { askSession } from '../config-page'
import { action, fieldNote } from '../config-views'
import { effectiveSessionSettings, settingsSubmissionNotice } from '../effective-settings'
import { claudeAutoRules } from '../instructions/auto-rules'
import { showClaudeHooks } from '../instructions/claude-hooks'
import { showClaudeMemory } from '../instructions/claude-memory'
import { showClaudePlugins } from '../plugins/plugins'
import { offerReconnect } from '../reconnect'
import { showClaudeDiagnostics } from '../reports/claude-diagnostics'
import { showClaudeDiff } from '../reports/claude-diff'
import { showClaudeExport } from '../reports/claude-export'
import {
  allowedEfforts,
  autoModeNote,
  bypassObstacle,
  type ClaudeForm,
  catalogStatus,
  effortOptions,
  modelId,
  modelOptions,
  type OutputStyles,
  outputStyles,
  permissionOptions,
  styleOptions,
} from './claude-choices'
import { keepSavedSettings, showPendingSettingsNotice } from './pending-settings'
import type { ClaudeModelCatalog, OutputStyleCatalog } from './records'

/** Each page is given its way back, which brings the unsaved form with it. */
const links: [IconName, string, (back: () => void) => void][] = [
  ['shield', '原生状态与权限', showClaudeDiagnostics],
  ['list-filter', '自动审批规则', claudeAutoRules],
  ['brain', '记忆与指令', showClaudeMemory],
  ['file-diff', '工作区改动', showClaudeDiff],
  ['download', '导出会话', showClaudeExport],
  ['webhook', 'Hook 配置', showClaudeHooks],
  ['puzzle', '插件管理', showClaudePlugins],
]

/**
 * The settings of the open Claude Code session. A draft counts only for the session that it was made in.
 * On the way back from a linked page the `known` catalogue serves until it is read again: nothing jumps, and
 * a save in that time leaves out none of the draft.
 */
export function claudeSessionSettings(
  draft?: { id: string; edited: EditedForm<ClaudeForm> },
  known?: ClaudeModelCatalog,
): void {
  // The last session object seen; `hear` compares it with the store's to notice a change.
  let session = store.current
  if (!session) return
  const sid = session.id
  const page = openPage('claude-settings', '会话设置 · Claude Code', { session: sid })
  let saved = formOf(session)
  // A draft made in another session is dropped, and a new form starts from the saved settings.
  const edited =
    draft?.id === sid
      ? draft.edited
      : editedForm(saved, async () => formOf(await readSession(sid)), [['model', 'effort']])
  // A returning draft has missed what changed while the linked page was open, so it is told the
  // saved values again.
  edited.hear(saved)
  /** The model choice: empty while the name is typed by hand. */
  let listedModel = ''
  let styles: OutputStyles | undefined
  let styleError = ''
  /** The styles are read again, or the form is saved: one waits for the other. */
  let working: 'styles' | 'save' | undefined

  const read = () => page.reply(askSession<ClaudeModelCatalog>(sid, 'models', { provider_catalog: true }))
  // `fitForm` hands its reply through, which lets it sit in this chain and adjust the model choice
  // and the styles before the catalogue is stored.
  const catalog = pageLoad(page.signal, () => read().then(fitForm), draw)
  if (known) catalog.set(fitForm(known))
  void catalog.reload()
  showPendingSettingsNotice(page.part('pending-settings'), page, { sid, pending: session.pending_config })
  listen('header', page.signal, hear)

  /** Another device, or the agent, may have changed the settings. */
  function hear(): void {
    // The same object means that the news was not about this session's state.
    if (!store.current || store.current === session) return
    session = store.current
    saved = formOf(session)
    const { model } = edited.values
    edited.hear(saved)
    // Refitted only when the model itself has changed. Otherwise any news would undo a choice to
    // type the name by hand, as soon as the list knows that name.
    if (catalog.value && edited.values.model !== model) fitForm(catalog.value)
    draw()
  }

  /** With the effort that its model has, and the style of its project. */
  function fitted(values = edited.values): ClaudeForm {
    // Derived afresh at each call and not written to the draft, so a style that was merely filled
    // in doesn't pass for the user's choice.
    return withAllowedEffort({ ...values, style: values.style || styles?.current }, catalog.value)
  }

  // Makes the model choice follow the form: an empty model selects `default`, a listed name
  // selects itself, and an unlisted one leaves the choice empty, which shows the name field.
  function fitForm(reply: ClaudeModelCatalog): ClaudeModelCatalog {
    const model = modelId(edited.values.model)
    const listed = modelOptions(reply).some(({ value }) => value === model)
    // Selecting a listed name removes the text field, which would take the focus from someone
    // still typing in it.
    const typing = document.activeElement?.id === 'claude-model-name'
    listedModel = listed && !typing ? model : ''
    // A reply without a usable style list leaves the earlier one in place.
    styles = outputStyles(reply.outputStyles) ?? styles
    return reply
  }

  // Reads the styles alone, without the models. While it runs the save button is disabled, because
  // a save compares the chosen style with `styles.current`.
  async function refreshStyles(): Promise<void> {
    working = 'styles'
    styleError = ''
    draw()
    try {
      const fresh = outputStyles(
        await page.reply(askSession<OutputStyleCatalog>(sid, 'native-output-styles')),
      )
      if (!fresh) throw new Error('未收到原生输出风格目录')
      // Has to run before `styles` is replaced. A form still on the old current style moves to the
      // new one; if it kept the old, the next save would send that as a change. A style that the
      // user picked differently stays.
      if (edited.values.style === styles?.current) edited.hear({ ...edited.values, style: fresh.current })
      styles = fresh
    } catch (error) {
      // The old styles remain usable, and the message appears under the field.
      styleError = errorText(error)
    }
    working = undefined
    draw()
  }

  function change(values: Partial<ClaudeForm>): void {
    // The effort is worked out from the merged values, so a new model and its effort enter
    // together. With `max` chosen, moving to a model that has only `low` empties the effort.
    edited.enter({ ...values, effort: fitted({ ...edited.values, ...values }).effort })
    draw()
  }

  function chooseModel(id: string): void {
    listedModel = id
    // `default` is stored as an empty model. Choosing to type by hand changes no value: the
    // present name stays in the field as a start, and the call serves to redraw.
    change(id ? { model: id === 'default' ? '' : id } : {})
  }

  async function save(): Promise<ConfigSubmitResult> {
    working = 'save'
    draw()
    try {
      const result = await edited.save(async values => {
        // Fitted again, since these are the values that the form hands over for saving, not
        // necessarily those last drawn.
        const { model, effort, permission, mode, suggestions, style } = fitted(values)
        // An undefined field is left out of the request. Suggestions go only if the catalogue
        // offers them, and a style only if it differs from the current one, so a save without a
        // catalogue can't overwrite either.
        const result = await askSession<ConfigSubmitResult>(sid, 'config', {
          model: model.trim(),
          effort,
          permission_mode: permission,
          mode,
          prompt_suggestions: catalog.value?.promptSuggestions ? suggestions : undefined,
          output_style: styles && style !== styles.current ? style : undefined,
        })
        // Reached only if the request succeeded. The saved style is now the current one, and a
        // second save doesn't send it again.
        if (styles && style) styles = { ...styles, current: style }
        return result
      })
      keepSavedSettings(sid, result.pendingConfig)
      refreshSessions().catch(() => {}) // the lists are read again before long
      return result
    } finally {
      // Runs after a failure as well, which frees the style refresh for use again.
      working = undefined
      draw()
    }
  }

  function afterSave(result: ConfigSubmitResult): void {
    // A change that needs a reconnect leads on to that offer, so the dialog is not closed and no
    // toast is shown.
    if (result.reloadRequired) {
      offerReconnect(sid)
      return
    }
    closeForGood()
    toast(settingsSubmissionNotice(result))
  }

  function back(): void {
    // `styles` may be newer than the catalogue, after a refresh or a save, and therefore overrides
    // the catalogue's own. Without a catalogue nothing is passed on, and the dialog waits for its
    // first read.
    claudeSessionSettings({ id: sid, edited }, catalog.value && { ...catalog.value, outputStyles: styles })
  }

  function draw(): void {
    // Fitted once for the whole drawing, so that the fields agree on one model, effort and style.
    const form = fitted()
    page.draw(html`
      <div id="pending-settings"></div>
      <section class="sheet settings-fields">${modelFields(form)}</section>
      <section class="sheet settings-fields">
        ${permissionField(form)}
        ${styles ? styleField(form, styles) : nothing}
        ${choiceField({
          id: 'claude-mode',
          label: '协作模式',
          value: form.mode,
          options: optionsOf({ default: '执行', plan: '计划' }),
          change: mode => change({ mode }),
        })}
        ${suggestionsField(form)}
      </section>
      <nav class="sheet" aria-label="Claude 原生能力">
        ${links.map(
          ([symbol, text, open]) => html`<button class="row" type="button" @click=${() => open(back)}>
            ${icon(symbol)}<span>${text}</span>${icon('chevron-right')}
          </button>`,
        )}
      </nav>
      <div class="dialog-actions settings-save">
        ${action('保存', {
          icon: 'check',
          primary: true,
          disabled: working === 'styles',
          click: event => page.save(event, save, afterSave),
        })}
      </div>`)
  }

  function modelFields(form: ClaudeForm) {
    const { value, loading, error } = catalog
    // Empty if there is neither a read under way nor a catalogue. After an error the whole line is
    // hidden, as the banner has its own retry.
    const status = loading ? '正在读取模型…' : value && catalogStatus(value)
    const name = textField({
      id: 'claude-model-name',
      label: '模型名称',
      value: form.model,
      placeholder: '默认模型',
      maxLength: 160,
      // Leaves `listedModel` empty, so the field stays in place even when the typed name matches a
      // listed model.
      change: model => change({ model }),
    })
    const options = modelOptions(value)
    const refresh = { spinning: loading, click: catalog.reload }
    return html`
      ${choiceField({ id: 'claude-model', label: '模型', value: listedModel, options, change: chooseModel })}
      ${listedModel ? nothing : name}
      ${failureBanner(error, catalog.reload)}
      <div class="settings-line" ?hidden=${Boolean(error)}>
        <p class="field-note" role="status">${status}</p>
        ${iconButton({ icon: 'refresh-cw', title: '刷新供应商模型', small: true, ...refresh })}
      </div>
      ${choiceField({
        id: 'claude-effort',
        label: '推理强度',
        value: form.effort,
        options: effortOptions(allowedEfforts(value, form.model)),
        change: effort => change({ effort }),
      })}`
  }

  // The automatic mode is offered if either the saved settings or the form uses it. Someone who
  // tries another mode can thus return to it before saving, even if the catalogue doesn't list it.
  function permissionField(form: ClaudeForm) {
    const { value, error } = catalog
    const bypass = value ? bypassObstacle(value) : 'Bypass：正在检查远端支持情况'
    return choiceField(
      {
        id: 'claude-permission',
        label: '权限模式',
        value: form.permission,
        options: permissionOptions(value, [saved.permission, form.permission].includes('auto')),
        change: permission => change({ permission }),
      },
      [
        fieldNote(error ? '未能确认 Bypass 是否可用，请刷新重试' : bypass),
        fieldNote(autoModeNote(form, saved.model, value)),
      ],
    )
  }

  // A style that has left the catalogue is still shown, as a disabled option with a note, and is
  // not silently exchanged for another. Refreshing is blocked during a save and while the session
  // is busy.
  function styleField(form: ClaudeForm, styles: OutputStyles) {
    const [label, value] = ['项目输出风格', form.style ?? styles.current]
    const gone = !styles.available.includes(value) && '所选风格已不在原生目录中，请选择其他风格。'
    const options = styleOptions(styles, value)
    return html`<div class="field">
      <div class="settings-line">
        <span>${label}</span>
        ${iconButton({
          icon: 'refresh-cw',
          title: '刷新输出风格目录',
          small: true,
          spinning: working === 'styles',
          disabled: working === 'save' || isBusy(store.current?.status),
          click: refreshStyles,
        })}
      </div>
      ${choice({ id: 'claude-style', label, value, options, change: style => change({ style }) })}
      ${fieldNote(working !== 'styles' && (styleError || gone))}
    </div>`
  }

  function suggestionsField({ suggestions }: ClaudeForm) {
    // Undefined until the catalogue has come, which disables the switch; `save` leaves the value
    // out under the same condition.
    const offered = catalog.value?.promptSuggestions
    return html`<div>
      ${switchField({
        id: 'claude-suggestions',
        label: '原生输入建议',
        value: suggestions,
        disabled: !offered,
        change: suggestions => change({ suggestions }),
      })}
      ${fieldNote(
        offered?.reloadRequired
          ? '输入建议设置已保存，重新连接会话后生效。'
          : '默认关闭；开启后可能产生额外模型用量，更改后需重新连接会话。',
      )}
    </div>`
  }
}

/**
 * Turns the session's effective settings into form values, with a fallback for what the form can't
 * show: any mode other than `plan` becomes `default`.
 */
function formOf(session: SessionState): ClaudeForm {
  const state = effectiveSessionSettings(session)
  // Used here just as the list of known modes. Passing `true` includes `auto`, and a disabled
  // bypass option is still found, so both survive. An unknown mode falls back to `default`.
  const permission = permissionOptions(undefined, true).find(
    ({ value }) => value === state.claude_permission_mode,
  )
  // With no catalogue at hand the effort is checked against the five general levels: `high` stays,
  // an unknown `ultra` becomes empty.
  return withAllowedEffort({
    model: state.model ?? '',
    effort: state.effort ?? '',
    permission: permission?.value ?? 'default',
    mode: state.collaboration_mode === 'plan' ? 'plan' : 'default',
    suggestions: Boolean(state.claude_prompt_suggestions),
    style: state.output_style,
  })
}

function withAllowedEffort(form: ClaudeForm, catalog?: ClaudeModelCatalog): ClaudeForm {
  // An empty effort is in no list and simply stays empty, in a copy. An allowed one returns the
  // same form object.
  return allowedEfforts(catalog, form.model).includes(form.effort) ? form : { ...form, effort: '' }
}
