/*
 * Draws the forms for the Codex defaults and the tmux settings of a host, and sends what they
 * hold. Both rest on the environment brought by 'detect' and show no fields until it is there. A
 * form is built from defaults, then the host's values, then the draft, and the same function
 * builds it again at the moment of sending. A save therefore reads first and carries over what
 * other devices changed in fields not edited here.
 */
import { html } from 'lit-html'
import type { CodexDefaults } from '../../../shell/bridge'
import { choiceField, optionsOf, switchField, textField } from '../../../shell/frame/fields'
import type { ChoiceOption } from '../../../shell/frame/option-picker'
import { commandButton } from '../../../shell/frame/parts'
import { draftFields, missingReport, refreshButton, section, submitted } from '../parts'
import { runRemoteSetup, saveDraft } from '../remote-setup'
import type { ServerWorkspace } from '../state'

const efforts = ['low', 'medium', 'high', 'xhigh', 'max', 'ultra'].map(value => ({ value, text: value }))
const permissions = optionsOf({
  'read-only': '只读',
  'workspace-write': '项目可写',
  'danger-full-access': 'Bypass · 完全访问',
})
const prefixes = optionsOf({ 'C-b': 'Ctrl+B', 'C-a': 'Ctrl+A' })
const historyRange = { min: 1_000, max: 200_000, step: 1_000 }

/**
 * A value outside the list falls back to the first entry, so the order of the lists matters: an
 * unknown effort becomes 'low' and an unknown permission 'read-only'.
 */
const among = (options: ChoiceOption[], wanted: string) =>
  options.some(({ value }) => value === wanted) ? wanted : options[0]!.value

/** The defaults with which Codex begins a session on the host. */
export function codexView(state: ServerWorkspace) {
  if (!state.environment) return unreadView(state, 'Codex')
  const field = draftFields(state, 'codexDraft', codexForm(state, state.codexDraft))
  // Builds the form from the entered fields and the state as it is now, not from the values drawn
  // above. With atlas-7 newly set on the host and only the effort edited, atlas-7 is what gets
  // sent.
  const send = (entered: ServerWorkspace['codexDraft']) => {
    const { model, model_reasoning_effort: effort, sandbox_mode: permission } = codexForm(state, entered)
    return runRemoteSetup(state, 'configure-codex', { model, effort, permission })
  }
  const save = () => saveDraft(state, 'codexDraft', 'detect', send)
  return html`<form class="workspace-form" @submit=${submitted(save)}>
    ${textField({ id: 'codex-model', label: '默认模型', placeholder: '默认模型', maxLength: 160, ...field('model') })}
    ${choiceField({
      id: 'codex-effort',
      label: '推理强度',
      options: efforts,
      ...field('model_reasoning_effort'),
    })}
    ${choiceField({ id: 'codex-permission', label: '权限', options: permissions, ...field('sandbox_mode') })}
    ${saveButton('保存 Codex 参数', state)}
  </form>`
}

/**
 * An empty effort or permission counts as unset, hence || and not a default in the destructuring.
 * What was entered is spread last and wins over the host's value.
 */
function codexForm({ environment }: ServerWorkspace, entered?: CodexDefaults): Required<CodexDefaults> {
  const { model = '', model_reasoning_effort, sandbox_mode } = environment?.codex ?? {}
  return {
    model,
    model_reasoning_effort: among(efforts, model_reasoning_effort || 'medium'),
    sandbox_mode: among(permissions, sandbox_mode || 'workspace-write'),
    ...entered,
  }
}

export function tmuxView(state: ServerWorkspace) {
  if (!state.environment) return unreadView(state, 'tmux')
  const field = draftFields(state, 'tmuxDraft', tmuxForm(state, state.tmuxDraft))
  const send = (entered: ServerWorkspace['tmuxDraft']) => {
    const form = tmuxForm(state, entered)
    // The text field keeps the line count as a string, so '5000' becomes the number 5000 only
    // here.
    return runRemoteSetup(state, 'configure-tmux', { ...form, history: Number(form.history) })
  }
  const save = () => saveDraft(state, 'tmuxDraft', 'detect', send)
  return html`<form class="workspace-form" @submit=${submitted(save)}>
    <div>
      ${switchField({ id: 'tmux-mouse', label: '鼠标与触摸滚动', ...field('mouse') })}
      ${switchField({ id: 'tmux-status', label: '状态栏', ...field('status') })}
    </div>
    <div class="field-pair">
      ${textField({
        id: 'tmux-history',
        label: '历史行数',
        range: historyRange,
        required: true,
        ...field('history'),
      })}
      ${choiceField({ id: 'tmux-prefix', label: '前缀', options: prefixes, ...field('prefix') })}
    </div>
    ${saveButton('保存 tmux 参数', state)}
  </form>`
}

/** What the host's own file leaves open begins with what suits a phone. */
function tmuxForm({ environment }: ServerWorkspace, entered: ServerWorkspace['tmuxDraft']) {
  const { history = 10_000, mouse = true, status = true, prefix = 'C-b' } = environment?.tmux ?? {}
  // With 70,000 lines on the host and a draft of status: false, this gives '70000' and false.
  // Defaults fill only fields the host leaves undefined, so a mouse setting of false is kept.
  return { history: `${history}`, mouse, status, prefix, ...entered }
}

/** A form that began without the host's settings would save ours over them. */
function unreadView(state: ServerWorkspace, name: string) {
  const report = missingReport(state.busy, '正在读取配置…', '尚未读取配置')
  // Asks the host on each tap, even where readEnvironment would be content with a reading it
  // already has.
  const read = () => runRemoteSetup(state, 'detect', {})
  return section(name, report, refreshButton('重新读取配置', state.busy, read))
}

/**
 * Only the button is locked during a run. The fields stay open, and what is changed in them
 * meanwhile waits for the next save.
 */
function saveButton(text: string, { busy }: ServerWorkspace) {
  return commandButton({ text, icon: 'check', primary: true, disabled: busy })
}
