import { toast } from './frame/notices'
import type { SessionStatus } from './types'

export const statuses: Record<SessionStatus, string> = {
  starting: '正在连接',
  idle: '就绪',
  running: '执行中',
  approval: '等待确认',
  completed: '已完成',
  interrupted: '已中断',
  failed: '执行失败',
  error: '发生错误',
  disconnected: '连接中断',
  deleting: '删除中',
  archived: '已归档',
}

const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/** For the few places that make text markup; templates escape by themselves. */
export function escapeHtml(value: unknown): string {
  return String(value ?? '').replace(/[&<>"']/g, character => entities[character]!)
}

/** A version 4 UUID, also on plain HTTP pages, where `randomUUID` is missing. */
export function messageId(): string {
  if (crypto.randomUUID) return crypto.randomUUID()
  const bytes = crypto.getRandomValues(new Uint8Array(16))
  bytes[6] = (bytes[6]! & 0x0f) | 0x40 // the version
  bytes[8] = (bytes[8]! & 0x3f) | 0x80 // the variant
  const digits = [...bytes].map(byte => byte.toString(16).padStart(2, '0'))
  return digits.join('').replace(/(.{8})(.{4})(.{4})(.{4})(.{12})/, '$1-$2-$3-$4-$5')
}

/** Copies a text and says whether that worked. */
export async function copyText(text: string, notice = '已复制'): Promise<void> {
  toast((await writeClipboard(text)) ? notice : '复制失败，请长按文字手动复制')
}

/** Copies without a notice, for a page that says the outcome in its own words. */
export async function writeClipboard(text: string): Promise<boolean> {
  if (globalThis.Native?.copy) {
    globalThis.Native.copy(text)
    return true
  }
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return copyBySelection(text)
  }
}

/** For plain HTTP pages, which have no clipboard. The field must stand in the open dialog to take the focus. */
function copyBySelection(text: string): boolean {
  const focused = document.activeElement
  const field = document.createElement('textarea')
  field.value = text
  field.style.cssText = 'position:fixed;opacity:0'
  ;([...document.querySelectorAll('dialog[open]')].at(-1) ?? document.body).append(field)
  field.select()
  const copied = document.execCommand('copy')
  field.remove()
  if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  return copied
}

/** "1.5 GB" or "20.0 MB". */
export function byteSize(bytes: unknown): string {
  const size = Number(bytes) || 0
  return size >= 2 ** 30 ? `${(size / 2 ** 30).toFixed(1)} GB` : `${(size / 2 ** 20).toFixed(1)} MB`
}

/** "42秒" or "61分40秒", of two times in ms. */
export function elapsedDuration(start: number, end: number): string {
  const seconds = Math.max(0, Math.floor((end - start) / 1_000))
  return seconds < 60 ? `${seconds}秒` : `${Math.floor(seconds / 60)}分${seconds % 60}秒`
}

/** Words of a line, with those that are missing left out. */
export function dotted(...parts: (string | false | undefined)[]): string {
  return parts.filter(Boolean).join(' · ')
}

/** The host's word in ours. One that we don't know stands as it is. */
export function labelOf(labels: Record<string, string>, value: string | undefined, missing = '未知'): string {
  return value && Object.hasOwn(labels, value) ? labels[value]! : value || missing
}
