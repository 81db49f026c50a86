/*
 * Draws a share as a row of a list and as an opened view with tabs for access, capabilities and
 * guests. `shareDetail` returns a function that builds the markup, and that function's closure
 * holds the chosen tab and the unsaved ticks. Changes on the host run through the `act` and
 * `endToken` of the surrounding page; deletion opens a dialog of its own first. Whether a share is
 * live is worked out again at each drawing, so one that expires changes its look at the next.
 */
import { html, nothing } from 'lit-html'
import { dateAndTime } from '../shell/dates'
import { openPage } from '../shell/frame/dialog'
import { tabs } from '../shell/frame/fields'
import { icon } from '../shell/frame/icons'
import { commandButton, emptyState, iconButton } from '../shell/frame/parts'
import { hooks } from '../shell/hooks'
import { copyText } from '../shell/text'
import { isLive, type SessionShare, type ShareParticipant } from './records'
import { capabilitiesOf, shareCapabilityFields } from './share-capabilities'
import { copyField } from './share-fields'
import {
  capabilitySaves,
  deleteShare,
  removeGuest,
  renewToken,
  revokeShare,
  type SessionSharing,
} from './shares'

/** What an open share needs of the page around it. */
interface DetailPlace {
  /** Changes something on the host, and reads the page anew. */
  act(event: Event, work: () => Promise<unknown>): void
  /** The same, and reads it also where the outcome is in doubt. */
  endToken(event: Event, work: () => Promise<unknown>): void
  /**
   * Has to call the view function again: a new tab or tick is only stored in variables and shows
   * up at the next drawing.
   */
  draw(): void
  close(): void
}

/**
 * `panels` is looked up by these same keys, so a new tab needs an entry in both.
 */
const tabLabels = { access: '访问', capabilities: '权限', guests: '访客' }

export function shareRow(share: SessionShare, open: () => void) {
  return html`<button id="share-row-${share.id}" class="row share-row" type="button" @click=${open}>
    ${headView(share, icon('chevron-right'))}
  </button>`
}

/**
 * Shared by the list and the open view; only the list passes an `end`, its arrow.
 */
function headView(share: SessionShare, end: unknown = nothing) {
  const live = isLive(share, Date.now())
  // Being over comes before the role: a revoked read-only share is shown as "已失效", not as "只读".
  const state = !live ? '已失效' : share.role === 'view' ? '只读' : '协作'
  return html`<i class="dot ${live ? 'online' : 'muted'}"></i>
    <span class="words">
      <b class="cut">${share.name}</b>
      <small>${state} · ${dateAndTime(share.expires * 1_000)} 到期</small>
    </span>
    <span class="note">${share.participants.length} 在线${end}</span>`
}

