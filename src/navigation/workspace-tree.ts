/*
 * Builds a sidebar tree in which agents hold project folders and folders hold session rows, with
 * lit-html. The search field is read at the start of a draw and travels down in a Tree together
 * with the server, while filter, stars and current session come from shared state when rows are
 * made. Rows that do not match are left out of the markup altogether. The active server's tree is
 * rendered into the page; markup for another server is returned to the caller.
 */
import { html, nothing, render } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { openSession } from '../conversation/messages/recent-sessions'
import { $ } from '../shell/frame/elements'
import { startHold } from '../shell/frame/hold'
import { type IconName, icon } from '../shell/frame/icons'
import { iconButton } from '../shell/frame/parts'
import { hooks } from '../shell/hooks'
import { activeServerProfile } from '../shell/host'
import { agentName, store } from '../shell/store'
import { isUnread, renderNavigationBadges } from '../shell/sync/read-marks'
import type { AgentKind, ProjectRecord, SessionState } from '../shell/types'
import { favorites, starButton } from './favorites'
import { newSession } from './new-session'
import { addProject, projectMenu, renameSidebarItem, sessionMenu, showAgentMenu } from './pages'
import type { RenameKind, RenamingServer } from './rename'
import { matchesSession, sessionStatusClass, sidebarSessionLabel } from './session-status'
import { nativeSidebarMarkup } from './threads/native-threads'
import { foldKey, treeFolder, unreadCount, unreadDot } from './tree-folder'
import { type WorkspaceFolder, type WorkspaceGroup, workspaceGroups } from './workspace-groups'

/** The server whose tree is drawn, and what the tree's buttons do there. */
export interface TreeServer extends RenamingServer {
  /**
   * Nothing waits for the result, so it may be a promise.
   */
  openSession(sid: string): unknown
  /** A session in a project, or a project where none is named. */
  create(projectId: string, agent: AgentKind): unknown
}

/**
 * One such record serves a whole draw, from the groups down to the rows.
 */
interface Tree {
  server: TreeServer
  /** It is the active server's: only there are stars and menus. */
  own: boolean
  /** What is searched for, in lower case. */
  wanted: string
}

const activeServer: TreeServer = {
  id: activeServerProfile,
  openSession,
  // Called with an empty id from an agent's heading, which adds a project; called with a project's
  // id from its folder, which starts a session there.
  create: (projectId, agent) => (projectId ? newSession(projectId, '', agent) : addProject('', agent)),
}

/** Draws agents, projects and sessions of the active server, and the badges that count them. */
export function renderSidebar(): void {
  render(sidebarWorkspaceMarkup(store.projects, store.sessions), $('projects'))
  renderNavigationBadges()
  // Does nothing as long as no one has set the hook.
  hooks.renderServerHierarchy?.()
}

/** The tree of one server's lists, as the sidebar's filter and search leave it. */
export function sidebarWorkspaceMarkup(
  projects: ProjectRecord[],
  sessions: SessionState[],
  server = activeServer,
) {
  // Trimmed, so spaces alone count as no search, and lowered once here, because shownRows compares
  // it with lowered text.
  const wanted = $<HTMLInputElement>('session-search').value.trim().toLocaleLowerCase()
  // Identity decides, not the id: only the very object used as the default counts as the own
  // server.
  const tree = { server, own: server === activeServer, wanted }
  // Has to be known before the grouping, since threads without any session or project still call
  // for a Codex group.
  const threads = nativeSidebarMarkup(server.id, sessions, wanted)
  const groups = workspaceGroups(projects, sessions, threads !== nothing)
  if (!groups.length) return html`<p class="note tree-note">暂无项目</p>`
  // Only the Codex group receives the threads; kinds do not repeat, so they can serve as keys.
  return repeat(
    groups,
    group => group.kind,
    group => groupView(group, tree, group.kind === 'codex' ? threads : nothing),
  )
}

/**
 * Makes the folder of one agent or of the ended sessions; the latter starts closed and has no
 * agent buttons. What is passed as end is drawn below the last project.
 */
function groupView({ kind, folders }: WorkspaceGroup, tree: Tree, end: unknown) {
  const { server } = tree
  const stopped = kind === 'history'
  return treeFolder({
    key: foldKey(`agent:${kind}`, server.id),
    startsOpen: !stopped,
    name: stopped ? 'agent-tree-group stopped-agent-group' : 'agent-tree-group',
    headingName: 'server-agent-heading',
    // Sums over all sessions of the group, whether or not the filter and search leave their rows
    // in the tree.
    unread: () => folders.reduce((sum, { sessions }) => sum + unreadCount(sessions, server.id), 0),
    heading: () => (stopped ? html`${icon('history')}<span>未连接会话</span>` : agentHeading(kind, server)),
    body: () =>
      html`${repeat(
        folders,
        ({ project }) => project.id,
        folder => folderView(folder, kind, tree),
      )}${end}`,
  })
}

/**
 * The buttons are part of the heading's own markup here. The plus passes an empty project id,
 * which asks for a new project.
 */
