/*
 * Renders a server's gateway page: its status, its suppliers, and the ways into the dialogs that
 * change them. `readGateway` joins two reads into one value, `pageLoad` keeps it, and `draw` puts
 * it on the page together with the local state: notices, search and running refreshes. Dialogs
 * that change the configuration report to `reopen`, which starts over with one notice, while the
 * model list only has the data read anew. The module remembers the latest page, so that showing
 * another one ends the one before.
 */
import './gateway.css'
import { html, nothing, render } from 'lit-html'
import { errorText } from '../shell/errors'
import { icon } from '../shell/frame/icons'
import { pageLoad } from '../shell/frame/loads'
import { commandButton, iconButton, loadingState, searchField } from '../shell/frame/parts'
import { repeat } from '../shell/frame/repeat'
import { gatewayModelList, type ModelList } from './catalogue-dialog'
import { gatewayConfigConfirm, gatewayImportDialog } from './config-dialogs'
import type { GatewayCatalog, GatewayConfiguration, GatewaySupplier } from './gateway-host'
import { readCatalog, readConfiguration, refreshSource } from './gateway-host'
import { modelIdView } from './model-id'
import { mostRows } from './model-options'
import { statusCard } from './status-card'
import { gatewayDeleteSupplier, gatewaySearchEditor, gatewaySupplierEditor } from './supplier-dialogs'
import { gatewayViewport } from './viewport'

interface Gateway extends GatewayConfiguration {
  catalog: GatewayCatalog
}

interface Notice {
  text: string
  failed?: boolean
  /** Whose refresh it tells of. */
  supplier?: string
}

/**
 * Short names for the cards. A protocol that is not listed here is shown as the host names it.
 */
const protocols = { responses: 'Responses', chat_completions: 'Chat Completions', anthropic: 'Messages' }

async function readGateway(profile: string): Promise<Gateway> {
  // Both reads run at once, and if either fails the whole read fails, so the page does not pair a
  // new configuration with an older catalogue.
  const [configuration, catalog] = await Promise.all([readConfiguration(profile), readCatalog(profile)])
  return { ...configuration, catalog }
}

let latest: AbortController | undefined

