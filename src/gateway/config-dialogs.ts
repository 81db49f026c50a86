/*
 * Offers two dialogs that change a server's gateway configuration: one copies chosen suppliers
 * from a list read on the server, the other switches Codex to the gateway or restores what was
 * there before. Each keeps its choices in closure variables, draws again when they change, and
 * gives `changeForm` a `send` whose words end up in `done`. Both send back the `revision` that
 * came with the state they show, so the host can tell a choice made on an older state.
 */
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { openPage } from '../shell/frame/dialog'
import { choiceField } from '../shell/frame/fields'
import { pageLoad } from '../shell/frame/loads'
import { loadingState, searchField } from '../shell/frame/parts'
import { unlessMade } from '../shell/sync/repeatable'
import { changeForm, type Done } from './change-dialog'
import type { GatewayCatalog, GatewayConfigStatus, GatewayImportList } from './gateway-host'
import { changeConfiguration, readConfiguration, readImportList } from './gateway-host'
import { mostRows, searchedText } from './model-options'

/** Copies suppliers, with their keys, from another tool's store on the server. */
export function gatewayImportDialog(profile: string, done: Done): void {
  const page = openPage('gateway-import', '从 CC Switch 迁移供应商')
  const list = pageLoad(page.signal, read, draw)
  /** In the order in which they were ticked. */
  let selected = new Set<string>()
  let query = ''

  // Each read starts the selection over with all supported items ticked. It is set before the list
  // is returned, so the view that follows already counts it.
  async function read(): Promise<GatewayImportList> {
    const found = await readImportList(profile)
    selected = new Set(found.items.filter(item => item.supported).map(item => item.id))
    return found
  }

  function toggle(id: string): void {
    // `delete` tells whether the id was there, so one line both unticks and ticks. An id ticked
    // again goes to the end: a, b, c becomes b, c, a.
    if (!selected.delete(id)) selected.add(id)
    draw()
  }

  function search(text: string): void {
    query = text.toLowerCase()
    draw()
  }

  // A tap changes the checkbox itself, and a search reuses rows for other suppliers. `live`
  // compares with the box as it stands in the page, not with the value rendered last, so the tick
  // follows `selected`.
  const itemRow = ({ id, name, agent, supported, model, reason }: GatewayImportList['items'][number]) =>
    html`<label class="row">
      <input class="tick" type="checkbox" .checked=${live(selected.has(id))} ?disabled=${!supported}
        @change=${() => toggle(id)}>
      <span class="words"><b>${name}</b><small>${agent} · ${supported ? model : reason}</small></span>
    </label>`

  function view({ items, note, revision }: GatewayImportList) {
    const rows = items.filter(({ name }) => name.toLowerCase().includes(query)).slice(0, mostRows)
    // The ids come from the selection and not from the visible rows, so suppliers hidden by the
    // search or by the row limit are sent too. The revision is that of the list on display.
    const send = () => changeConfiguration(profile, 'import', { ids: [...selected], revision })
    const fields = html`
      <p class="note">读取 CC Switch 桌面版或 CLI 保存的供应商，无需安装命令行。仅复制所选供应商及密钥，不修改源配置。已有来源会跳过。</p>
      ${searchField({ label: '搜索供应商', input: search })}
      <p class="note" role="status">已选择 ${selected.size} / ${items.length} 个供应商；搜索结果最多显示 100 项，其他已选项保留。</p>
      ${rows.length ? html`<div class="sheet">${rows.map(itemRow)}</div>` : html`<p>没有匹配的供应商。</p>`}
      ${note ? html`<p class="note">${note}</p>` : nothing}`
    return changeForm(page, fields, { text: '迁移所选', disabled: !selected.size, send, done })
  }

  function draw(): void {
    page.draw(list.view(view, loadingState('正在读取远端供应商库…')))
  }
  void list.reload()
}

/** Points Codex's own configuration at the gateway, or brings back what it said before. */
export function gatewayConfigConfirm(
  profile: string,
  state: GatewayConfigStatus,
  catalog: GatewayCatalog,
  restoring: boolean,
  done: Done,
): void {
  const page = openPage('gateway-use', restoring ? '还原覆盖前配置' : '备份并使用 Vantle')
  const ids = catalog.data.map(({ id }) => id)
  // Governs both the warning in the dialog and the confirmation in the request, so the flag is not
  // sent without the warning having been shown.
  const discardsChanges = restoring && state.drift
  // Keeps the configured model if the catalogue still has it, otherwise takes the first one, or an
  // empty string if there are no models.
  let model = ids.find(id => id === state.model) ?? ids[0] ?? ''
  let query = ''

  function send(): Promise<string> {
    // Spreading `false` adds nothing: without outside changes the confirmation is absent from the
    // body, rather than present as false.
    const request = changeConfiguration(profile, restoring ? 'restore' : 'use', {
      revision: state.revision,
      model,
      ...(discardsChanges && { confirm_external_changes: true }),
    })
    // The second function judges from a fresh read whether the change is in place. A restore shows
    // in the backup being gone; a switch needs both provider and model to match, since the
    // provider alone may have been 'vantle' before.
    return unlessMade(request, async () => {
      const { status } = await readConfiguration(profile)
      const made = restoring ? !status.hasBackup : status.provider === 'vantle' && status.model === model
      return made ? '当前配置已更新' : undefined
    })
  }

  function search(text: string): void {
    query = text.toLowerCase()
    draw()
  }

  function change(value: string): void {
    model = value
    draw()
  }

  function modelFields() {
    const matches = catalog.data.filter(row => searchedText(row).includes(query))
    const found = matches.slice(0, mostRows).map(({ id }) => id)
    // A search or the row limit can leave out the chosen model. It is then put first, so the field
    // still has an option for its value: with x chosen and y and z found, the options are x, y, z.
    const options = (found.includes(model) ? found : [model, ...found]).map(id => ({
      value: id,
      text: id,
      code: true,
    }))
    return html`<div class="field"><span>搜索聚合模型</span>
        ${searchField({ label: '搜索聚合模型', placeholder: '模型或供应商', input: search })}
      </div>
      ${choiceField({ id: 'gateway-default-model', label: '默认模型', value: model, options, change })}`
  }

  function draw(): void {
    const consequence = restoring
      ? '将精确还原第一次覆盖前的 Codex 配置。聚合供应商和已保存模型目录不会删除。'
      : '先备份当前 Codex 配置，再将供应商设为 Vantle Gateway。不会停止 CC Switch 代理或修改它的设置；CC Switch 后续切换可能重新改写原生配置。'
    const fields = html`<p>${consequence}</p>
      <p class="note">配置路径：<span class="mono">${state.configPath}</span></p>
      <p class="banner" ?hidden=${!discardsChanges}>当前配置包含外部修改。确认后会先将当前文件另存备份，再用覆盖前的配置替换；当前文件中的新设置不会合并。</p>
      ${restoring ? nothing : modelFields()}
      <p class="note">运行中的会话不会被中断，新启动的原生进程采用此配置。</p>`
    page.draw(changeForm(page, fields, { text: restoring ? '确认还原' : '备份并使用', send, done }))
  }
  draw()
}
