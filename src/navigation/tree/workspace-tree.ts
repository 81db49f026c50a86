/*
 * Turns projects and sessions into the sidebar's tree of agent groups, project folders and session
 * rows, as lit-html templates. A draw reads the search text once, packs it with the server into a
 * Tree and hands that down from groups to folders to rows. Filter, stars and the current session
 * are read from shared state while drawing, so a change there shows only after another draw. The
 * active server is drawn straight into the page; for another server the caller gets the markup and
 * places it.
 */
import { html, nothing, render } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { $ } from '../../shell/frame/elements'
import { type IconName, icon } from '../../shell/frame/icons'
import { iconButton } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { startHold } from '../../shell/frame/touch/hold'
import { hooks } from '../../shell/hooks'
import { activeServerProfile } from '../../shell/host'
import { openSession } from '../../shell/open-session'
import { agentName, store } from '../../shell/store'
import { isUnread, renderNavigationBadges } from '../../shell/sync/read-marks'
import { dotted } from '../../shell/text'
import type { AgentKind, NativeThread, ProjectRecord, SessionState } from '../../shell/types'
import { favorites, starButton } from '../favorites'
import { newSession } from '../new-session'
import { addProject, projectMenu, renameSidebarItem, sessionMenu, showAgentMenu } from '../pages'
import type { RenameKind, RenamingServer } from '../rename'
import { matchesSession, sessionStatusClass, sidebarSessionLabel } from '../session-status'
import { nativeSidebarMarkup, recentThreads } from '../threads/native-threads'
import { foldKey, treeFolder, unreadCount, unreadDot } from './tree-folder'
import { type WorkspaceFolder, type WorkspaceGroup, workspaceGroups } from './workspace-groups'

/** The server whose tree is drawn, and what the tree's buttons do there. */
export interface TreeServer extends RenamingServer {
  /**
   * The result is ignored, so an implementation may return a promise or nothing.
   */
  openSession(sid: string): unknown
  /** A session in a project, or a project where none is named. */
  create(projectId: string, agent: AgentKind): unknown
}

/**
 * Made anew for each draw and passed down unchanged, so that all levels of one tree agree on the
 * search and on whose server it is.
 */
interface Tree {
  server: TreeServer
  /** It is the active server's: only there are stars and menus. */
  own: boolean
  /** What is searched for, in lower case. */
  wanted: string
  /** What is out of view is not laid out, and is told its height. */
  long: boolean
}

/** In px, as the styles have it. */
const rowHeight = 46

const activeServer: TreeServer = {
  id: activeServerProfile,
  openSession,
  // The empty project id is what the plus button of an agent's heading passes; it leads to adding
  // a project, any other id to a new session in that project.
  create: (projectId, agent) => (projectId ? newSession(projectId, '', agent) : addProject('', agent)),
}

/** Draws agents, projects and sessions of the active server, and the badges that count them. */
export function renderSidebar(): void {
  render(sidebarWorkspaceMarkup(store.projects, store.sessions), $('projects'))
  renderNavigationBadges()
  // The hook is optional: where nothing has set it, the call is skipped.
  hooks.renderServerHierarchy?.()
}

/** The tree of one server's lists, as the sidebar's filter and search leave it. */
export function sidebarWorkspaceMarkup(
  projects: ProjectRecord[],
  sessions: SessionState[],
  server = activeServer,
) {
  const wanted = searched()
  // The server is compared by identity, so another object with the same id does not count as the
  // active one. A tree is long from 61 sessions on; with 60 it is laid out in full.
  const tree = { server, own: server === activeServer, wanted, long: sessions.length > 60 }
  const found = recentThreads(server.id, sessions, wanted)
  // The threads come before the groups because their presence alone is enough to make a Codex
  // group, even with no project or session to show.
  const threads = nativeSidebarMarkup(server.id, found, wanted)
  const groups = workspaceGroups(projects, sessions, threads !== nothing)
  if (!groups.length) return html`<p class="note tree-note">暂无项目</p>`
  // Keyed by kind, which is unique among the groups. The threads go to the Codex group alone; the
  // others get an empty list and nothing to append.
  return repeat(
    groups,
    group => group.kind,
    group =>
      group.kind === 'codex' ? groupView(group, tree, found, threads) : groupView(group, tree, [], nothing),
  )
}

