/*
 * Draws the sidebar's tree of servers and redraws it as a whole on renderServerHierarchy. The
 * active server's group holds the live `#projects` element, while the others are built from the
 * snapshots that probes have stored. Hand-made folds live in a map outside the markup, so they
 * outlast each redraw. Clicks in another server's group go to openServerAgent or createFromSidebar
 * with its id, and a rename is written into its snapshot before the tree is drawn again.
 */
import { html, nothing, render } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import type { RenameKind } from '../navigation/rename'
import { foldChanges, foldKey, treeFolder, unreadCount } from '../navigation/tree/tree-folder'
import { searchOnServer, sidebarWorkspaceMarkup, type TreeServer } from '../navigation/tree/workspace-tree'
import type { ServerProfile } from '../shell/bridge'
import { $ } from '../shell/frame/elements'
import { icon } from '../shell/frame/icons'
import { iconButton } from '../shell/frame/parts'
import { repeat } from '../shell/frame/repeat'
import { activeServerProfile } from '../shell/host'
import { store } from '../shell/store'
import { agentState, connectionNames, statusDot } from './connection-state'
import { createFromSidebar, openServerAgent } from './cross-server'
import { serverProfile } from './profiles'
import { reviseSnapshot } from './snapshots'
import { pendingServer } from './switching'

/** The groups that the user has opened or closed. The others follow their server's state. */
const folds = new Map<string, boolean>()

const isActive = ({ id }: ServerProfile) => id === activeServerProfile
const isOnline = (profile: ServerProfile) => agentState(profile) === 'online'

/** Draws a group for each server. The active one's holds `projects`, which navigation alone fills. */
export function renderServerHierarchy(): void {
  render(store.serverProfiles.length ? serverGroups() : oneServerGroup(), $('server-tree'))
}

/**
 * Only notes the fold: the group opens at the next renderServerHierarchy.
 */
export function revealActiveServerProjects(): void {
  folds.set(activeServerProfile, true)
}

function oneServerGroup() {
  return treeFolder({
    key: foldKey('server'),
    search: searchOnServer(activeServerProfile, store.sessions),
    name: 'server-group',
    headingName: 'server-heading',
    unread: () => unreadCount(store.sessions),
    heading: () => html`${icon('chevron-down')}${icon('server')}<span><b>当前服务器</b></span>`,
    actions: addButton(activeServerProfile),
    body: () => $('projects'),
  })
}

function serverGroups() {
  // Online counts 2 and active 1, so the order is active and online (3), online (2), active but
  // not online (1), the rest (0). Equal ranks keep the order of the profiles, as the sort is
  // stable. It sorts a copy, since sorting in place would reorder the store's own list.
  const rank = (profile: ServerProfile) => 2 * Number(isOnline(profile)) + Number(isActive(profile))
  const ordered = [...store.serverProfiles].sort((one, other) => rank(other) - rank(one))
  // If the active id has no profile, no group takes `#projects`, so it is placed after them.
  return html`${repeat(ordered, ({ id }) => id, serverGroup)}
    ${serverProfile(activeServerProfile) ? nothing : $('projects')}`
}

/**
 * A fold chosen by the user wins, also a closed one: `??` passes on only when the map has no
 * entry. Until then the group is open while its server is active or online.
 */
function serverGroup(profile: ServerProfile) {
  const { id, name, host } = profile
  const active = isActive(profile)
  // Before a first probe another server has no snapshot, and counts as having no sessions.
  const sessions = active ? store.sessions : (store.serverSnapshots.get(id)?.sessions ?? [])
  return treeFolder({
    key: `server:${id}`,
    search: searchOnServer(id, sessions),
    name: 'server-group',
    headingName: 'server-heading',
    fold: { open: folds.get(id) ?? (active || isOnline(profile)), change: open => folds.set(id, open) },
    unread: () => unreadCount(sessions, id),
    heading: () => html`${icon('chevron-down')}${statusDot(agentState(profile))}
      <span><b class="cut">${name}</b><small class="cut">${host}</small></span>`,
    actions: [active ? nothing : enterButton(id), addButton(id)],
    body: () => (active ? $('projects') : probedTree(profile)),
  })
}

function addButton(id: string) {
  const click = () => createFromSidebar(id)
  return iconButton({ name: 'server-new', icon: 'plus', title: '新建', small: true, click })
}

/**
 * One pending switch disables the button in every group, and only the target's spins.
 */
function enterButton(id: string) {
  return iconButton({
    name: 'server-enter',
    icon: 'log-in',
    title: '打开此服务器的 Agent 会话',
    small: true,
    disabled: pendingServer() !== '',
    spinning: pendingServer() === id,
    click: () => openServerAgent(id),
  })
}

/**
 * The sidebar is drawn for every change of the active server: the others' trees
 * only when theirs have changed.
 */
function probedTree(profile: ServerProfile) {
  const { id } = profile
  const snapshot = store.serverSnapshots.get(id)
  if (!snapshot?.projects.length) {
    // A navigation error in the snapshot goes before this text.
    const state = isOnline(profile) ? '暂无项目' : connectionNames[agentState(profile)]
    return html`<p class="note tree-note">${snapshot?.navigationError || state}</p>`
  }
  const search = $<HTMLInputElement>('session-search').value
  // The guard compares these one by one by identity and skips the tree if none differs. That works
  // because a probe and reviseSnapshot both store a new snapshot object. Whatever else the tree
  // comes to depend on must be added here, or it would stay stale.
  const sources = [snapshot, store.nativeRecent.get(id), store.sessionFilter, search, foldChanges()]
  const tree = () => sidebarWorkspaceMarkup(snapshot.projects, snapshot.sessions, treeServer(id))
  // 30 sessions are not yet long, 31 are.
  const long = snapshot.sessions.length > 30
  return html`<div class="server-branch ${long ? 'long' : ''}">${guard(sources, tree)}</div>`
}

function treeServer(id: string): TreeServer {
  return {
    id,
    openSession: sid => openServerAgent(id, sid),
    create: (projectId, agent) => createFromSidebar(id, projectId, agent),
    renamed: (kind, itemId, name) => showRenamed(id, kind, itemId, name),
  }
}

/**
 * Session rows carry their project's name too, so renaming a project changes both lists. Without a
 * snapshot there is nothing to revise.
 */
function showRenamed(serverId: string, kind: RenameKind, id: string, name: string): void {
  reviseSnapshot(serverId, ({ projects, sessions }) =>
    kind === 'projects'
      ? {
          projects: projects.map(row => (row.id === id ? { ...row, name } : row)),
          sessions: sessions.map(row => (row.project_id === id ? { ...row, project_name: name } : row)),
        }
      : { sessions: sessions.map(row => (row.id === id ? { ...row, title: name } : row)) },
  )
  renderServerHierarchy()
}
