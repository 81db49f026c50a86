/*
 * Keeps the latest threads found on each server and draws them as a block in the sidebar. A
 * refresh asks the active server, turns a failure into a result of the same shape and hands it to
 * `updateNativeRecent`, which merges it into `store.nativeRecent` and redraws if something visible
 * has changed. The age of that entry decides when the next request is due. For drawing,
 * `recentThreads` picks the threads first, and `nativeSidebarMarkup` gets its choice.
 */
import { html, nothing } from 'lit-html'
import { errorText, userErrorMessage } from '../../shell/errors'
import { icon } from '../../shell/frame/icons'
import { iconButton } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { activeServerProfile, isAppForeground } from '../../shell/host'
import { store } from '../../shell/store'
import { cached } from '../../shell/sync/cache'
import { unlessDead } from '../../shell/sync/dead-request'
import { api, failureStatus } from '../../shell/transport'
import type { NativeRecent, NativeThread, SessionState } from '../../shell/types'
import { treeFolder } from '../tree/tree-folder'
import { nativeProjectGroups, threadTitle } from './thread-folders'

// The threads that Codex has begun lately without the app, at the end of its group in the tree.

const keptThreads = 40
/**
 * The heading counts what the filter leaves of the kept threads, while the block lists this many
 * at most.
 */
const shownThreads = 12
/**
 * `failedSearch` recognizes the beginning of this sentence in an error's text, so the two have to
 * change together.
 */
const outdated = '请更新此服务器的连接服务以自动发现原生会话'

/** Takes what a server has found. Good threads outlast a search that is unfinished or has failed. */
export function updateNativeRecent(profile: string, found: NativeRecent | undefined): void {
  // Without a list there is nothing to merge, and the earlier entry stays with its age.
  if (!Array.isArray(found?.data)) return
  const old = store.nativeRecent.get(profile)?.result
  const keepsOld = (found.loading || found.error) && !found.data.length
  // Flags and error come from the new result, the threads possibly from the old one: after 39 good
  // threads, `{ data: [], loading: true }` gives 39 threads that are marked as loading.
  const result = { ...found, data: (keepsOld && old ? old : found).data.slice(0, keptThreads) }
  // The time is renewed even if nothing has changed, because `isDue` counts from the last answer.
  store.nativeRecent.set(profile, { result, checkedAt: performance.now() })
  // The cursor counts as present or absent, since the heading shows no more of it than a plus.
  const shown = (recent?: NativeRecent) =>
    JSON.stringify([recent?.data, recent?.loading, recent?.error, Boolean(recent?.nextCursor)])
  if (shown(result) !== shown(old)) hooks.renderSidebar?.()
}

/**
 * One request at a time for the whole page. A forced call that comes during another is dropped,
 * not queued.
 */
let asking = false

/** Asks the active server again when its last word has grown old, or at once. */
export async function refreshNativeRecent(force = false): Promise<void> {
  const inView = store.navigationReady && store.appView === 'chat' && isAppForeground()
  // `force` overrides the age and nothing else: an app in the background or another view still
  // keeps it from asking.
  if (globalThis.VantleShare || !store.paired || !inView || asking || !(force || isDue())) return
  asking = true
  // The failure becomes a value here, so the next line is reached either way and `asking` can't
  // stay set.
  const found = await readRecent().catch(failedSearch)
  asking = false
  updateNativeRecent(activeServerProfile, found)
  // Just a finished, good result is stored, so a failure never replaces the threads that a reload
  // starts with.
  if (!found.loading && !found.error) void cached('native-recent', found)
}

function isDue(): boolean {
  const known = store.nativeRecent.get(activeServerProfile)
  if (!known) return true
  const { result, checkedAt } = known
  // An unfinished search is asked for again after 2 seconds, a failed one after 10, a good one
  // after 60. Loading is looked at first, so a result with both flags waits 2 seconds.
  return performance.now() - checkedAt >= (result.loading ? 2_000 : result.error ? 10_000 : 60_000)
}

