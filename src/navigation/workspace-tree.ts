import { html, nothing, render } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { openSession } from '../conversation/messages/recent-sessions'
import { $ } from '../shell/frame/elements'
import { icon } from '../shell/frame/icons'
import { iconButton } from '../shell/frame/parts'
import { hooks } from '../shell/hooks'
import { profileKey, readText, writePreference } from '../shell/host'
import { agentName, store } from '../shell/store'
import { isUnread, renderNavigationBadges } from '../shell/sync/read-marks'
import type { SessionState } from '../shell/types'
import { favorites, starButton } from './favorites'
import { newSession } from './new-session'
import { matchesSession, sessionStatusClass, sidebarSessionLabel } from './session-status'
import { type WorkspaceFolder, type WorkspaceGroup, workspaceGroups } from './workspace-groups'

/** Draws agents, projects and sessions of the active server, and the badges that count them. */
export function renderSidebar(): void {
  const groups = workspaceGroups(store.projects, store.sessions)
  render(
    groups.length
      ? repeat(groups, group => group.kind, groupView)
      : html`<p class="note tree-note">暂无项目</p>`,
    $('projects'),
  )
  renderNavigationBadges()
}

function groupView({ kind, folders }: WorkspaceGroup) {
  const stopped = kind === 'history'
  return treeFolder({
    key: profileKey(`agent:${kind}`),
    startsOpen: !stopped,
    name: stopped ? 'agent-tree-group stopped-agent-group' : 'agent-tree-group',
    sessions: folders.flatMap(folder => folder.sessions),
    heading: () =>
      stopped
        ? html`${icon('history')}<span>未连接会话</span>`
        : html`${icon(`agent-${kind}`)}<span>${agentName({ agent: kind })}</span>`,
    body: () =>
      repeat(
        folders,
        ({ project }) => project.id,
        folder => folderView(folder, kind),
      ),
  })
}

function folderView({ project, sessions }: WorkspaceFolder, kind: WorkspaceGroup['kind']) {
  const agent = kind === 'history' ? 'codex' : kind
  const add = iconButton({
    icon: 'plus',
    title: '新建会话',
    name: 'project-new',
    small: true,
    click: () => newSession(project.id, '', agent),
  })
  return treeFolder({
    key: profileKey(`project:${kind}:${project.id}`),
    name: 'project',
    sessions,
    heading: open =>
      html`${icon(open ? 'folder-open' : 'folder')}<span class="cut" data-full-path=${project.path ?? nothing}>${project.name}</span>${add}`,
    body: () => {
      const rows = shownRows(sessions)
      return rows.length
        ? repeat(rows, session => session.id, sessionRow)
        : html`<p class="note tree-note">暂无会话</p>`
    },
  })
}

/** Filter and search take rows away, never folders. Starred rows come first. */
function shownRows(sessions: SessionState[]): SessionState[] {
  const wanted = $<HTMLInputElement>('session-search').value.trim().toLocaleLowerCase()
  const shown = sessions.filter(
    session =>
      matchesSession(session, store.sessionFilter, favorites) &&
      `${session.title} ${session.project_name ?? ''}`.toLocaleLowerCase().includes(wanted),
  )
  return shown.sort((one, other) => Number(favorites.has(other.id)) - Number(favorites.has(one.id)))
}

function sessionRow(session: SessionState) {
  const { id, title, shared_until = 0 } = session
  const active = id === store.current?.id
  const state = [agentName(session), sidebarSessionLabel(session)].filter(Boolean).join(' · ')
  return html`<div class="session-entry">
    <button class=${active ? 'session-row active' : 'session-row'} type="button" data-id=${id}
      aria-current=${active ? 'true' : nothing} @click=${() => openSession(id)}>
      <i class="dot ${sessionStatusClass(session)}"></i><span><b class="cut">${title}</b><small class="cut">${state}${
        shared_until * 1_000 > Date.now()
          ? html`<i class="sharing-badge" role="img" title="共享已开启" aria-label="共享已开启">${icon('users')}</i>`
          : nothing
      }</small></span>
    </button>${
      isUnread(session) ? html`<i class="unread" role="img" aria-label="有未读回复"></i>` : nothing
    }${starButton(id)}${
      hooks.sessionMenu
        ? iconButton({
            icon: 'ellipsis',
            title: '会话菜单',
            name: 'session-menu',
            small: true,
            click: () => hooks.sessionMenu?.(id),
          })
        : nothing
    }</div>`
}

interface TreeFolder {
  /** The name under which the device remembers whether it is open. */
  key: string
  startsOpen?: boolean
  /** Its class. */
  name: string
  /** All sessions inside: a closed folder counts those with an unread answer. */
  sessions: SessionState[]
  heading(open: boolean): unknown
  body(): unknown
}

/** A folder of the tree, which stays as the user has left it. */
export function treeFolder({ key, startsOpen = true, name, sessions, heading, body }: TreeFolder) {
  const open = readText(`tree:${key}`, startsOpen ? 'open' : 'closed') !== 'closed'
  const unread = open ? 0 : sessions.filter(session => isUnread(session)).length
  const toggle = (event: Event) => {
    event.preventDefault() // the template opens and closes it
    if ((event.target as Element).closest('button')) return
    writePreference(`tree:${key}`, open ? 'closed' : 'open')
    renderSidebar()
  }
  return html`<details class=${name} ?open=${open}>
    <summary class=${name === 'project' ? 'project-title' : 'server-agent-heading'} @click=${toggle}>${heading(open)}${
      unread
        ? html`<i class="completion-unread" role="img" aria-label="${unread} 个未读回复">${unread}</i>`
        : nothing
    }</summary>
    ${open ? body() : nothing}
  </details>`
}