function agentHeading(agent: AgentKind, server: TreeServer) {
  const name = agentName({ agent })
  return html`${icon(`agent-${agent}`)}<span>${name}</span>
    ${treeButton('agent-new', 'plus', '添加项目', () => server.create('', agent))}
    ${treeButton('agent-menu', 'ellipsis', `${name} 菜单`, () => showAgentMenu(server.id, agent))}`
}

function folderView({ project, sessions }: WorkspaceFolder, kind: WorkspaceGroup['kind'], tree: Tree) {
  const { server, own, wanted } = tree
  // Ended sessions have no agent group of their own, so a new session from such a folder falls to
  // Codex.
  const agent = kind === 'history' ? 'codex' : kind
  // The same project may appear in several groups; with the kind in the key, folding it in one
  // leaves the others alone.
  return treeFolder({
    key: foldKey(`project:${kind}:${project.id}`, server.id),
    name: 'project',
    headingName: 'project-title',
    unread: () => unreadCount(sessions, server.id),
    // The hold for renaming sits on the name alone, so pressing the heading's buttons does not
    // start it. The menu is offered on the own server only.
    heading: open => html`${icon(open ? 'folder-open' : 'folder')}
      <span class="cut" data-project=${project.id} title=${project.path ?? nothing}
        @pointerdown=${holdToRename('projects', project, server)}>${project.name}</span>
      ${project.archived ? html`<small class="badge">已归档</small>` : nothing}
      ${treeButton('project-new', 'plus', '新建会话', () => server.create(project.id, agent))}
      ${own ? treeButton('project-menu', 'ellipsis', '项目菜单', () => projectMenu(project)) : nothing}`,
    body: () => {
      // Worked out inside the body function, so the filtering is done only when treeFolder asks
      // for the body.
      const rows = shownRows(sessions, wanted)
      // A folder whose rows are all filtered away stays in the tree and says that it has no
      // sessions.
      if (!rows.length) return html`<p class="note tree-note">暂无会话</p>`
      // Keyed by session id, so that starring a session moves its existing row instead of
      // rewriting the rows in between.
      return repeat(
        rows,
        session => session.id,
        session => sessionRow(session, tree),
      )
    },
  })
}

/** Filter and search take rows away, never folders. Starred rows come first. */
function shownRows(sessions: SessionState[], wanted: string): SessionState[] {
  // An empty search is contained in every text and leaves the choice to the filter. A missing
  // project name counts as empty, so the word "undefined" never becomes a hit.
  const shown = sessions.filter(
    session =>
      matchesSession(session, store.sessionFilter, favorites) &&
      `${session.title} ${session.project_name ?? ''}`.toLocaleLowerCase().includes(wanted),
  )
  // Sorting in place is harmless to the caller, because filter has already made a new array. Equal
  // rows keep their order: with c starred, a, b, c become c, a, b.
  return shown.sort((one, other) => Number(favorites.has(other.id)) - Number(favorites.has(one.id)))
}

function sessionRow(session: SessionState, { server, own }: Tree) {
  // A session without an end of sharing gets 0, which lies in the past, so it shows no badge. The
  // value is in seconds and is multiplied by 1,000 to compare with the clock.
  const { id, title, shared_until = 0 } = session
  // Ids are compared only on the own server, so a session elsewhere with the same id is not marked
  // as current.
  const active = own && id === store.current?.id
  // Empty parts are dropped before joining: agent and status give two parts with a dot between,
  // while a remote session, whose first part is false, shows its status with no leading dot.
  const state = [own && agentName(session), sidebarSessionLabel(session)].filter(Boolean).join(' · ')
  return html`<div class="session-entry">
    <button class="session-row ${own ? (active ? 'active' : '') : 'remote-session'}" type="button" data-id=${id}
      aria-current=${active ? 'true' : nothing} @click=${() => server.openSession(id)}
      @pointerdown=${holdToRename('sessions', session, server)}>
      <i class="dot ${sessionStatusClass(session)}"></i>
      <span><b class="cut">${title}</b><small class="cut">${state}${
        shared_until * 1_000 > Date.now() ? sharingBadge() : nothing
      }</small></span>
    </button>
    ${isUnread(session, server.id) ? unreadDot() : nothing}
    ${own ? [starButton(id), treeButton('session-menu', 'ellipsis', '会话菜单', () => sessionMenu(id))] : nothing}
  </div>`
}

const sharingBadge = () =>
  html`<i class="sharing-badge" role="img" title="共享已开启" aria-label="共享已开启">${icon('users')}</i>`

function treeButton(name: string, symbol: IconName, title: string, click: () => unknown) {
  return iconButton({ name, icon: symbol, title, small: true, click })
}

/**
 * Returns the handler for pointerdown. The rename is only a callback given to startHold, so the
 * press alone does not trigger it.
 */
function holdToRename(kind: RenameKind, item: ProjectRecord | SessionState, server: TreeServer) {
  return (event: PointerEvent) => startHold(event, () => renameSidebarItem(kind, item, server))
}