/** Gives the view of one share. Its tab and its ticks live as long as that view is used. */
export function shareDetail(
  sharing: SessionSharing,
  share: SessionShare,
  { act, endToken, draw, close }: DetailPlace,
) {
  const { id } = share
  // Read once, when the view is made. A token renewed later appears only in a view that is made
  // after it.
  const token = sharing.tokens.get(id) ?? ''
  let tab: keyof typeof tabLabels = 'access'
  // The ticks are a separate set with the defaults filled in, so `share` stays as the host gave it
  // until something is saved and read again.
  let capabilities = capabilitiesOf(share.capabilities)
  const saveCapabilities = capabilitySaves(sharing, id)

  function accessView(live: boolean) {
    // A token that is not kept here can't be copied, only replaced, and replacing it puts the
    // present guests out.
    const kept = token ? '令牌已保存在本机' : '本机未保存令牌，可重新生成；现有访客将退出。'
    return html`${copyField('访问地址', share.url)}
      <p class="note">${live ? kept : '共享已失效'}</p>
      <div class="button-pairs share-actions">
        ${commandButton({
          text: '复制共享令牌',
          icon: 'key-round',
          disabled: !live || !token,
          click: () => copyText(token),
        })}
        ${commandButton({
          text: '重新生成令牌',
          title: '重新生成令牌并使现有访客退出',
          icon: 'refresh-cw',
          ends: true,
          disabled: !live,
          click: event => endToken(event, () => renewToken(sharing, id)),
        })}
        ${commandButton({
          text: '撤销共享',
          icon: 'unlink',
          danger: true,
          disabled: !live,
          click: event => endToken(event, () => revokeShare(sharing, id)),
        })}
        ${commandButton({ text: '删除共享', icon: 'trash-2', click: () => confirmDelete(sharing, share) })}
      </div>`
  }

  function capabilitiesView(live: boolean) {
    // A share that is over has nothing to open or close, so its tab stays empty.
    if (!live) return nothing
    // The ticks are read when the work runs, not when the button is drawn, so the latest set is
    // sent.
    const save = (event: Event) => act(event, () => saveCapabilities(capabilities, share))
    // Stores the whole new set and redraws at once, because each box works out its next value from
    // the set it was drawn with.
    return html`${shareCapabilityFields(capabilities, ticked => {
      capabilities = ticked
      draw()
    })}
      ${commandButton({ text: '保存开放能力', primary: true, click: save })}`
  }

  function guestsView() {
    // The host needs both ids, as a guest is removed from this one share.
    const row = (guest: ShareParticipant) =>
      guestRow(guest, event => act(event, () => removeGuest(id, guest.id)))
    if (!share.participants.length) return emptyState('users', '暂无在线访客')
    return html`<ul class="sheet">${share.participants.map(row)}</ul>`
  }

  function showTab(chosen: typeof tab): void {
    tab = chosen
    draw()
  }

  // All three are called with whether the share is live; the guests' view ignores it and lists
  // whoever the share still names.
  const panels = { access: accessView, capabilities: capabilitiesView, guests: guestsView }
  // Gives a function, not finished markup, so that each call sees the current tab, ticks and time.
  return () => html`<section class="share-detail">
    <div class="sheet row share-row">${headView(share)}</div>
    <div class="toolbar">
      ${iconButton({
        id: 'share-list-back',
        name: 'toolbar-back',
        icon: 'chevron-left',
        title: '返回共享列表',
        click: close,
      })}
      ${tabs(tabLabels, tab, showTab, false, '共享详情')}
    </div>
    ${panels[tab](isLive(share, Date.now()))}
  </section>`
}

function guestRow({ name, control_until = 0 }: ShareParticipant, remove: (event: Event) => void) {
  // `control_until` is in seconds and `Date.now()` in milliseconds. A seat until 1_700_000_000 is
  // over at 1_700_000_000_000; a missing time counts as 0 and so as no seat.
  const seated = control_until * 1_000 > Date.now()
  return html`<li class="row share-guest">
    ${icon(seated ? 'hand' : 'eye')}
    <span class="words"><b class="cut">${name}</b><small>${seated ? '协作中' : '查看中'}</small></span>
    ${iconButton({ icon: 'user-x', title: '移除此访客', danger: true, click: remove })}
  </li>`
}

function confirmDelete(sharing: SessionSharing, { id, name }: SessionShare): void {
  const page = openPage('delete-session-share', '删除共享', { session: sharing.sid })
  // Cancelling and a finished deletion lead to the same place, the session's sharing page.
  const back = () => hooks.showSessionSharing?.(sharing.sid)
  // The deletion runs only from this second click; the button in the open view merely brings up
  // this dialog.
  const confirm = (event: Event) => page.change(event, () => deleteShare(sharing, id), back)
  page.draw(html`
    <div class="facts share-facts"><b>${name}</b><p>删除共享记录并立即使所有访客退出，原会话与消息保留。</p></div>
    <div class="dialog-actions">
      ${commandButton({ text: '取消', click: back })}
      ${commandButton({ text: '确认删除共享', icon: 'trash-2', danger: true, primary: true, click: confirm })}
    </div>`)
}
