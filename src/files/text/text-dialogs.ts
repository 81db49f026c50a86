/*
 * Holds three dialogs of the text reader: a file's properties, the reading settings, and the
 * question about an unsaved edit. The last two draw themselves again when something changes, the
 * settings from the shared preferences and the question from whether its save is running. Storing,
 * saving and closing the reader are left to the functions that the caller hands in.
 */
import { html } from 'lit-html'
import { dateAndTime } from '../../shell/dates'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { sliderField, switchField } from '../../shell/frame/fields'
import { hideKeyboard } from '../../shell/frame/focus/leave-field'
import { commandButton } from '../../shell/frame/parts'
import { dotted } from '../../shell/text'
import type { DocumentPayload } from '../../shell/types'
import { fileSize } from '../file-size'
import { documentPath } from './document-links'
import { fontSizes, type ReaderPreferences, readerPreferences } from './reader-preferences'

export function showFileProperties(file: DocumentPayload): void {
  const { name, size, mime, encoding, modified, permissions, mode, uid, gid } = file
  // A fact that comes out empty or false is shown as 未知. Size and uid are therefore compared with
  // undefined: an empty file still shows 0 bytes, and uid 0 is shown as such. `modified` is in
  // seconds, hence the factor.
  const facts = {
    名称: name,
    路径: documentPath(file),
    大小: size === undefined ? fileSize(size) : `${fileSize(size)} · ${size} 字节`,
    类型: mime || '文本文件',
    编码: encoding,
    修改时间: modified && dateAndTime(modified * 1_000),
    权限: dotted(permissions, mode),
    所有者: uid !== undefined && `UID ${uid} · GID ${gid ?? '未知'}`,
  }
  openPage('reader-properties', '文件属性').draw(html`<dl class="file-properties">
    ${Object.entries(facts).map(([label, value]) => html`<dt>${label}</dt><dd>${value || '未知'}</dd>`)}
  </dl>`)
}

/** Each change counts at once. */
export function showReaderSettings(change: (changes: Partial<ReaderPreferences>) => void): void {
  const page = openPage('reader-settings', '阅读设置')

  function set(changes: Partial<ReaderPreferences>): void {
    // Comes before `draw`, which reads the preferences anew: `change` must have stored them when
    // it returns.
    change(changes)
    draw()
  }

  function draw(): void {
    const preferences = readerPreferences()
    // The name serves both to read the preference and as the key of the change, so one switch
    // touches no other setting.
    const switchView = (name: 'numbers' | 'highlight' | 'wrap', label: string) =>
      switchField({ label, value: Boolean(preferences[name]), change: on => set({ [name]: on }) })
    page.draw(html`<div class="reader-settings">
      ${switchView('numbers', '行号')}${switchView('highlight', '代码高亮')}${switchView('wrap', '自动换行')}
      ${sliderField({
        label: '字号',
        range: fontSizes,
        value: preferences.size,
        unit: 'px',
        change: size => set({ size }),
      })}
    </div>`)
  }
  draw()
}

/** Asks what becomes of an edit that is not saved. `leave` closes the reader. */
export function askBeforeLeaving(file: DocumentPayload, save: () => Promise<void>, leave: () => void): void {
  hideKeyboard()
  const page = openPage('reader-unsaved', '保存修改后退出？')

  // Serves two ways out: giving up the edit, and leaving after a save, when nothing is left to
  // lose.
  function discard(): void {
    closeModal()
    leave()
  }

  async function saveWhileBlocked(): Promise<void> {
    draw(true)
    // Unblocks after a failed save, too, so that the user can try again, go on editing or give up.
    // The error still passes on to `page.change`.
    await save().finally(() => draw(false))
  }

  function draw(saving: boolean): void {
    // While the save runs the dialog can't be left, and its buttons show the same state.
    page.setBlocked(saving)
    page.draw(html`<div class="facts">
        <b class="cut" title=${file.path ?? ''}>${file.name}</b>
        <p>修改尚未保存，直接退出将丢失本次修改。</p>
      </div>
      <div class="button-pairs">
        ${commandButton({
          text: saving ? '正在保存…' : '保存并退出',
          name: 'wide',
          primary: true,
          spinning: saving,
          click: () => page.change(null, saveWhileBlocked, discard),
        })}
        ${commandButton({ text: '继续编辑', disabled: saving, click: closeModal })}
        ${commandButton({ text: '放弃修改', danger: true, disabled: saving, click: discard })}
      </div>`)
  }
  draw(false)
}