/** A server's suppliers, and whether Codex uses them. The page ends with its element, or with the next one. */
export function showConfiguration(root: HTMLElement, profile: string): void {
  const life = new AbortController()
  // The former page's load hangs on this signal. It has to end before the new page takes over, as
  // both may draw into the same element.
  latest?.abort()
  latest = life
  const load = pageLoad(life.signal, () => readGateway(profile), draw)
  const refreshing = new Set<string>()
  // Belongs to the page and not to a dialog, so test results are still there when a model list is
  // closed and opened again.
  const probes: ModelList['probes'] = new Map()
  let notices: Notice[] = []
  let query = ''

  // Serves as `done` for the dialogs and, without a message, for detecting again, which just
  // clears the notices. With `probes` emptied, models show the test results that the catalogue
  // brings.
  function reopen(message = ''): void {
    notices = message ? [{ text: message }] : []
    probes.clear()
    void load.reload()
  }

  /** Refreshes that run side by side are all heard: none takes the other's notice away. */
  async function refresh({ id, name }: GatewaySupplier): Promise<void> {
    // Old notices go only if no refresh is under way. If B starts while A is still running,
    // nothing is cleared, and both results end up in the list.
    if (!refreshing.size) notices = []
    refreshing.add(id)
    draw()
    try {
      const { warning } = await refreshSource(profile, id)
      // Awaited before the notice is added, so the success is told once the new list has been
      // read. An error thrown here is reported like a failed refresh.
      await load.refresh()
      notices.push({ text: warning || '模型列表已更新并保存', supplier: name })
    } catch (error) {
      notices.push({ text: errorText(error), failed: true, supplier: name })
    }
    // Reached after success and failure alike, since the `catch` does not throw on. Without it the
    // card would stay marked as refreshing.
    refreshing.delete(id)
    draw()
  }

  function search(text: string): void {
    query = text.trim().toLowerCase()
    draw()
  }

  function showModels({ catalog }: Gateway, supplier?: GatewaySupplier): void {
    const { data, sources } = catalog
    // `changed` is `load.refresh` and not `reopen`: the open dialog shares `probes` with the page,
    // and `reopen` would empty the map and drop the notices.
    const all = { profile, title: '全部聚合模型', models: data, sources, probes, changed: load.refresh }
    if (!supplier) {
      gatewayModelList(all)
      return
    }
    const { id, name } = supplier
    // If a model names its supplier by id, the id alone decides, so two suppliers of the same name
    // do not mix. The name counts only for models without an id.
    const models = data.filter(row => (row.sourceId ? row.sourceId === id : row.sourceName === name))
    const updated = sources.find(source => source.id === id)?.updated
    gatewayModelList({ ...all, title: name, models, sourceId: id, updated })
  }

  function supplierCard(gateway: Gateway, row: GatewaySupplier) {
    const { catalog, suppliers } = gateway
    const edit = () => gatewaySupplierEditor(profile, row, reopen, suppliers)
    // A supplier that the catalogue does not know yet falls back to an empty object: it shows 0
    // models and no search of its own.
    const { modelCount = 0, searchRoute } = catalog.sources.find(({ id }) => id === row.id) ?? {}
    const editSearch = () => gatewaySearchEditor(profile, row, catalog, reopen)
    const searcher = searchRoute?.search_model
    const key = row.hasKey ? '密钥已保存' : html`<span class="wait">缺少密钥</span>`
    const update = { spinning: refreshing.has(row.id), click: () => refresh(row) }
    const searchLine = html`<p class="note gateway-search-route">
      <span>${searcher ? html`独立搜索：${modelIdView(searcher)}` : '搜索跟随聊天供应商'}</span>
      ${iconButton({ icon: 'globe', title: '配置独立原生搜索', click: editSearch })}
    </p>`
    return html`<article class="sheet card gateway-supplier" data-gateway-source=${row.id}>
      <header>
        ${icon('network')}
        <span class="words">
          <strong>${row.name}</strong>
          <small>${protocols[row.protocol] ?? row.protocol} · ${key}</small>
        </span>
      </header>
      ${catalog.nativeSearchRouting ? searchLine : nothing}
      <footer>
        ${commandButton({ text: `模型 ${modelCount}`, small: true, click: () => showModels(gateway, row) })}
        ${iconButton({ icon: 'refresh-cw', title: '更新模型列表', ...update })}
        ${commandButton({ text: '编辑', small: true, click: edit })}
        ${commandButton({ text: '删除', small: true, click: () => gatewayDeleteSupplier(profile, row, reopen) })}
      </footer>
    </article>`
  }

  function pageView(gateway: Gateway) {
    const { status, suppliers, catalog } = gateway
    const hasModels = catalog.data.length > 0
    // The default keeps the word "undefined" out of the searched text for suppliers without a
    // model; otherwise typing "def" would find them.
    const matches = suppliers.filter(({ name, model = '' }) =>
      `${name} ${model}`.toLowerCase().includes(query),
    )
    // Derived anew with each drawing rather than kept in `notices`, so it disappears as soon as
    // `load.error` is gone.
    const failure = load.error ? [{ text: `${load.error}，已保留当前列表，可重新检测。`, failed: true }] : []
    return html`${statusCard(status, hasModels, {
      detecting: load.loading,
      detect: () => reopen(),
      confirm: restoring => gatewayConfigConfirm(profile, status, catalog, restoring, reopen),
    })}
      ${noticeLine([...notices, ...failure], status.drift)}
      <section class="section">
        <header>
          <h2>供应商 <span class="note mono">${suppliers.length}</span></h2>
          ${commandButton({ text: `模型 ${catalog.data.length}`, small: true, click: () => showModels(gateway) })}
        </header>
        <div class="button-pairs">
          ${commandButton({
            text: '迁移供应商',
            title: '从 CC Switch 迁移供应商',
            icon: 'download',
            click: () => gatewayImportDialog(profile, reopen),
          })}
          ${commandButton({
            text: '添加',
            icon: 'plus',
            primary: !hasModels,
            click: () => gatewaySupplierEditor(profile, undefined, reopen, suppliers),
          })}
        </div>
        ${searchField({ label: '搜索供应商', input: search })}
        <div class="gateway-suppliers">
          ${repeat(
            matches.slice(0, mostRows),
            row => row.id,
            row => supplierCard(gateway, row),
          )}
        </div>
        <p class="note" ?hidden=${matches.length <= mostRows}>显示前 100 个供应商，请搜索缩小范围。</p>
        <p class="note" ?hidden=${matches.length > 0}>暂无匹配的供应商。可从 CC Switch 迁移，或添加新的来源。</p>
      </section>`
  }

  function draw(): void {
    // Nobody tells the page that its element was removed. It finds out at its next drawing, and
    // ends its load instead of rendering unseen.
    if (!root.isConnected) {
      life.abort()
      return
    }
    // Has to be called before `render`, while the old layout still stands; the function it returns
    // is run on the new one. This keeps the cards in place when others above them come or go.
    const restore = gatewayViewport(root)
    root.ariaBusy = String(load.loading)
    const waiting = loadingState('正在读取配置…')
    // Once there is a value it stays on the page, also while it is read again or after that has
    // failed. `load.view` is used only as long as nothing has been read.
    render(load.value ? pageView(load.value) : load.view(pageView, waiting), root)
    restore()
  }

  void load.reload()
}

function noticeLine(notices: Notice[], drift?: boolean) {
  const line = ({ text, failed, supplier }: Notice) =>
    html`<p class=${failed ? 'banner bad' : 'note'}>${supplier && notices.length > 1 ? `${supplier}：` : ''}${text}</p>`
  // The warning about outside changes yields to notices: with one refresh just finished, its
  // result is shown and the warning is not.
  const drifted = drift && !notices.length
  return html`<div class="gateway-notice" role="status" ?hidden=${!drifted && !notices.length}>
    ${drifted ? html`<p class="banner">检测到外部修改，暂停再次覆盖；原备份仍保留。</p>` : notices.map(line)}
  </div>`
}
