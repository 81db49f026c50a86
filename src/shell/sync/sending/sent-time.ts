import type { TimelineItem } from '../../types'

/** When an item was sent, in ms, where it says so. Agents write it under several names and in several forms. */
export function messageSentTime(item: TimelineItem): number | null {
  const { sentAt, createdAt, created_at, timestamp } = item as unknown as Record<string, unknown>
  for (const value of [sentAt, createdAt, created_at, timestamp]) {
    const time = readTime(value)
    if (time > 0 && time <= 8.64e15) return time
  }
  return null
}

function readTime(value: unknown): number {
  if (value == null || value === '') return 0
  const count = typeof value === 'number' ? value : /^\d+(\.\d+)?$/.test(String(value)) ? Number(value) : null
  if (count === null) return Date.parse(String(value))
  return count < 1e11 ? count * 1_000 : count
}
