import type { GroupRound, GroupSettings } from '../types'

// A group's settings between the host and the fields. Each is offered and sent only where the host has it.

export type SettingsForm = Record<keyof GroupSettings, string>

/** The largest value of each number. */
export const maxima = {
  max_depth: 32,
  max_dispatches: 512,
  asset_count_limit: 10_000,
  asset_total_mb: 16_384,
  asset_file_mb: 200,
}

const limits = ['max_depth', 'max_dispatches'] as const
const quotas = ['asset_count_limit', 'asset_total_mb', 'asset_file_mb'] as const

/** A limit means that there is one. */
export const relayLimits: (keyof SettingsForm)[][] = limits.map(name => ['unlimited', name])

export function supportOf(group: GroupSettings) {
  return {
    delay: Number.isInteger(group.wake_attention_seconds),
    unlimited: 'unlimited' in group,
    limits: limits.every(name => Number.isInteger(group[name])),
    quotas: Number.isInteger(group.asset_count_limit),
  }
}

export function settingsForm(group: GroupSettings): SettingsForm {
  const limit = (value?: number) => (supportOf(group).limits ? String(value) : '')
  return {
    name: group.name,
    paused: String(Boolean(group.paused)),
    muted: String(Boolean(group.muted)),
    unlimited: String(Boolean(group.unlimited)),
    wake_attention_seconds: String(group.wake_attention_seconds ?? ''),
    max_depth: limit(group.max_depth),
    max_dispatches: limit(group.max_dispatches),
    asset_count_limit: String(group.asset_count_limit ?? ''),
    asset_total_mb: String(group.asset_total_mb ?? 1_024),
    asset_file_mb: String(group.asset_file_mb ?? 64),
  }
}

/** What a save sends. Throws the user's words for a field that can't be sent. */
export function settingsBody(form: SettingsForm, group: GroupSettings): GroupSettings {
  const support = supportOf(group)
  const name = form.name.trim()
  if (!name) throw new Error('请输入群名称')
  const unlimited = support.unlimited && form.unlimited === 'true'

  const numbers = (names: readonly (keyof typeof maxima)[], complaint: (max: number) => string) => {
    const wrong = names.find(field => {
      const value = Number(form[field])
      return !Number.isInteger(value) || value < 1 || value > maxima[field]
    })
    if (wrong) throw new Error(complaint(maxima[wrong]))
    return Object.fromEntries(names.map(field => [field, Number(form[field])]))
  }
  const relays =
    support.limits &&
    !unlimited &&
    numbers(limits, () => '转派层数需为 1–32 的整数，转派次数需为 1–512 的整数')
  return {
    ...(support.quotas && numbers(quotas, max => `公共资产设置须为 1–${max} 的整数`)),
    ...(support.delay && { wake_attention_seconds: Number(form.wake_attention_seconds) }),
    name,
    paused: form.paused === 'true',
    muted: form.muted === 'true',
    ...(support.unlimited && { unlimited }),
    ...relays,
  }
}

/** Whether the host has all that was sent. An older one may accept a field and drop it. */
export function isEchoed(sent: GroupSettings, echo: GroupSettings): boolean {
  return (Object.keys(sent) as (keyof GroupSettings)[]).every(
    field => sent[field] === (typeof sent[field] === 'boolean' ? Boolean(echo[field]) : echo[field]),
  )
}

/** How much of the limits a round has used. */
export function roundUse({ used = 0, depth = 0 }: GroupRound, group: GroupSettings): string {
  const { unlimited, max_dispatches = 0, max_depth = 0 } = group
  if (unlimited) return `已转派 ${used} / 不限 次 · 最深 ${depth} / 不限 层 · 无限制`
  const reached = used >= max_dispatches ? ' · 次数已达限' : depth >= max_depth ? ' · 最深链路已达限' : ''
  return `已转派 ${used} / ${max_dispatches} 次 · 最深 ${depth} / ${max_depth} 层${reached}`
}
