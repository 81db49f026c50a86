import { repeatableSave } from '../../shell/sync/repeatable'
import type { DocumentPayload } from '../../shell/types'

/** What the host says of a text that it has saved. */
export interface DocumentSaveResult
  extends Pick<DocumentPayload, 'path' | 'size' | 'modified' | 'revision' | 'content'> {
  /** The session reads new instructions and memory only when it connects again. */
  reloadRequired?: boolean
  /** The agent's own view of its memory has not yet confirmed the change. */
  nativeRefreshPending?: boolean
}

/** A rejection's message is shown, and the edit stays. */
export type SaveText = (content: string, revision: string) => Promise<DocumentSaveResult>

/** Finds out by itself whether a save has arrived whose reply was lost. */
export function textSave(post: SaveText, read: () => Promise<DocumentPayload>): SaveText {
  return repeatableSave(post, async () => {
    const file = await read()
    return [{ is: content => content === file.content, base: file.revision ?? '', reply: file }]
  })
}

const mostBytes = 256 * 1_024

/** Saving a text that has come only in part would cut the file, and a garbled one would lose what it says. */
export function isEditable(file: DocumentPayload): boolean {
  return file.editable === true && Boolean(file.revision) && !file.truncated && !isGarbled(file)
}

/** Bytes in another encoding have come as this one character, which says no more what they were. */
export const isGarbled = ({ content }: DocumentPayload) => Boolean(content?.includes('\uFFFD'))

/** Windows programs begin a text with it. It belongs to the file, and not to what is read and edited. */
const byteOrderMark = '\uFEFF'

export const withoutMark = (text: string) => (text.startsWith(byteOrderMark) ? text.slice(1) : text)

/** A text as an editor holds it. */
export const withLf = (text: string) => text.replace(/\r\n?/g, '\n')

/**
 * The edited text with the mark and the line ends of its file: CRLF only where that had no others. Throws if it
 * is too long.
 */
export function textToSave(edited: string, original: string): string {
  const keepsCrlf = original.includes('\r\n') && !/(^|[^\r])\n/.test(original)
  const mark = original.startsWith(byteOrderMark) ? byteOrderMark : ''
  const text = mark + (keepsCrlf ? edited.replace(/\r?\n/g, '\r\n') : edited)
  if (byteLength(text) > mostBytes) throw new Error('文件不能超过 256 KB')
  return text
}

/** The document after a save. What the reply leaves out is what was sent, or what was known. */
export function afterSave(before: DocumentPayload, sent: string, reply: DocumentSaveResult): DocumentPayload {
  const told = Object.entries(reply).filter(([, value]) => value !== undefined)
  return { ...before, content: sent, size: byteLength(sent), ...Object.fromEntries(told) }
}

export function savedNotice({ reloadRequired, nativeRefreshPending }: DocumentSaveResult): string {
  if (reloadRequired) return '文件已保存，重新连接会话后加载新指令与记忆'
  return nativeRefreshPending ? '文件已保存，原生记忆刷新尚未确认，请稍后刷新记忆目录' : '已保存'
}

const byteLength = (text: string) => new TextEncoder().encode(text).length
