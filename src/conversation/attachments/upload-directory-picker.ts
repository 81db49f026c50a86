import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { errorText, isAbort } from '../../shell/errors'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { $ } from '../../shell/frame/elements'
import { icon } from '../../shell/frame/icons'
import { iconButton } from '../../shell/frame/parts'
import { hideKeyboard } from '../../shell/host'
import { route } from '../../shell/route'
import { api } from '../../shell/transport'
import type { ServerDirectoryPage } from '../../shell/types'
import { folderRow } from './folder-row'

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
  /** +1 for each request: only the latest may show what it found. */
  let request = 0
  let typed = start

  const open = async (place: Place) => {
    const number = ++request
    const { path, confirmed = '', offset = 0 } = place
    typed = path
    draw(html`<p class="note directory-note">${icon('loader-circle', 'spin')}正在读取目录…</p>`)
    const listing = route`/upload-directories?path=${path}&confirmed_root=${confirmed}&offset=${offset}`
    try {
      const found = await page.reply(api<ServerDirectoryPage>(listing))
      if (number !== request) return
      typed = found.path
      draw(entriesView(found, place), found, confirmed)
      $('modal-body').querySelector('#share-directory-list')!.scrollTop = 0
    } catch (error) {
      if (number === request && !isAbort(error)) draw(failureView(errorText(error), place))
    }
  }

  const entriesView = ({ entries, hasMore }: ServerDirectoryPage, place: Place) => {
    const { confirmed, offset = 0 } = place
    if (!entries.length) return html`<p class="note directory-note">此目录下没有子文件夹</p>`
    return html`${entries.map(entry => folderRow(entry, () => open({ path: entry.path, confirmed })))}${
      hasMore
        ? html`<button class="row" type="button" @click=${() => open({ ...place, offset: offset + pageLength })}>${icon('chevrons-down')}<span class="words">更多目录</span></button>`
        : nothing
    }`
  }

  const failureView = (message: string, { path, confirmed }: Place) =>
    html`<div class="directory-note"><p class="form-error" role="alert">${icon('circle-alert')}${message}</p>${
      path && !confirmed
        ? html`<button class="command small" type="button" @click=${() => open({ path, confirmed: path })}>确认浏览此目录</button>`
        : nothing
    }</div>`

  const submit = (event: Event) => {
    event.preventDefault()
    hideKeyboard()
    void open({ path: typed.trim() })
  }

  const draw = (list: unknown, found?: ServerDirectoryPage, confirmed?: string) => {
    page.draw(html`<form id="upload-directory-picker" @submit=${submit}>
      <div class="field-with-button"><label class="field">目录路径<input id="upload-directory-path" class="mono"
          placeholder="服务器绝对路径" autocomplete="off" autocapitalize="off" spellcheck="false" .value=${live(typed)}
          @input=${(event: InputEvent) => (typed = (event.target as HTMLInputElement).value)}></label>
        <button id="upload-directory-go" class="icon" type="submit" title="打开目录" aria-label="打开目录">${icon('arrow-right')}</button></div>
      <div id="upload-directory-navigation">${found ? navigation(found, confirmed) : nothing}</div>
      <div id="share-directory-list" class="sheet dialog-list">${list}</div>
      <div id="upload-directory-actions" class="dialog-actions">
        <span class="note">${found ? `${found.entries.length}${found.hasMore ? '+' : ''} 个文件夹` : ''}</span>
        <button id="share-directory-select" class="command primary" type="button" ?disabled=${!found?.path}
          @click=${() => select(found!.path)}>${icon('check')}选择此目录</button>
      </div>
    </form>`)
  }

  const navigation = ({ path, parent }: ServerDirectoryPage, confirmed?: string) =>
    html`${
      typeof parent === 'string'
        ? iconButton({
            icon: 'arrow-up',
            title: '上一级',
            small: true,
            click: () => open({ path: parent, confirmed }),
          })
        : icon('hard-drive')
    }<span class="mono cut" data-full-path=${path || nothing}>${path || '位置与磁盘'}</span>`

  const select = (path: string) => {
    choose(path)
    closeModal()
  }

  void open({ path: start })
}