/**
 * Blanks around the text are dropped, so a field with only spaces searches for nothing and hides
 * no row.
 */
const searched = () => $<HTMLInputElement>('session-search').value.trim().toLowerCase()

/**
 * Both the filter and the search must agree. An empty search is contained in every text, so then
 * the filter alone decides. Title and project name are joined by a space, so a search can also run
 * from the end of one into the start of the other.
 */
const isWanted = (session: SessionState, wanted: string) =>
  matchesSession(session, store.sessionFilter, favorites) &&
  `${session.title} ${session.project_name ?? ''}`.toLowerCase().includes(wanted)

/** What is searched for or filtered by, if one of these is found by it. */
function searchAmong(wanted: string, sessions: SessionState[], threads: NativeThread[] = []): string {
  // The filter is part of the result, so that changing it counts as a new search: "active" with
  // the text "log" gives "active:log", and without text "active:". Filter "all" with no text gives
  // the empty string, which means no search.
  const search = store.sessionFilter === 'all' ? wanted : `${store.sessionFilter}:${wanted}`
  // An empty search returns at once without looking at the sessions. Threads passed in count as a
  // hit as they are, since the caller has already narrowed them by the text.
  return search && (threads.length || sessions.some(session => isWanted(session, wanted))) ? search : ''
}

/** What is searched for, if something of a server is found by it. */
export function searchOnServer(server: string, sessions: SessionState[]): string {
  const wanted = searched()
  return searchAmong(wanted, sessions, recentThreads(server, sessions, wanted))
}

/**
 * Builds one agent's folder, or that of the ended sessions. Heading, body and unread count are
 * handed over as functions, so treeFolder decides when they are worked out.
 */
function groupView({ kind, folders }: WorkspaceGroup, tree: Tree, threads: NativeThread[], end: unknown) {
  const { server } = tree
  const stopped = kind === 'history'
  return treeFolder({
    key: foldKey(`agent:${kind}`, server.id),
    search: searchAmong(
      tree.wanted,
      folders.flatMap(({ sessions }) => sessions),
      threads,
    ),
    startsOpen: !stopped,
    name: stopped ? 'agent-tree-group stopped-agent-group' : 'agent-tree-group',
    headingName: 'server-agent-heading',
    // Each session stands in one group only, live or ended, so adding up the folders does not
    // count it twice between groups.
    unread: () => folders.reduce((sum, { sessions }) => sum + unreadCount(sessions, server.id), 0),
    heading: () =>
      stopped
        ? html`${icon('history')}<span>未连接会话</span>`
        : html`${icon(`agent-${kind}`)}<span>${agentName({ agent: kind })}</span>`,
    actions: stopped ? nothing : agentActions(kind, server),
    // The folders are keyed by project id, and the native threads, if there are any, follow after
    // the last folder.
    body: () =>
      html`${repeat(
        folders,
        ({ project }) => project.id,
        folder => folderView(folder, kind, tree),
      )}${end}`,
  })
}

/**
 * These stand apart from the heading's content. The empty id asks the server for a new project
 * instead of a session.
 */
function agentActions(agent: AgentKind, server: TreeServer) {
  return [
    treeButton('agent-new', 'plus', '添加项目', () => server.create('', agent)),
    treeButton('agent-menu', 'ellipsis', `${agentName({ agent })} 菜单`, () =>
      showAgentMenu(server.id, agent),
    ),
  ]
}

function folderView({ project, sessions }: WorkspaceFolder, kind: WorkspaceGroup['kind'], tree: Tree) {
  const { server, own } = tree
  // The group of ended sessions belongs to no agent, so a session begun from one of its folders
  // goes to Codex.
  const agent = kind === 'history' ? 'codex' : kind
  // The kind is part of the key because one project can stand under Codex, Claude and the ended
  // sessions at once, and each of these folders keeps its own fold.
  return treeFolder({
    key: foldKey(`project:${kind}:${project.id}`, server.id),
    search: searchAmong(tree.wanted, sessions),
    name: tree.long ? 'project long-tree' : 'project',
    headingName: 'project-title',
    // Counts all sessions of the folder, also those that filter or search hide, so unread ones are
    // not missed.
    unread: () => unreadCount(sessions, server.id),
    heading: open => html`${icon(open ? 'folder-open' : 'folder')}
      <span class="cut" data-project=${project.id} title=${project.path ?? nothing}>${project.name}</span>
      ${project.archived ? html`<small class="badge">已归档</small>` : nothing}`,
    actions: [
      treeButton('project-new', 'plus', '新建会话', () => server.create(project.id, agent)),
      own ? treeButton('project-menu', 'ellipsis', '项目菜单', () => projectMenu(project)) : nothing,
    ],
    hold: holdToRename('projects', project, server),
    body: () => rowsView(sessions, tree),
  })
}

