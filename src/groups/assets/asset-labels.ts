/*
 * Turns the raw fields of an asset into the words its row shows: the period it belongs to, where
 * it came from and how large it is.
 */
import { stateLabel } from '../labels'
import type { GroupAsset } from '../types'

/** The heading under which an asset stands, by the device's calendar. */
export function groupAssetPeriod(created: number | undefined, now = new Date()): string {
  const time = new Date(Number(created) * 1_000)
  if (Number.isNaN(time.getTime())) return '时间未知'
  const periods = [
    [0, '今天'],
    [1, '昨天'],
    [6, '近 7 天'],
    [29, '近 30 天'],
  ] as const
  // The spans run from narrow to wide, so the first match is the closest. On 10 March an asset
  // from 4 March at 00:00 is within six days, while one a second earlier gets the 30-day heading.
  const period = periods.find(
    ([days]) => time >= new Date(now.getFullYear(), now.getMonth(), now.getDate() - days),
  )
  return period?.[1] ?? `${time.getFullYear()} 年 ${time.getMonth() + 1} 月`
}

export function groupAssetSource({ source_name, sender, source_agent, source_kind }: GroupAsset): string {
  return [
    source_name || (sender === 'user' ? '你' : '成员（来源未记录）'),
    stateLabel({ codex: 'Codex', claude: 'Claude Code' }, source_agent, ''),
    stateLabel({ file: '项目文件', document: '提交文档' }, source_kind, '历史资产'),
  ]
    .filter(Boolean)
    .join(' · ')
}

export function assetSize(bytes = 0): string {
  // Kilobytes are rounded up: 1,025 bytes reads as 2 KB.
  if (bytes < 2 ** 10) return `${bytes} B`
  return bytes < 2 ** 20 ? `${Math.ceil(bytes / 2 ** 10)} KB` : `${(bytes / 2 ** 20).toFixed(1)} MB`
}
