/*
 * Fetches a session's conversation as plain text and offers to preview, copy or save it. `data` in
 * the closure of `showClaudeExport` is the one export that these actions share: `generate` fills
 * it, and the buttons stay disabled while it is missing or being loaded. The preview replaces this
 * page with a reader, whose closing calls `showClaudeExport` again with the same `data`, so that
 * the way back costs no request. `saving` spans a running save and blocks a new export meanwhile.
 */
import { html, nothing } from 'lit-html'
import { fileSize } from '../../files/file-size'
import { openTextDocument } from '../../files/text/text-reader'
import { commandButton, note } from '../../shell/frame/parts'
import { store } from '../../shell/store'
import { dotted, writeClipboard } from '../../shell/text'
import { nativeCall } from '../../shell/transport'
import type { DocumentPayload } from '../../shell/types'
import { openConfigPage } from '../config-page'
import { action } from '../config-views'
import type { NativeExport } from './records'

/** Bytes. A phone's clipboard takes little more. */
const copyLimit = 131_072
/**
 * Counted in UTF-16 units of the string, unlike `copyLimit`, which is compared with a size in
 * bytes.
 */
const previewLength = 65_536

/** The conversation as the agent's own plain text. With `data` it shows that export and asks for none. */
export function showClaudeExport(back: () => void, data?: NativeExport): void {
  let saving = false
  const page = openConfigPage('claude-export', '导出会话', {
    toolbar: () => ({
      back: { title: '返回会话设置', click: back },
      caption: '原生纯文本',
      refresh: {
        title: '重新生成导出',
        spinning: page.loading && !saving,
        disabled: saving,
        click: generate,
      },
    }),
    content,
  })
  if (data) page.redraw()
  else generate()

  function generate(): void {
    page.notice = ''
    void page.load(async () => {
      const { filename, size, text } = await page.ask<Partial<NativeExport>>('native-export')
      // Throws before `data` is assigned, so an earlier export outlives a failed refresh.
      if (typeof text !== 'string') throw new Error('导出内容不完整，请重新生成')
      // `||` also replaces an empty name, while `??` lets a size of 0 stand. A missing size is
      // measured as UTF-8 bytes.
      data = { filename: filename || 'conversation.txt', size: size ?? new Blob([text]).size, text }
    })
  }

  function preview(): void {
    // If another session has been opened meanwhile, closing the reader must not bring this page up
    // over it.
    const onClose = () => store.current?.id === page.sid && showClaudeExport(back, data)
    openTextDocument(previewOf(data!), { onClose })
  }

  async function copy(): Promise<void> {
    const copied = await writeClipboard(data!.text)
    page.notice = copied ? '已复制完整导出' : ''
    if (copied) page.clearError()
    else page.fail(new Error('当前环境无法访问剪贴板，请保存为文件'))
    page.redraw()
  }

  function save(): void {
    saving = true
    page.notice = ''
    void page.perform(async () => {
      // Cleared on failure too, or the button would spin on and the refresh stay disabled.
      page.notice = await saveAsFile(data!).finally(() => (saving = false))
    })
  }

  function content() {
    const disabled = page.loading || !data
    // Exactly 131,072 bytes may still be copied; 131,073 may not.
    const large = data !== undefined && data.size > copyLimit
    // A plain browser has no `Native` and doesn't count as an old app: it saves through a
    // download.
    const olderApp = globalThis.Native !== undefined && !globalThis.Native.saveTextDocument
    const copyTitle = large ? '内容较大，请保存为文件' : '复制完整导出'
    const saveTitle = olderApp ? '请更新 App 后保存文件' : '保存导出文件'
    return html`
      ${data ? fileView(data) : note(page.loading ? '正在生成会话导出…' : '尚未生成导出')}
      <div class="config-buttons">
        ${action('预览导出', { icon: 'eye', disabled, click: preview })}
        ${commandButton({
          text: '复制完整导出',
          label: '复制完整导出',
          title: copyTitle,
          icon: 'copy',
          disabled: disabled || large,
          click: copy,
        })}
      </div>
      ${large || olderApp ? note(olderApp ? saveTitle : copyTitle) : nothing}
      ${commandButton({
        text: '保存导出文件',
        label: '保存导出文件',
        title: saveTitle,
        icon: 'download',
        primary: true,
        disabled: disabled || olderApp,
        spinning: saving,
        click: save,
      })}`
  }
}

function fileView({ filename, size, text }: NativeExport) {
  return html`<div class="sheet card">
    <b class="mono">${filename}</b>
    ${note(dotted(fileSize(size), !text && '当前没有可导出的内容'))}
  </div>`
}

/**
 * `size` stays that of the whole export, though `content` is cut.
 */
export function previewOf({ filename, size, text }: NativeExport): DocumentPayload {
  return {
    kind: 'text',
    name: filename,
    path: dotted('原生会话导出', text.length > previewLength && '仅预览前 64K 字符'),
    size,
    content: text.slice(0, previewLength).replace(/[\ud800-\udbff]$/, ''), // not half a character
  }
}

/** Says what has become of it. */
async function saveAsFile({ filename, text }: NativeExport): Promise<string> {
  if (globalThis.Native) {
    const result = await nativeCall('saveTextDocument', filename, text)
    if (result?.cancelled) return '已取消保存'
    // A reply with neither flag is not reported as a success.
    return result?.saved ? '文件已保存' : '保存结果尚未确认'
  }
  const href = URL.createObjectURL(new Blob([text], { type: 'text/plain;charset=utf-8' }))
  Object.assign(document.createElement('a'), { href, download: filename }).click()
  // The browser may still be reading the URL after `click` returns, so it is released a minute
  // later.
  setTimeout(() => URL.revokeObjectURL(href), 60_000)
  return '已交给浏览器保存'
}
