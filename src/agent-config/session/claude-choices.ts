import { listOf } from '../../shell/border'
import type { ChoiceOption } from '../../shell/frame/option-picker'
import type { ClaudeModel, ClaudeModelCatalog, OutputStyleCatalog } from './records'

// What the settings of a Claude Code session offer and say, given what the host has told so far.

/** The values of the form. They wait here while a linked page is open. */
export interface ClaudeForm {
  /** Empty for the agent's default, like `effort`. */
  model: string
  effort: string
  permission: string
  mode: string
  suggestions: boolean
  style?: string
}

const idOf = (entry: ClaudeModel) => entry.value || entry.model || ''

/** The value of the model choice that stands for a name. */
export const modelId = (name: string) => name.trim() || 'default'

export function modelOptions(catalog: ClaudeModelCatalog | undefined): ChoiceOption[] {
  if (!catalog) return [{ value: '', text: '手动输入模型…' }]
  const named = listOf(catalog.data).filter(entry => idOf(entry) && idOf(entry) !== 'default')
  return [
    { value: '', text: '手动填写模型' },
    { value: 'default', text: catalog.defaultModel ? `原生默认 · ${catalog.defaultModel}` : '原生默认模型' },
    ...named.map(entry => {
      const [value, name] = [idOf(entry), entry.displayName]
      return { value, text: name && name !== value ? `${name} · ${value}` : value }
    }),
  ]
}

export function catalogStatus({ source, defaultModel, warning }: ClaudeModelCatalog): string {
  const sources = {
    native: '原生模型',
    provider: '供应商模型',
    configured: '已配置模型',
    unavailable: '模型列表不可用',
  }
  const origin = sources[source ?? 'native'] ?? sources.native
  return [origin, defaultModel && `原生当前：${defaultModel}`, warning].filter(Boolean).join(' · ')
}

const effortLevels = ['low', 'medium', 'high', 'xhigh', 'max']

/** Only the agent's own list knows what a model can do. */
export function allowedEfforts(catalog: ClaudeModelCatalog | undefined, model: string): string[] {
  const entry = listOf(catalog?.data).find(entry => idOf(entry) === modelId(model))
  if (!entry || (catalog?.source ?? 'native') !== 'native') return effortLevels
  return entry.supportedEffortLevels ?? (entry.supportsEffort ? effortLevels : [])
}

export function effortOptions(allowed: string[]): ChoiceOption[] {
  const levels = effortLevels.map(value => ({ value, text: value, disabled: !allowed.includes(value) }))
  return [{ value: '', text: '自动' }, ...levels]
}

/** Why approvals can't be skipped; empty where they can. */
export function bypassObstacle(catalog: ClaudeModelCatalog): string {
  if (listOf(catalog.permissionModes).includes('bypassPermissions')) return ''
  return (
    catalog.permissionModeReasons?.bypassPermissions || '远端未提供 Bypass 支持，请更新连接服务并刷新检查'
  )
}

/** A session that is in the automatic mode keeps it, whatever the host offers. */
export function permissionOptions(
  catalog: ClaudeModelCatalog | undefined,
  usesAuto: boolean,
): ChoiceOption[] {
  const obstacle = catalog ? bypassObstacle(catalog) : '正在检查远端支持情况'
  const auto = usesAuto || listOf(catalog?.permissionModes).includes('auto')
  return [
    { value: 'default', text: '默认审批' },
    { value: 'acceptEdits', text: '自动接受编辑' },
    { value: 'dontAsk', text: '禁止询问 · 未授权操作拒绝' },
    ...(auto ? [{ value: 'auto', text: '自动审批 · 原生分类器' }] : []),
    {
      value: 'bypassPermissions',
      text: 'Bypass · 完全跳过审批',
      description: obstacle || '跳过工具审批，由 Claude 原生执行',
      disabled: obstacle !== '',
    },
  ]
}

export function autoModeNote(form: ClaudeForm, savedModel: string, catalog?: ClaudeModelCatalog): string {
  const { status, reason } = catalog?.autoPermission ?? {}
  if (form.permission !== 'auto') return ''
  if (form.mode === 'plan') return '计划期间继续使用原生计划模式，返回执行时校验自动审批。'
  if (form.model.trim() !== savedModel) return '更换模型后，Claude 将重新校验自动审批是否可用。'
  if (reason) return reason
  return status === 'accepted'
    ? '原生已接受自动审批模式，操作仍由 Claude 权限规则和分类器判断。'
    : '启用时由 Claude 校验可用性，操作由原生权限规则和分类器判断。'
}

export type OutputStyles = Required<OutputStyleCatalog>

/** A catalogue that can be chosen from, or nothing. */
export function outputStyles({ current, available }: OutputStyleCatalog = {}): OutputStyles | undefined {
  const names = listOf(available).filter(name => typeof name === 'string')
  return current && names.length ? { current, available: names } : undefined
}

export function styleOptions({ available }: OutputStyles, chosen: string): ChoiceOption[] {
  const options = available.map(value => ({ value, text: value === 'default' ? '默认' : value }))
  if (available.includes(chosen)) return options
  return [...options, { value: chosen, text: `${chosen} · 目录中不可用`, disabled: true }]
}
