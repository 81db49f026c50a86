/*
 * Draws the switch between sessions and groups at the sidebar's foot and, in groups mode, the
 * server choice, the search field and the list of groups. Everything is drawn afresh from shared
 * state, the list's load and the search text kept here, so whoever changes one of these calls
 * `renderGroupSidebar` to show it. Clicks mostly go out through `hooks`, which leaves opening a
 * chat or changing the server to other modules.
 */
import { html, nothing, render } from 'lit-html'
import { unreadDot } from '../navigation/tree/tree-folder'
import { errorText } from '../shell/errors'
import { $ } from '../shell/frame/elements'
import { icon } from '../shell/frame/icons'
import { lateDoor } from '../shell/frame/late'
import { toast } from '../shell/frame/notices'
import { choice } from '../shell/frame/option-picker'
import { failureBanner, iconButton, searchField } from '../shell/frame/parts'
import { repeat } from '../shell/frame/repeat'
import { showSidebar } from '../shell/frame/views'
import { hooks } from '../shell/hooks'
import { activeServerProfile, readText } from '../shell/host'
import { store } from '../shell/store'
import { isUnread } from '../shell/sync/read-marks'
import { groupLabel, listLoad, loadGroups } from './group-list'
import { groupUnread } from './reads'
import { groups } from './state'
import type { GroupSummary } from './types'

export const createAgentGroup = lateDoor(() => import('./lifecycle/create'), 'createAgentGroup')

/**
 * Kept outside the drawing functions so that it outlives each redraw. It is stored trimmed and in
 * lower case, because `listView` compares it with lower-case names.
 */
let query = ''

/** Draws the switch at the sidebar's foot, with its dots, and the list of groups while it shows. */
export function renderGroupSidebar(): void {
  render(switchView(), $('sidebar-foot'))
  // The foot is drawn before this check because the switch and its dots show in both modes.
  if (groups.mode !== 'groups') return
  render(headView(), $('group-sidebar-head'))
  render(listView(), $('group-list'))
}

function switchView() {
  // Only the stored text "false" turns the dots off; with any other value they stay on.
  const dots = readText('navigation-badges') !== 'false'
  const side = (mode: string, text: string, unread: boolean, click: () => unknown) =>
    html`<button id="sidebar-${mode}" type="button" aria-pressed=${groups.mode === mode}
      @click=${click}>${text}${
        unread ? html`<i class="unread" role="img" aria-label="有未读消息"></i>` : nothing
      }</button>`
  return html`<div class="segmented" role="group" aria-label="会话类型">
    ${side('sessions', '会话', dots && store.sessions.some(session => isUnread(session)), showSessions)}
    ${side('groups', '群聊', dots && groups.rows.some(groupUnread), () => hooks.openPreferredGroupChat?.())}
  </div>`
}

function showSessions(): void {
  hooks.setChatSidebarMode?.('sessions')
  showSidebar(true)
}

function headView() {
  // An empty name is passed over as well as a missing one: the host stands in, then the id.
  const servers = store.serverProfiles.map(({ id, name, host }) => ({ value: id, text: name || host || id }))
  // Without any profiles the choice still needs an option that matches its value, so the active
  // server gets one.
  const options = servers.length ? servers : [{ value: activeServerProfile, text: '当前服务器' }]
  const search = (text: string) => {
    query = text.trim().toLowerCase()
    renderGroupSidebar()
  }
  return html`
    <div class="group-server">
      <div class="field"><span>群所在服务器</span>
        ${choice({
          id: 'group-server',
          label: '群所在服务器',
          value: activeServerProfile,
          options,
          change: changeServer,
        })}
      </div>
      ${iconButton({ icon: 'x', title: '关闭', name: 'drawer-only', click: () => showSidebar(false) })}
    </div>
    ${searchField({ id: 'group-search', label: '搜索群聊', input: search })}
    <div class="tree-title">
      <span>群聊</span>
      ${iconButton({
        id: 'group-create',
        icon: 'plus',
        title: '创建群聊',
        small: true,
        click: () => createAgentGroup(),
      })}
    </div>`
}

function changeServer(profile: string): void {
  // Choosing the server that is already active must not activate it again.
  if (profile === activeServerProfile) return
  // If the hook isn't set, the optional call skips the `catch` too, so nothing happens. A failed
  // activation shows as a toast.
  hooks.activateServer?.(profile, 'chat').catch(error => toast(errorText(error)))
}

function listView() {
  const { loading, error } = listLoad
  const rows = groups.rows.filter(({ name }) => name.toLowerCase().includes(query))
  // "Loading" stands only while there are no groups at all. With three loaded and a search that
  // fits none, the text is about the search, even during a reload.
  const none = loading && !groups.rows.length ? '正在加载群聊…' : '暂无匹配群聊，可点击上方加号创建。'
  // After an error the note is left out, since an empty list then doesn't mean that there are no
  // groups. Rows already read stay below the banner.
  return html`${failureBanner(error, loadGroups)}
    ${repeat(rows, row => row.id, rowView)}
    ${rows.length || error ? nothing : html`<p class="note" role="status">${none}</p>`}`
}

function rowView(row: GroupSummary) {
  // With no chat open the right side is undefined, so no row is marked as current.
  return html`<button class="row" type="button" data-group=${row.id} aria-current=${row.id === groups.chat?.gid}
    @click=${() => hooks.showAgentGroup?.(row.id)}>
    ${row.working_count ? icon('loader-circle', 'spin') : icon('users')}
    <span class="words"><b class="cut">${row.name}</b><small>${groupLabel(row)}</small></span>
    <span class="end">${groupUnread(row) ? unreadDot() : nothing}${icon('chevron-right')}</span>
  </button>`
}
