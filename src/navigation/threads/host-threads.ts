import { listOf } from '../../shell/border'
import { route } from '../../shell/route'
import { created } from '../../shell/sync/sessions'
import { api } from '../../shell/transport'
import type { AgentKind, ContentPart, NativeThread } from '../../shell/types'
import type { CursorPage } from '../cursor-list'

/** Narrows a list of threads to one of the agent's projects. */
export interface ThreadFilter {
  projectId?: string
  cwd?: string
  scopeId?: string
}

export function readThreads(
  agent: AgentKind,
  { search, archived, projectId, cwd, scopeId }: ThreadFilter & { search: string; archived: boolean },
  cursor?: string,
): Promise<CursorPage<NativeThread>> {
  const path = route`/native-${agent}/threads?search=${search}&archived=${archived}`
  const narrowing = route`?project_id=${projectId}&cwd=${cwd}&scope_id=${scopeId}&cursor=${cursor}`
  return api(path + narrowing.replace('?', '&'))
}

export interface ThreadMessage {
  id: string
  fromUser: boolean
  text: string
  truncated?: boolean
}

interface NativeHistoryEntry {
  item?: { id: string; type?: string; text?: string; content?: ContentPart[]; truncated?: boolean }
}

/** Older messages, newest first. A page on which the agent has only worked is empty: up to three are read. */
export async function readThreadHistory(
  agent: AgentKind,
  threadId: string,
  start?: string,
): Promise<CursorPage<ThreadMessage>> {
  let cursor = start
  for (let reads = 1; ; reads++) {
    const path = route`/native-${agent}/threads/${threadId}/history?cursor=${cursor}`
    const { data, nextCursor } = await api<CursorPage<NativeHistoryEntry>>(path)
    const messages = listOf(data).flatMap(messageOf)
    if (messages.length || !nextCursor || nextCursor === cursor || reads === 3) {
      return { data: messages, nextCursor }
    }
    cursor = nextCursor
  }
}

function messageOf({ item }: NativeHistoryEntry): ThreadMessage[] {
  if (!item) return []
  const parts = listOf(item.content).filter(part => part.type === 'text' && part.text)
  const text = item.text || parts.map(part => part.text).join('\n\n')
  return [{ id: item.id, fromUser: item.type === 'userMessage', text, truncated: item.truncated }]
}

/** The host's leave to close the desktop app. Its token is good for one use. */
export interface DesktopCloseConsent {
  processCount?: number
  /** Seconds. */
  expiresIn?: number
  token: string
}

export function askDesktopClose(threadId: string): Promise<DesktopCloseConsent> {
  return api(route`/native-codex/threads/${threadId}/desktop-close-preview`, {})
}

/** What the user has allowed for one attempt to take a thread up. */
export interface OpenOptions {
  /** Its folder may lie outside the host's roots. */
  directoryAllowed: boolean
  /** Claude Code: the program that it ran in has been left. */
  clientClosed: boolean
  /** Codex: the desktop app's task may be interrupted. */
  takeover?: boolean
  /** Codex: the desktop app may be closed. */
  consent?: DesktopCloseConsent
}

/** Makes a session of a thread, and gives its id. */
export async function openThread(
  agent: AgentKind,
  thread: NativeThread,
  options: OpenOptions,
): Promise<string> {
  const { directoryAllowed, clientClosed, takeover, consent } = options
  const confirmed_cwd = (directoryAllowed && thread.cwd) || ''
  const body =
    agent === 'claude'
      ? { confirmed: clientClosed, confirmed_cwd }
      : {
          ...(takeover && { takeover }),
          ...(consent && { desktop_close_token: consent.token, desktop_close_confirmed: true }),
          archived: Boolean(thread.archived),
          confirmed_cwd,
        }
  return created(await api<{ id: string }>(route`/native-${agent}/threads/${thread.id}/open`, body)).id
}
