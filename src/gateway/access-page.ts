/*
 * Draws the gateway page from two sources: the catalogue, loaded through `pageLoad`, and two local
 * variables, the search text and the key just created. Creating or revoking a key edits the loaded
 * list in place of a new request, while refreshing a source loads the catalogue again. The drawing
 * itself goes through `draw`, which shows a loading state until there is a catalogue.
 */
import './gateway.css'
import { html, nothing } from 'lit-html'
import { openPage } from '../shell/frame/dialog'
import { disclosure } from '../shell/frame/disclosure'
import { pageLoad } from '../shell/frame/loads'
import { commandButton, iconButton, loadingState, searchField } from '../shell/frame/parts'
import { repeat } from '../shell/frame/repeat'
import { activeServerProfile } from '../shell/host'
import { copyText } from '../shell/text'
import type { GatewayAccessKey, GatewayCatalog, GatewayModel, GatewaySource } from './gateway-host'
import { createAccessKey, readCatalog, refreshSource, revokeAccessKey } from './gateway-host'
import { mostRows } from './model-options'

/** How other programs reach the gateway: its address, their keys, and the models that they can ask for. */
export function showModelGateway(profile = activeServerProfile): void {
  const page = openPage('model-gateway', 'Vantle Gateway · 虚拟供应商', { place: profile })
  const catalog = pageLoad(page.signal, () => readCatalog(profile), draw)
  let query = ''
  /** It can be copied until the page is left, and is never drawn. */
  let newKey = ''

  // Takes a new key only from `create`. Revoking passes none, so the offer to copy disappears
  // whichever key was revoked. `newKey` is set before the catalogue, because nothing here calls
  // `draw` afterwards.
  function showKeys(change: (keys: GatewayAccessKey[]) => GatewayAccessKey[], key = ''): void {
    newKey = key
    // There is a value by now: the buttons that lead here are part of `view`, which needs a loaded
    // catalogue.
    catalog.set({ ...catalog.value!, keys: change(catalog.value!.keys) })
  }

  // The host returns the secret here along with the id. Only the id and a label enter the list;
  // the secret goes to `newKey` alone.
  const create = (event: Event) =>
    page.change(
      event,
      () => createAccessKey(profile, '外部客户端'),
      ({ id, key }) => showKeys(keys => [{ id, label: '外部客户端 · 新建' }, ...keys], key),
    )

  const revoke = (event: Event, id: string) =>
    page.change(
      event,
      () => revokeAccessKey(profile, id),
      () => showKeys(keys => keys.filter(key => key.id !== id)),
    )

  // With a warning the page shows it and keeps the catalogue as it was. Otherwise a reload brings
  // in the source's new models and count.
  const refresh = (event: Event, id: string) =>
    page.change(
      event,
      () => refreshSource(profile, id),
      ({ warning }) => (warning ? page.fail(warning) : catalog.reload()),
    )

  // Lower-cased here because `view` compares it with lower-cased names. An empty query is part of
  // every name, so it lets all models through.
  function search(text: string): void {
    query = text.trim().toLowerCase()
    draw()
  }

  const keyRow = ({ id, label }: GatewayAccessKey) =>
    html`<li><span>${label}</span>
      ${iconButton({ icon: 'trash-2', title: '撤销密钥', danger: true, click: event => revoke(event, id) })}</li>`

  const sourceRow = ({ id, name, modelCount = 0 }: GatewaySource) =>
    html`<li><span>${name} · ${modelCount} 个模型</span>
      ${iconButton({ icon: 'refresh-cw', title: '刷新模型来源', click: event => refresh(event, id) })}</li>`

  const view = ({ baseUrl = '', keys, sources, data }: GatewayCatalog) => html`
    <p class="note">一个虚拟供应商，多家模型来源。对外使用 OpenAI Responses 协议，接入方只需选择模型。</p>
    <label class="field">网关地址<input class="mono" readonly .value=${baseUrl}></label>
    <div class="button-pairs">
      ${commandButton({ text: '复制地址', icon: 'copy', click: () => copyText(baseUrl) })}
      ${commandButton({ text: '创建访问密钥', icon: 'key-round', primary: true, click: create })}
    </div>
    <p class="note">当前仅向本机开放，外部使用 SSH 端口转发。App 会话自动分配凭据，无需手动填写。</p>
    ${disclosure({ summary: '访问密钥管理', content: () => rowsView(keys, keyRow, '尚未创建外部访问密钥') })}
    ${newKey ? newKeyView(newKey) : nothing}
    <section class="section">
      <header><h2>模型来源</h2></header>
      ${rowsView(sources, sourceRow, '请先在服务器的供应商管理中添加或导入模型来源，无需应用全局配置。')}
    </section>
    <section class="section">
      <header><h2>聚合模型目录</h2></header>
      ${searchField({ label: '搜索模型或来源', input: search })}
      ${modelsView(data.filter(({ displayName = '' }) => displayName.toLowerCase().includes(query)))}
    </section>`

  function draw(): void {
    page.draw(catalog.view(view, loadingState('正在读取模型目录…')))
  }

  // Stands last because drawing uses `view` and the row functions, which are constants and can't
  // be read before their lines have run.
  void catalog.reload()
}

/**
 * Rows are keyed by id, so ids must be unique within a list. An empty list gives way to the hint
 * in `empty`.
 */
function rowsView<T extends { id: string }>(rows: T[], rowView: (row: T) => unknown, empty: string) {
  if (!rows.length) return html`<p class="note">${empty}</p>`
  return html`<ul class="sheet gateway-rows">${repeat(rows, row => row.id, rowView)}</ul>`
}

/**
 * The key goes to the click handler only. Put into the template, it would be readable in the page,
 * which the test rules out.
 */
function newKeyView(key: string) {
  return html`<div class="banner" role="status">
    <div>密钥仅显示此次，请复制后妥善保管。它只允许模型请求，不能管理主机或会话。</div>
    ${commandButton({ text: '复制新密钥', small: true, click: () => copyText(key) })}
  </div>`
}

/**
 * A click copies the id, even where the row shows a display name; an empty name falls back to the
 * id.
 */
function modelsView(models: GatewayModel[]) {
  const row = ({ id, displayName }: GatewayModel) =>
    html`<button type="button" @click=${() => copyText(id)}>
      <span>${displayName || id}</span><span class="note">复制 ID</span>
    </button>`
  // The cut comes after the search, so a narrower query can bring up models that were beyond it.
  // The note spells out its number, which has to follow any change of `mostRows`.
  return html`<div class="sheet gateway-rows" ?hidden=${!models.length}>${models.slice(0, mostRows).map(row)}</div>
    ${models.length > mostRows ? html`<p class="note">仅显示前 100 个，请搜索缩小范围。</p>` : nothing}`
}
