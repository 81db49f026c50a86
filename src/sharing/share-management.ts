import './sharing.css'
import { html } from 'lit-html'
import { openPage } from '../shell/frame/dialog'
import { disclosure } from '../shell/frame/disclosure'
import { $ } from '../shell/frame/elements'
import { pageLoad } from '../shell/frame/loads'
import { commandButton, emptyState, loadingState } from '../shell/frame/parts'
import { store } from '../shell/store'
import { dotted } from '../shell/text'
import { failureStatus } from '../shell/transport'
import type { SessionShare } from './records'
import { createSessionShare } from './share-create'
import { shareDetail, shareRow } from './share-detail'
import { limitField } from './share-fields'
import { limitSaves, readSharing, type SessionSharing } from './shares'

/** The shares of a session. Every change opens it anew, with what the host has then. */
export function showSessionSharing(sid: string): void {
  const session = store.sessions.find(({ id }) => id === sid)
  if (!session) return
  const page = openPage('session-sharing', '共享会话', { session: sid, place: sid })
  const list = pageLoad(page.signal, () => readSharing(sid), draw)
  const saveLimit = limitSaves(sid)
  const readAnew = () => showSessionSharing(sid)
  /** The host may refuse a change for what has become of a share meanwhile: the list then shows that. */
  const act = (event: Event, work: () => Promise<unknown>) =>
    page.change(
      event,
      () =>
        work().catch(error => {
          void list.refresh()
          throw error
        }),
      readAnew,
    )
  /** For what ends a token: without a reply it may have ended, and must not be offered as the good one. */
  const endToken = (event: Event, work: () => Promise<unknown>) =>
    act(event, () =>
      work().catch(error => {
        if (!failureStatus(error) && !page.signal.aborted) readAnew()
        throw error
      }),
    )
  /** The view of the share that is open. It has the page to itself. */
  let detail: (() => unknown) | undefined
  let typedLimit: string | undefined

  function show(view: typeof detail, focus: string): void {
    detail = view
    page.clearError()
    draw()
    $('modal-body').scrollTop = 0
    page.part(focus).focus({ preventScroll: Boolean(view) }) // the button that was pressed has gone
  }

  function open(sharing: SessionSharing, share: SessionShare): void {
    const close = () => show(undefined, `share-row-${share.id}`)
    show(shareDetail(sharing, share, { act, endToken, draw, close }), 'share-list-back')
  }

  function settingsView(sharing: SessionSharing) {
    const { serviceUrl, accessUrl, controllers, maxControllers } = sharing
    const limit = () => typedLimit ?? String(maxControllers)
    const save = (event: Event) => act(event, () => saveLimit(Number(limit()), sharing))
    const addresses = dotted(
      `本地服务：${serviceUrl || '更新连接服务后可查看'}`,
      accessUrl && accessUrl !== serviceUrl && `共享入口：${accessUrl}`,
    )
    return html`<p class="note share-addresses">${addresses}</p>
      <form class="field-with-button share-field" @submit=${save}>
        ${limitField('共享协作人数上限', limit(), value => (typedLimit = value))}
        ${commandButton({ text: '保存人数上限' })}
      </form>
      <p class="note">在线协作 ${controllers.length} / ${maxControllers} · 不包含 App 本端</p>`
  }

  function listView(sharing: SessionSharing) {
    const { shares } = sharing
    const create = () => createSessionShare(sharing)
    const row = (share: SessionShare) => shareRow(share, () => open(sharing, share))
    return html`<div class="share-heading">
        <h3 class="cut">${session?.title}</h3>
        ${commandButton({ id: 'share-create', text: '创建共享', icon: 'plus', primary: true, click: create })}
      </div>
      ${disclosure({ summary: '协作设置与服务地址', name: 'share-settings', content: () => settingsView(sharing) })}
      ${shares.length ? html`<div class="sheet">${shares.map(row)}</div>` : emptyState('users', '暂无共享')}`
  }

  function draw(): void {
    page.draw(detail?.() ?? list.view(listView, loadingState('正在读取共享设置…')))
  }

  void list.reload()
}