async function readRecent(): Promise<NativeRecent> {
  const found = await unlessDead(api<NativeRecent | undefined>('/native-codex/recent'))
  // An answer without a list is treated like a missing route: the connector has to be updated.
  if (!Array.isArray(found?.data)) throw new Error(outdated)
  return found
}

function failedSearch(error: unknown): NativeRecent {
  const message = errorText(error)
  const unsupported =
    failureStatus(error) === 404 || /\b404\b|not found|请更新此服务器的连接服务/i.test(message)
  // The empty list together with an error makes `updateNativeRecent` keep the threads it had.
  return { data: [], loading: false, unsupported, error: unsupported ? outdated : message }
}

/** The threads of a server that none of its sessions has taken up, as the sidebar's filter and search leave them. */
export function recentThreads(server: string, sessions: SessionState[], wanted: string): NativeThread[] {
  // `wanted` has to come in lower case, as only the thread's side is lowered here. An empty one
  // matches everything.
  const result = store.nativeRecent.get(server)?.result
  if (!result || store.sessionFilter !== 'all') return []
  const taken = new Set(sessions.map(session => session.thread_id))
  return result.data.filter(
    ({ id, sessionId, title = '', cwd = '', nativeProject }) =>
      !sessionId &&
      !taken.has(id) &&
      `${title} ${cwd} ${nativeProject?.name ?? ''}`.toLowerCase().includes(wanted),
  )
}

/** The block "原生会话" of a server. */
export function nativeSidebarMarkup(server: string, threads: NativeThread[], wanted: string) {
  const result = store.nativeRecent.get(server)?.result
  if (!result || store.sessionFilter !== 'all') return nothing
  // With no threads the block still stands while there is a search or a failure to tell of.
  if (!threads.length && !result.loading && !result.error) return nothing
  // The search is passed on only if it has found something. Otherwise the folder would be forced
  // open with no hit in it.
  return treeFolder({
    key: `${server}:native-records`,
    search: threads.length ? wanted : '',
    name: 'native-records',
    headingName: 'server-agent-heading',
    // Counts all threads that were handed in, not just the rows below: 39 in the heading go with
    // 12 rows.
    heading: () => html`${icon('history')}<span>原生会话</span>
      <small class="thread-count">${threads.length}${result.nextCursor ? '+' : ''}</small>`,
    body: () =>
      html`${nativeProjectGroups(
        threads.slice(0, shownThreads),
        thread => threadRow(server, thread),
        `${server}:native-sidebar-project`,
        wanted,
      )}${actionsView(server, result)}`,
  })
}

function threadRow(server: string, thread: NativeThread) {
  return html`<div class="session-entry">
    <button class="session-row native-thread" type="button" data-id=${thread.id}
      @click=${() => hooks.openNativeThread?.(server, thread)}>
      <i class="dot muted"></i>
      <span><b class="cut">${threadTitle(thread)}</b><small class="cut mono"
        title=${thread.cwd ?? nothing}>${thread.cwd}</small></span>
    </button>
  </div>`
}

function actionsView(server: string, { loading, error, unsupported }: NativeRecent) {
  // Loading hides an earlier error, as the new search may settle it.
  const state = loading
    ? html`<p class="note" role="status">${icon('loader-circle', 'spin')}正在读取</p>`
    : error && html`<p class="note" role="status">${userErrorMessage(error)}</p>`
  const update = () => hooks.openConnectorSetup?.(server)
  return html`<div class="native-actions">
    ${state || nothing}
    <button class="native-all" type="button" title="查看全部原生会话" aria-label="查看全部原生会话"
      @click=${() => hooks.openNativeThread?.(server)}>查看更多${icon('chevron-right')}</button>
    ${
      unsupported && globalThis.Native?.remoteSetup
        ? iconButton({ icon: 'download', title: '更新连接服务', name: 'offer', small: true, click: update })
        : nothing
    }
  </div>`
}
