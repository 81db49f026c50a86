import './chat.css'
import { html, render } from 'lit-html'
import { errorText } from '../../shell/errors'
import { closeForGood } from '../../shell/frame/dialog'
import { $ } from '../../shell/frame/elements'
import { repeatLoad } from '../../shell/frame/loads'
import { errorLine, iconButton } from '../../shell/frame/parts'
import { keyed } from '../../shell/frame/repeat'
import { whenAtRest } from '../../shell/later'
import { pause } from '../../shell/pause'
import { store } from '../../shell/store'
import { cached, cachedLate } from '../../shell/sync/cache'
import { failureStatus } from '../../shell/transport'
import { clearSentDraft } from '../drafts'
import { forgetGroup } from '../forget'
import { readGroup, readOlder, usableGroup } from '../group-host'
import { reviseGroupRow } from '../group-list'
import { enterGroupMode, groupBar, showAgentGroups } from '../group-mode'
import { passOwnMessages } from '../reads'
import { groups, rememberPreferredGroupChat, snapshotKey } from '../state'
import type { GroupState } from '../types'
import { alertsView } from './alerts'
import {
  type ChatWindow,
  cachedBatch,
  groupWorkRows,
  latestSeq,
  mergeLatest,
  snapshotOf,
  syncPosition,
  windowOfSnapshot,
  withOlder,
} from './chat-window'
import { mountComposer } from './composer'
import { mountFeed } from './feed'
import type { OpenChat } from './open-chat'
import { showGroupMembers } from './pages'

const syncPeriod = 3_000
/** The first sync waits no longer for the device's copy, whose cursor would make it shorter. */
const cachePatience = 80

