/*
 * Draws the page of a group's members, from which a member can be added or edited. One load holds
 * the rows, and the page is drawn from its value and error. Opening a dialog hands those rows on
 * through `returnTo`, so that leaving it without a change can show them again, while a change
 * brings a fresh read.
 */
import { html } from 'lit-html'
import { openPage } from '../../shell/frame/dialog'
import { lateDoor } from '../../shell/frame/late'
import { pageLoad } from '../../shell/frame/loads'
import { emptyState, iconButton } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { labelOf, statuses } from '../../shell/text'
import { readGroup } from '../group-host'
import { backToChat } from '../page-parts'
import { agentGlyph, groupRoleColor } from '../roles'
import type { GroupMember } from '../types'
import { showGroupAdd } from './member-add'

const editGroupMember = lateDoor(() => import('./member-editor'), 'editGroupMember')

/**
 * The shared labels come first, so an entry below replaces a shared one with the same key.
 */
const statusLabels = {
  ...statuses,
  running: '工作中',
  completed: '空闲',
  idle: '空闲',
  error: '异常',
  approval: '待授权',
  starting: '连接中',
}

/** With the members that were `known` when the page was left, it comes back at once and in its place. */
export function showGroupMembers(gid: string, known?: GroupMember[]): void {
  const page = openPage('group-members', '群成员与角色', { back: backToChat(gid), place: gid, top: !known })
  const members = pageLoad(page.signal, async () => (await readGroup(gid)).members, draw)

  function rowView(member: GroupMember) {
    const { name, agent, status } = member
    // `members.value` is read at the click, not when the row is drawn, so the way back carries the
    // newest rows.
    const click = () => editGroupMember(gid, member, returnTo(gid, members.value))
    return html`<div class="row group-member">
      <span class="group-mark" style="--role: ${groupRoleColor(member)}">${agentGlyph(agent)}</span>
      <span class="words">
        <b class="cut">${name}</b>
        <small data-state=${status}>${labelOf(statusLabels, status, '不可用')}</small>
      </span>
      ${iconButton({ icon: 'settings-2', title: '成员设置', label: `${name}的设置`, click })}
    </div>`
  }

  const listView = (rows: GroupMember[]) =>
    rows.length
      ? html`<div class="sheet">${repeat(rows, ({ id }) => id, rowView)}</div>`
      : emptyState('users', '还没有成员', '添加已有会话，或新建带角色的会话。最多 16 名成员。')

  function draw(): void {
    const { value, error } = members
    // The count stays even when a later read fails. With no rows yet, an error empties the note
    // instead of leaving it at "loading".
    page.draw(html`
      <div class="toolbar">
        <span class="note">${value ? `${value.length} 位成员` : error ? '' : '正在加载…'}</span>
        ${iconButton({
          id: 'group-add',
          icon: 'plus',
          title: '添加成员',
          click: () => addGroupMember(gid, value),
        })}
      </div>
      ${members.view(listView)}`)
  }

  // Known rows go in before the read begins, so they can show while it runs. It runs in either
  // case, since they may be out of date.
  if (known) members.set(known)
  void members.reload()
}

export function addGroupMember(gid: string, known?: GroupMember[]): void {
  showGroupAdd(gid, returnTo(gid, known))
}

function returnTo(gid: string, known?: GroupMember[]) {
  // After a change the old rows are dropped, because they would show the list as it was before.
  return { unchanged: () => showGroupMembers(gid, known), changed: () => showGroupMembers(gid) }
}
