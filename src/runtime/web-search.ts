/*
 * Keeps a web search mode for each session as a stored preference and builds the quick button that
 * shows and changes it. A click writes the next mode and asks for the header to be rendered again.
 */
import { hooks } from '../shell/hooks'
import { profileKey, readText, writePreference } from '../shell/host'
import { isClaude, store } from '../shell/store'
import type { SessionState, WebSearchMode } from '../shell/types'
import type { Tool } from './quick-tool'

const webSearchLabels: Record<WebSearchMode, string> = { off: '关闭联网', auto: '智能联网', on: '优先联网' }
/**
 * A full round takes three clicks: off, auto, on, and off again.
 */
const nextMode: Record<WebSearchMode, WebSearchMode> = { off: 'auto', auto: 'on', on: 'off' }

/** How far the agent may search the web for the next message. */
export function webSearchMode(): WebSearchMode {
  // Without a current session, or with any other stored text, the mode is auto.
  const stored = store.current && readText(profileKey(`web-search:${store.current.id}`))
  return stored === 'off' || stored === 'on' ? stored : 'auto'
}

export function setWebSearchMode(mode: WebSearchMode): void {
  if (store.current) writePreference(profileKey(`web-search:${store.current.id}`), mode)
  hooks.renderHeader?.()
}

export function webSearchTool(session: SessionState | null): Tool {
  const mode = webSearchMode()
  const label = webSearchLabels[mode]
  const state = session && store.webSearchStates.get(profileKey(`web-search:${session.id}`))
  const lost = ['error', 'disconnected', 'starting', 'archived', 'deleting']
  // A reported state counts only for the session's present thread and while its connection is not
  // known to be lost. The result can also be null or undefined, hence the comparison with true for
  // `pressed`.
  const counts =
    state &&
    state.threadId === session.thread_id &&
    session.connection_alive !== false &&
    !lost.includes(session.status)
  return {
    id: 'quick-web-search',
    title: `${label} · ${(counts && state.reason) || '点击切换，下一轮生效'}`,
    icon: mode === 'off' ? 'globe-lock' : 'globe',
    label,
    hidden: isClaude(session) || session?.side_ephemeral,
    pressed: mode === 'on' && counts === true && state.catalog === 'live',
    // Steps on from the mode read when this tool was built, so a further step needs a newly built
    // tool.
    click: () => setWebSearchMode(nextMode[mode]),
  }
}