/** Opens a group's page anew. Resolves once its snapshot is drawn, or has not come in time. */
export async function showAgentGroup(gid: string): Promise<void> {
  const readSnapshot = () => cachedLate<GroupState & { id: string }>(snapshotKey(gid))
  groups.chat?.end() // first: it may be this group, with its latest copy
  const stored = readSnapshot()
  const abort = new AbortController()
  const { signal } = abort
  let held: ChatWindow | undefined
  let error = ''
  let syncing: Promise<void> | undefined
  let unsaved = false
  let savedText = ''

  const chat: OpenChat = {
    gid,
    signal,
    get state() {
      return held?.state
    },
    confirmed: false,
    render(toEnd) {
      if (signal.aborted) return
      renderHead()
      renderComposer()
      feed.render(toEnd)
    },
    async syncAfterChange() {
      await syncing
      if (signal.aborted) await readGroup(gid).then(noteRead, () => {})
      else await sync()
    },
    chatError(failure) {
      error = errorText(failure)
      renderHead()
    },
    goTo: id => feed.goTo(id),
    loadOlder: () => loadOlder().catch(chat.chatError),
  }

  function end(): void {
    saveSnapshot()
    abort.abort()
    groups.chat = null
  }

  const root = $('group-chat-page')
  closeForGood() // a page that leads back here gives the focus to the field, which is made anew
  const writes = root.querySelector('#group-send textarea:focus')
  render(keyed(chat, frameView()), root)
  // Found before any message is drawn: markup in one can carry any id.
  const part = (id: string) => root.querySelector<HTMLElement>(`#${id}`)!
  const head = part('group-head')
  const form = part('group-send')
  const renderComposer = mountComposer(chat, form)
  const feed = mountFeed(chat, part('group-feed'))
  groups.chat = { gid, end, refresh: sync, renderComposer }
  enterGroupMode()
  chat.render()
  if (writes) form.querySelector('textarea')?.focus()

  await Promise.race([stored.then(takeSnapshot), pause(cachePatience, signal).catch(() => {})])
  if (signal.aborted) return
  const rests = () => document.hidden || store.appView !== 'chat' || $<HTMLDialogElement>('modal').open
  const every = () => (held?.state.has_newer && !error && !rests() ? 0 : syncPeriod)
  repeatLoad(signal, sync, { every, background: rests })

  function renderHead(): void {
    if (signal.aborted) return
    const members = iconButton({
      id: 'group-members',
      icon: 'users',
      title: '成员',
      click: () => showGroupMembers(gid),
    })
    const bar = groupBar(chat.state?.name ?? 'Agent 群聊', subtitle(chat), members)
    render(html`${bar}${errorLine(error, 'group-chat-error')}${alertsView(chat)}`, head)
  }

  /** A copy that comes late still counts, as long as the host has said nothing. */
  function takeSnapshot(snapshot: Awaited<typeof stored>): void {
    const usable = snapshot?.id === gid && Array.isArray(snapshot.messages) && Array.isArray(snapshot.members)
    if (held || !usable) return
    held = windowOfSnapshot(usableGroup(snapshot))
    chat.render()
  }

  /** Callers at the same time share one read. */
  function sync(): Promise<void> {
    if (signal.aborted) return Promise.resolve()
    syncing ??= readGroup(gid, syncPosition(chat.state))
      .then(takeReply)
      .catch(syncFailed)
      .finally(() => (syncing = undefined))
    return syncing
  }

  function takeReply(reply: GroupState): void {
    if (signal.aborted) return
    const before = chat.confirmed && JSON.stringify(held)
    held = mergeLatest(held, reply)
    chat.confirmed = true
    error = ''
    for (const { id } of held.state.messages) {
      if (id === chat.pendingMessage?.id) chat.pendingMessage = undefined
      clearSentDraft(gid, id) // the reply to it was lost, perhaps before a reload
    }
    rememberPreferredGroupChat(gid)
    if (JSON.stringify(held) === before) {
      renderHead()
      feed.look()
    } else {
      chat.render()
      saveSoon()
    }
    noteRead(held.state)
  }

  function noteRead(state: GroupState): void {
    passOwnMessages(gid, state)
    updateListRow(gid, state) // last: what has just been read never counts as unread
  }

  function syncFailed(failure: unknown): void {
    if (signal.aborted) return
    if ([403, 404].includes(failureStatus(failure))) {
      forgetGroup(gid)
      showAgentGroups()
      return
    }
    chat.chatError(failure)
    if (!held) void readSnapshot().then(takeSnapshot) // a phone that had just started may not have had its cache open
  }

  async function loadOlder(): Promise<void> {
    const before = held?.state.messages[0]?.seq
    if (!held || before === undefined) return
    const batch = cachedBatch(held) ?? (await readOlder(gid, before))
    if (signal.aborted) return
    held = withOlder(held, batch, before)
    chat.render()
    if (chat.confirmed) saveSoon()
  }

  function saveSoon(): void {
    if (!unsaved) whenAtRest(saveSnapshot)
    unsaved = true
  }

  function saveSnapshot(): void {
    if (!unsaved || !held) return
    unsaved = false
    const next = snapshotOf(gid, held)
    const text = JSON.stringify(next)
    if (text !== savedText) void cached(snapshotKey(gid), next)
    savedText = text
  }
}

/** Each of the three is drawn by itself: a typed letter touches only the last. */
function frameView() {
  return html`<div id="group-head"></div>
    <div id="group-feed" tabindex="-1" aria-live="polite"></div>
    <form id="group-send"></form>`
}

function subtitle({ state, confirmed }: OpenChat): string {
  if (!state) return '正在读取成员…'
  if (!confirmed) return '已显示缓存 · 正在同步…'
  if (!state.members.length) return '暂无成员 · 可留言，添加成员后可派发'
  return `${state.members.length} 位成员 · ${state.paused ? '派发已暂停' : '协作消息'}`
}

function updateListRow(gid: string, state: GroupState): void {
  const { name, paused, read_links, work } = state
  const working_count = groupWorkRows(work).filter(({ status }) => status !== 'queued').length
  reviseGroupRow(gid, row => {
    const latest_seq = Math.max(row.latest_seq ?? 0, latestSeq(state))
    return { ...row, name, paused, read_links, working_count, latest_seq }
  })
}
