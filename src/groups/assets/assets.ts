/*
 * Shows a group's shared assets page by page under period headings, and opens a chosen one in the
 * reader that suits its kind. A page is loaded once it is opened, and draw runs again as the load
 * changes. Clicking a row reads that asset's content and passes it to show, which either hands it
 * to a reader or marks the row as one without a preview. Those marks outlive the page, so they
 * hold when the list is opened again.
 */
import { html, nothing } from 'lit-html'
import { openFullscreenImage } from '../../conversation/images/image-viewer'
import { openPdfReader } from '../../files/readers/pdf-reader'
import { openRichDocument } from '../../files/readers/rich-reader'
import { openTextDocument } from '../../files/text/text-reader'
import { openPage } from '../../shell/frame/dialog'
import { $ } from '../../shell/frame/elements'
import { icon } from '../../shell/frame/icons'
import { pageLoad } from '../../shell/frame/loads'
import { emptyState, iconButton, note } from '../../shell/frame/parts'
import { store } from '../../shell/store'
import { dotted } from '../../shell/text'
import type { DocumentPayload } from '../../shell/types'
import { clockWriter } from '../labels'
import { backToChat, pagerView } from '../page-parts'
import { groups } from '../state'
import type { GroupAsset } from '../types'
import { assetsPerPage, readAsset, readAssets } from './asset-host'
import { assetSize, groupAssetPeriod, groupAssetSource } from './asset-labels'
import { addGroupAsset } from './asset-submit'

const hourAndMinute = clockWriter({ hour: '2-digit', minute: '2-digit' })
const noPreview = '不支持应用内预览'

/** Assets of a kind that no reader shows, oldest first: they are not fetched a second time. */
const unpreviewable = new Set<string>()
/**
 * The marks last as long as the app runs, so their number is bounded.
 */
const maxUnpreviewable = 500

/** `returns`: the user comes back from a reader, to the place where they were. */
export function showGroupAssets(gid: string, offset = 0, returns = false): void {
  // The place names both group and offset, so each page of the list has its own. A return from a
  // reader leaves top false, while a fresh opening or a turned page sets it.
  const page = openPage('group-assets', '公共资产', {
    back: backToChat(gid),
    place: `${gid}:${offset}`,
    top: !returns,
  })
  const assets = pageLoad(page.signal, () => readAssets(gid, offset), draw)
  // Group and asset id are joined as JSON, so no pair of ids can run together into the key of
  // another pair.
  const keyOf = ({ id }: GroupAsset) => JSON.stringify([gid, id])

  function onClose(): void {
    // A reader may close because the user went elsewhere. The list comes back only if this group's
    // chat is still in view and no other dialog has opened meanwhile.
    const stillHere =
      groups.chat?.gid === gid && store.appView === 'chat' && !$<HTMLDialogElement>('modal').open
    if (stillHere) showGroupAssets(gid, offset, true)
  }

  function show(asset: GroupAsset, data: DocumentPayload): unknown {
    if (data.kind === 'text') return openTextDocument(data, { onClose })
    if (data.kind === 'document' && data.format === 'pdf') return openPdfReader(data, { onClose })
    if (data.kind === 'document') return openRichDocument(data, undefined, { onClose })
    // Only an image whose bytes came within the reply is shown. One with a web address falls
    // through to the marking below, so opening an asset makes the device fetch nothing from
    // another server.
    if (data.kind === 'image' && data.dataUrl?.startsWith('data:image/')) {
      return openFullscreenImage(Object.assign(new Image(), { src: data.dataUrl, alt: data.name }))
    }
    // add returns the set itself, and sets keep insertion order, so the first element is the
    // oldest mark. The 501st mark pushes it out; that asset is then merely read again when
    // clicked.
    const [oldest] = unpreviewable.add(keyOf(asset))
    if (unpreviewable.size > maxUnpreviewable) unpreviewable.delete(oldest!)
    return draw()
  }

  function rowView(asset: GroupAsset) {
    const { title, name, size, created, summary } = asset
    const source = groupAssetSource(asset)
    const origin = dotted(asset.source_project, asset.source_path, asset.source_session)
    const shut = unpreviewable.has(keyOf(asset))
    const facts = dotted(name, assetSize(size), hourAndMinute(created))
    // Parts that are empty or false drop out, so a row has no blank lines; a marked row ends with
    // the reason why it is disabled.
    const lines = [facts, source, origin, shut && noPreview].filter(Boolean)
    // The content is read at the click, not while the list is drawn. The asset goes along to show
    // because its id is needed to mark the row.
    const preview = (event: Event) =>
      page.change(
        event,
        () => page.reply(readAsset(gid, asset.id)),
        data => show(asset, data),
      )
    return html`<button class="row group-asset" type="button" ?disabled=${shut} @click=${preview}
      title=${shut ? noPreview : [title, name, source, origin, summary].filter(Boolean).join('\n')}>
      ${icon(/\.(png|jpe?g|gif|webp)$/i.test(name) ? 'image' : 'file-text')}
      <span class="words">
        <b class="cut">${title || name}</b>
        ${lines.map(line => html`<small class="cut">${line}</small>`)}
      </span>
      ${shut ? nothing : icon('chevron-right')}
    </button>`
  }

  const periodView = ([period, rows]: [string, GroupAsset[]]) =>
    html`<h3 class="group-label">${period}</h3><div class="sheet">${rows.map(rowView)}</div>`

  function listView(rows: GroupAsset[]) {
    const periods = new Map<string, GroupAsset[]>()
    // The map keeps the order in which periods first appear. As the rows come newest first, the
    // headings do too, and rows keep their order within each.
    for (const row of rows) {
      const period = groupAssetPeriod(row.created)
      periods.set(period, [...(periods.get(period) ?? []), row])
    }
    const turn = (by: number) => () => showGroupAssets(gid, offset + by * assetsPerPage)
    // A full page is the only sign that more may follow. With exactly 100 assets the next page is
    // therefore offered and turns out empty.
    return html`<section class="group-cards" aria-label="公共资产文件列表">
        ${[...periods].map(periodView)}
        ${rows.length ? nothing : emptyState('folder', '还没有公共产物。', '可提交文档，或让成员提交报告、代码和图片。')}
      </section>
      ${pagerView(offset > 0 ? turn(-1) : undefined, rows.length === assetsPerPage ? turn(1) : undefined)}`
  }

  function count(): string {
    // Without a value the load has either failed, and then the count stays blank beside the error,
    // or is still running.
    if (!assets.value) return assets.error ? '' : '正在加载…'
    const { length } = assets.value
    // The range appears from the second page on: offset 100 with 100 rows gives 101–200. The first
    // page, or an empty one, gives the plain number.
    return offset && length ? `第 ${offset + 1}–${offset + length} 个文件` : `${length} 个文件`
  }

  function draw(): void {
    // Leaving the form opens the first page anew, where a fresh asset stands because the newest
    // come first.
    const click = () => addGroupAsset(gid, () => showGroupAssets(gid))
    page.draw(html`
      <div class="toolbar">
        <div><p>${count()}</p>${note('群内共享的文件快照 · 容量可在群设置调整')}</div>
        ${iconButton({ icon: 'plus', title: '提交文档', click })}
      </div>
      ${assets.view(listView)}`)
  }

  void assets.reload()
}
