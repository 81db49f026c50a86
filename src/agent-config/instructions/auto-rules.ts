import { html, nothing } from 'lit-html'
import { disclosure } from '../../shell/frame/disclosure'
import { inlineConfirm, note } from '../../shell/frame/parts'
import { repeatableSave } from '../../shell/sync/repeatable'
import { openConfigPage } from '../config-page'
import { action, codeField, jsonText, parseJson, unread } from '../config-views'
import { reconnectBlock } from '../reconnect'
import type { AutoRulesState } from './records'

const reach =
  '服务器用户级配置，影响此用户的所有 Claude 项目。保存后需重连加载；其他已运行会话需分别重连。受管策略仍由原生 CLI 决定。'
const format =
  'allow：允许；soft_deny：可由用户意图解除的阻止；hard_deny：不可由用户意图解除的阻止；environment：环境说明。' +
  '省略或空数组沿用默认，非空数组替换默认；"$defaults" 在该位置保留默认项。'
const resetQuestion =
  '移除此用户的整个 autoMode 配置（含旧版 deny 和其他 autoMode 选项），恢复原生默认？其他设置不变，受管策略仍然生效。'
const keptNotice = '你的编辑仍保留，保存会替换服务器上现有的规则。'

/** The rules by which Claude Code approves by itself, for all projects of the host's user. */
export function claudeAutoRules(back: () => void): void {
  let data: AutoRulesState | undefined
  let text = ''
  /** The text that the host has, as far as is known. */
  let held = ''
  /** The editor holds an edit that was begun before the last read. */
  let kept = false
  let resetting = false

  const page = openConfigPage('claude-auto-rules', '自动审批规则', {
    toolbar: () => ({
      back: { title: '返回会话设置', click: back },
      refresh: { title: '重新读取规则', click: () => load() },
    }),
    content: () => (data ? rulesView(data) : unread(page.loading, '正在读取原生规则…')),
  })
  const reconnect = reconnectBlock(page, '重连会话', '正在重连，自动审批规则将在启动时加载')
  /** Without rules it resets them. */
  const change = repeatableSave(
    (config: unknown, revision: string) =>
      page.ask<{ revision: string }>(config === undefined ? 'auto-rules-reset' : 'auto-rules-save', {
        revision,
        config,
      }),
    async () => {
      const now = await page.ask<AutoRulesState>('auto-rules')
      const is = (config: unknown) =>
        jsonText(config) === jsonText(now.config) && (config !== undefined || !now.legacyRules)
      return [{ is, base: now.revision, reply: now }]
    },
  )
  load()

  /** The host asks for this when it refuses an old revision, so it must not cost what has been typed. */
  function load(notice = ''): void {
    page.notice = notice
    void page.load(async () => {
      const fresh = await page.ask<AutoRulesState>('auto-rules')
      kept = text !== held // also what was typed after a first try
      held = jsonText(fresh.config)
      if (kept) page.notice = keptNotice
      else text = held
      data = fresh
      resetting = false
    })
  }

  /** It ends in a fresh read, so that the editor and the merged rules are of one revision. */
  async function send(state: AutoRulesState, operation: 'save' | 'reset'): Promise<void> {
    page.notice = ''
    await page.write(async () => {
      const config = operation === 'save' ? parseJson(text, '规则不是有效的 JSON，编辑内容已保留') : undefined
      const { revision } = await change(config, state.revision)
      data = { ...state, revision }
      held = text
      kept = resetting = false
    })
    if (data !== state) load('已保存，重连会话后加载。')
  }

  function rulesView(state: AutoRulesState) {
    const { legacyRules: legacy } = state
    const rules = (summary: string, value: unknown) =>
      disclosure({ summary, content: () => html`<pre>${jsonText(value)}</pre>` })
    return html`
      ${note(reach)}
      ${codeField({
        id: 'auto-rules',
        label: '自定义规则 · JSON',
        rows: 10,
        value: text,
        disabled: page.writing,
        change: typed => (text = typed),
      })}
      ${kept ? rules('服务器上现有的规则', state.config) : nothing}
      ${note(format)}
      ${note(legacy && `另有 ${legacy} 条旧版 deny 配置，保存时保留，恢复默认时移除；是否生效以原生实际规则为准。`)}
      <div>${rules('原生合并后的实际规则', state.effective)}${rules('原生默认规则', state.defaults)}</div>
      ${reconnect.view()}
      ${buttonsView(state)}`
  }

  function buttonsView(state: AutoRulesState) {
    const disabled = page.loading || page.busy
    const ask = (open: boolean) => page.act(() => (resetting = open))
    if (resetting) {
      return inlineConfirm(
        resetQuestion,
        { title: '取消', label: '取消恢复默认', disabled: page.loading, click: ask(false) },
        { title: '确认恢复原生默认', icon: 'rotate-ccw', disabled, click: () => send(state, 'reset') },
        { worded: true },
      )
    }
    const save = () => send(state, 'save')
    return html`<div class="dialog-actions config-buttons">
      ${action('恢复原生默认', { icon: 'rotate-ccw', danger: true, disabled, click: ask(true) })}
      ${action('保存自动审批规则', { icon: 'check', primary: true, disabled, click: save })}
    </div>`
  }
}
