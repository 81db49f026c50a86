/*
 * Walks through the folders of the host on a dialog page and hands the chosen path to the caller.
 * Each move replaces the shared `place`, reloads the listing for it and redraws. The text in the
 * field is kept apart from `place`, so typing changes nothing until it is submitted. What gets
 * chosen is the path in the host's answer, and only once a listing has arrived without an error.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { textField } from '../../shell/frame/fields'
import { hideKeyboard } from '../../shell/frame/focus/leave-field'
import { icon } from '../../shell/frame/icons'
import { pageLoad } from '../../shell/frame/loads'
import { commandButton, failureBanner, iconButton } from '../../shell/frame/parts'
import { route } from '../../shell/route'
import { api } from '../../shell/transport'
import type { ServerDirectoryPage } from '../../shell/types'
import { folderRow } from './folder-row'

/**
 * The step between pages. It isn't sent along, so it has to equal the number of folders the host
 * returns at a time: with smaller pages there, folders would be skipped.
 */
const pageLength = 100

/** Where the user looks: a path of the host, '' for its drives and known places. */
interface Place {
  path: string
  /** The user has allowed looking into this folder and what lies below it. */
  confirmed?: string
  offset?: number
}

/** A folder of the host. `choose` gets its path, and `back` draws the page that asked. */
export function pickUploadDirectory(start: string, choose: (path: string) => void, back: () => void): void {
  const page = openPage('upload-directory', '选择上传目录', { back })
  let place: Place = { path: start }
  let typed = start
  // The loader reads `place` when it runs, so `open` has to set it before it reloads.
  const listing = pageLoad(page.signal, () => readDirectory(place), draw)

  async function open(next: Place): Promise<void> {
    place = next
    typed = next.path
    await listing.reload()
    // A newer `open` has put its own object in `place`, so an overtaken call stops here and leaves
    // field and scroll position alone.
    if (page.signal.aborted || place !== next || !listing.value || listing.error) return
    // The host may spell the path differently: '/srv/' sent and '/srv' answered puts '/srv' in the
    // field. Text typed during the load stays.
    if (typed === next.path) typed = listing.value.path
    draw()
    page.part('share-directory-list').scrollTop = 0
  }
  // Keeps the confirmation, so that folders below a confirmed one open without asking again, and
  // drops the offset to begin at the first page.
  const walkTo = (path: string) => open({ path, confirmed: place.confirmed })

  function submit(event: Event): void {
    event.preventDefault()
    hideKeyboard()
    // A typed path may lie anywhere, so it starts without a confirmation.
    void open({ path: typed.trim() })
  }

  function draw(): void {
    // No folder counts as found during a load or after an error. That disables the select button,
    // which `found!` below relies on.
    const found = listing.loading || listing.error ? undefined : listing.value
    const select = () => {
      choose(found!.path)
      closeModal()
    }
    page.draw(html`<form id="upload-directory-picker" @submit=${submit}>
      <div class="field-with-button">
        ${textField({
          id: 'upload-directory-path',
          label: '目录路径',
          placeholder: '服务器绝对路径',
          value: typed,
          change: text => (typed = text),
        })}
        ${iconButton({ id: 'upload-directory-go', icon: 'arrow-right', title: '打开目录', click: submit })}
      </div>
      <div id="upload-directory-navigation">${found ? navigationView(found) : nothing}</div>
      <div id="share-directory-list" class="sheet dialog-list">
        ${found ? entriesView(found) : listing.error ? failureView() : reading}
      </div>
      <div id="upload-directory-actions" class="dialog-actions">
        <span class="note">${found ? `${found.entries.length}${found.hasMore ? '+' : ''} 个文件夹` : ''}</span>
        ${commandButton({
          id: 'share-directory-select',
          text: '选择此目录',
          icon: 'check',
          primary: true,
          disabled: !found?.path,
          click: select,
        })}
      </div>
    </form>`)
  }

  function navigationView({ path, parent }: ServerDirectoryPage) {
    // An empty parent is still a parent: it leads to the drives and known places.
    const up =
      parent === undefined
        ? icon('hard-drive')
        : iconButton({ icon: 'arrow-up', title: '上一级', small: true, click: () => walkTo(parent) })
    return html`${up}<span class="mono cut" data-full-path=${path || nothing}>${path || '位置与磁盘'}</span>`
  }

  function entriesView({ entries, hasMore }: ServerDirectoryPage) {
    if (!entries.length) return html`<p class="note directory-note">此目录下没有子文件夹</p>`
    // The next page replaces the rows on show: offset 0 becomes 100, then 200.
    const more = () => open({ ...place, offset: (place.offset ?? 0) + pageLength })
    return html`${entries.map(entry => folderRow(entry, () => walkTo(entry.path)))}
      <button class="row" type="button" ?hidden=${!hasMore} @click=${more}>
        ${icon('chevrons-down')}<span class="words">更多目录</span>
      </button>`
  }

  function failureView() {
    const { path, confirmed } = place
    // Makes the refused folder itself the confirmed root. The retry above repeats the same place,
    // offset included.
    const confirm = () => open({ path, confirmed: path })
    return html`<div class="directory-note">
      ${failureBanner(listing.error, () => open(place))}
      ${path && !confirmed ? commandButton({ text: '确认浏览此目录', small: true, click: confirm }) : nothing}
    </div>`
  }

  void open(place)
}

const reading = html`<p class="note directory-note">${icon('loader-circle', 'spin')}正在读取目录…</p>`

async function readDirectory({ path, confirmed = '', offset = 0 }: Place): Promise<ServerDirectoryPage> {
  const found = await api<ServerDirectoryPage>(
    route`/upload-directories?path=${path}&confirmed_root=${confirmed}&offset=${offset}`,
  )
  return { ...found, entries: listOf(found.entries) }
}
