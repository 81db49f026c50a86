import { html, nothing } from 'lit-html'
import { folderRow } from '../../conversation/attachments/folder-row'
import { listOf } from '../../shell/border'
import { errorText } from '../../shell/errors'
import { icon } from '../../shell/frame/icons'
import { commandButton, iconButton, scrollStop } from '../../shell/frame/parts'
import { keyed } from '../../shell/frame/repeat'
import { route } from '../../shell/route'
import { api } from '../../shell/transport'
import type { ServerDirectoryPage } from '../../shell/types'
import { liesWithin, normalizeProjectPath } from './project-paths'

const pageLength = 100

/** The host would take this folder, if the user allowed it. */
export const asksForConsent = (message: string) => message.includes('可确认使用此 Windows 目录')

export interface DirectoryPicker {
  /** Lists a folder; the empty path lists the host's roots and disks. */
  open(path: string): Promise<void>
  /** Folds it away. A listing on its way is dropped. */
  close(): void
  isOpen(): boolean
  /** The user has allowed this folder, or one above it. */
  allows(path: string): boolean
  view(): unknown
}

/** Where the user looks, and what the host has said of it so far. */
interface Listing {
  path: string
  offset: number
  found?: ServerDirectoryPage
  failure?: string
}

/** The folders of the host, unfolded below a path field. `setPath` writes into that field. */
export function directoryPicker(setPath: (path: string) => void, draw: () => void): DirectoryPicker {
  let listing: Listing | undefined
  let confirmedRoot = ''

  const allows = (path: string) => liesWithin(path, confirmedRoot)

  async function open(typed: string, offset = 0): Promise<void> {
    const path = normalizeProjectPath(typed)
    const asked: Listing = { path, offset }
    listing = asked
    draw()
    const root = allows(path) ? confirmedRoot : undefined
    try {
      const found = await api<ServerDirectoryPage>(
        route`/project-directories?path=${path}&offset=${offset}&confirmed_root=${root}`,
      )
      asked.found = { ...found, entries: listOf(found.entries) }
    } catch (error) {
      asked.failure = errorText(error)
    }
    if (listing !== asked) return
    if (asked.found?.path) setPath(normalizeProjectPath(asked.found.path))
    draw()
  }

  function enter(path: string): void {
    setPath(path)
    void open(path)
  }

  function close(): void {
    listing = undefined
    draw()
  }

  function headView({ path, parent }: Pick<ServerDirectoryPage, 'path' | 'parent'>) {
    const up = () => enter(parent ?? '')
    return html`<header>
      ${iconButton({ icon: 'arrow-up', title: '上级目录', disabled: parent === undefined, click: up })}
      <span class="mono cut" title=${path} data-full-path=${path || nothing}>${path || '服务器位置'}</span>
      ${iconButton({ id: 'close-directory-picker', icon: 'x', title: '收起目录列表', click: close })}
    </header>`
  }

  function entriesView({ entries }: ServerDirectoryPage) {
    if (!entries.length) return html`<p class="note directory-note">暂无子目录</p>`
    return entries.map(entry => folderRow(entry, () => enter(entry.path)))
  }

  function pagingView({ path, hasMore }: ServerDirectoryPage, offset: number) {
    const turn = (id: string, symbol: 'chevron-left' | 'chevron-right', title: string, to: number) =>
      iconButton({ id, icon: symbol, title, click: () => open(path, Math.max(0, to)) })
    // The field holds this path already: it has followed the listing.
    const select = { id: 'select-project-directory', text: '使用当前目录', primary: true, small: true }
    return html`${offset ? turn('directory-previous', 'chevron-left', '上一页', offset - pageLength) : nothing}
      ${hasMore ? turn('directory-next', 'chevron-right', '下一页', offset + pageLength) : nothing}
      ${path ? commandButton({ ...select, icon: 'check', click: close }) : nothing}`
  }

  function failureView(failure: string, path: string) {
    const allow = () => {
      confirmedRoot = path
      void open(path)
    }
    const consent = { id: 'confirm-project-directory', text: '允许在此目录浏览并创建项目', primary: true }
    return html`<div class="directory-failure">
      <p class="form-error" role="status" tabindex=${scrollStop(failure)}>${icon('circle-alert')}${failure}</p>
      ${asksForConsent(failure) ? html`<p class="mono">${path}</p>` : nothing}
      ${commandButton({ id: 'directory-roots', text: '返回位置列表', click: () => open('') })}
      ${asksForConsent(failure) ? commandButton({ ...consent, icon: 'folder-check', click: allow }) : nothing}
    </div>`
  }

  function view() {
    if (!listing) return nothing
    const { path, offset, found, failure } = listing
    const content = found
      ? entriesView(found)
      : failure
        ? failureView(failure, path)
        : html`<p class="note directory-note" role="status">${icon('loader-circle', 'spin')}正在加载目录</p>`
    // Each listing has a scroller of its own, and so begins at its top.
    return html`<div id="project-directory-picker" class="sheet">
      ${headView(found ?? { path })}
      ${keyed(listing, html`<div class="dialog-list">${content}</div>`)}
      <footer>${found ? pagingView(found, offset) : nothing}</footer>
    </div>`
  }

  return { open, close, allows, view, isOpen: () => listing !== undefined }
}