/**
 * Starred rows come first. Filter and search hide rows, never folders; a hidden row stays in the page, because
 * making hundreds anew would be felt at every letter.
 */
function rowsView(sessions: SessionState[], tree: Tree) {
  // Copied first, because sort works in place and the folder's list must keep its order. The sort
  // is stable: of a, b and c with only b starred, the result is b, a, c.
  const rows = [...sessions].sort(
    (one, other) => Number(favorites.has(other.id)) - Number(favorites.has(one.id)),
  )
  // Filtered after sorting, so its last item is also the last visible row on the page, which gets
  // the "last" class.
  const shown = rows.filter(session => isWanted(session, tree.wanted))
  // A set keeps the check for each row cheap when there are hundreds.
  const isShown = new Set(shown)
  // This wrapper lies outside the guard in sessionRow, so its classes and the hidden flag can
  // change at every letter while the row inside stays as it is. With no row shown, the last one is
  // undefined and matches no session.
  const entryView = (session: SessionState) => {
    const active = tree.own && session.id === store.current?.id
    return html`<div class="session-entry ${active ? 'current' : ''} ${session === shown.at(-1) ? 'last' : ''}"
      ?hidden=${!isShown.has(session)}>${sessionRow(session, active, tree)}</div>`
  }
  // The height counts shown rows only: 10 of 200 give 460px. It must follow the row height in the
  // styles, or the list would end too early or leave a gap.
  return html`<div class="project-rows" style=${tree.long ? `height: ${shown.length * rowHeight}px` : nothing}
      ?data-long-tree=${tree.long}>${repeat(rows, session => session.id, entryView)}</div>
    <p class="note tree-note" ?hidden=${shown.length > 0}>暂无会话</p>`
}

function sessionRow(session: SessionState, active: boolean, { server, own }: Tree) {
  const { id, title, shared_until = 0 } = session
  const unread = isUnread(session, server.id)
  // The end of sharing is in seconds and the clock in milliseconds. A missing end counts as 0,
  // which is always past.
  const shared = shared_until * 1_000 > Date.now()
  // The row's template is made again only if one of these values differs from the last draw. The
  // session is compared by identity, so a changed session has to arrive as a new object. Anything
  // else the row shows that can change on its own must be added to this list, as the star is.
  return guard([session, active, unread, shared, favorites.has(id)], () => {
    // For another server the first part is false, so the agent's name is left out there.
    const state = dotted(own && agentName(session), sidebarSessionLabel(session))
    const menu = treeButton('session-menu', 'ellipsis', '会话菜单', () => sessionMenu(id))
    // Star and menu follow the row as siblings, because a button may not contain other buttons.
    return html`<button class="session-row ${own ? (active ? 'active' : '') : 'remote-session'}" type="button"
        data-id=${id} aria-current=${active ? 'true' : nothing} @click=${() => server.openSession(id)}
        @pointerdown=${holdToRename('sessions', session, server)}>
        <i class="dot ${sessionStatusClass(session)}"></i>
        <span>
          <b class="cut">${title}</b>
          <small class="cut">${state}${shared ? sharingBadge() : nothing}</small>
        </span>
      </button>
      ${unread ? unreadDot() : nothing}${own ? [starButton(id), menu] : nothing}`
  })
}

const sharingBadge = () =>
  html`<i class="sharing-badge" role="img" title="共享已开启" aria-label="共享已开启">${icon('users')}</i>`

function treeButton(name: string, symbol: IconName, title: string, click: () => unknown) {
  return iconButton({ name, icon: symbol, title, small: true, click })
}

/**
 * Gives a pointerdown handler; the rename starts from startHold's callback, not from the press
 * itself, so a short tap can still open the session.
 */
function holdToRename(kind: RenameKind, item: ProjectRecord | SessionState, server: TreeServer) {
  return (event: PointerEvent) => startHold(event, () => renameSidebarItem(kind, item, server))
}
