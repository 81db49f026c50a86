/*
 * Draws the form that adds an asset to a group and sends it off. One form object holds what has
 * been entered; each edit replaces it through change, which also redraws, and submit reads it at
 * the moment of sending. News about uploads redraws the same page, so the button and the status
 * line follow a running upload.
 */
import { html, nothing } from 'lit-html'
import { chooseUpload } from '../../conversation/attachments/uploads'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { commandButton } from '../../shell/frame/parts'
import { store } from '../../shell/store'
import { messageId } from '../../shell/text'
import type { AttachmentItem } from '../../shell/types'
import { statusLine, writingField } from '../page-parts'
import { conversationId, uploadNews } from '../state'
import { submitAsset } from './asset-host'

/** Hands in a file, or a text that is written here. */
export function addGroupAsset(gid: string, back: () => void): void {
  const page = openPage('group-asset-add', '提交公共资产', { back, top: true, asks: true })
  const sid = conversationId(gid)
  let form = {
    id: messageId(),
    title: '',
    summary: '',
    text: '',
    file: undefined as AttachmentItem | undefined,
  }
  const nameOf = (file: AttachmentItem) => file.displayName || file.name

  /** Sent again unchanged, the asset keeps its id and arrives once. */
  function change(fields: Partial<typeof form>): void {
    // A new id for each edit marks the content as a different asset. After a failed send, an
    // untouched form goes out under the old id, which the host can recognise, while an edited one
    // does not pass for the earlier attempt.
    form = { ...form, ...fields, id: messageId() }
    draw()
  }

  const bound = (field: 'title' | 'summary' | 'text') => ({
    id: `group-asset-${field}`,
    value: form[field],
    change: (value: string) => change({ [field]: value }),
  })

  // The file's name becomes the title only where none was typed, cut to the 100 characters that
  // the title field allows. The form is read when the upload is done, so a title typed meanwhile
  // is kept.
  const upload = () =>
    chooseUpload('file', sid, file =>
      change({ file, title: form.title.trim() ? form.title : nameOf(file).slice(0, 100) }),
    )

  function submit(): Promise<unknown> {
    const { id, title, summary, text, file } = form
    // A file takes the place of the typed text, which stays in the form and comes back into use if
    // the file is removed.
    return submitAsset(gid, {
      id,
      title: title.trim(),
      summary,
      text: file ? '' : text,
      upload_name: file?.name ?? '',
    })
  }

  function draw(): void {
    const { title, text, file } = form
    const uploading = store.uploadStates.get(sid)
    // A title is needed along with a file or some text, and blanks count as nothing. A running
    // upload holds the button back, or the asset could leave without its file.
    const ready = title.trim() && (file || text.trim()) && !uploading
    page.draw(html`<form novalidate @submit=${(event: Event) => page.change(event, submit, back)}>
      ${writingField({ ...bound('title'), label: '标题', maxLength: 100, required: true })}
      ${writingField({ ...bound('summary'), label: '摘要', maxLength: 2_000 })}
      <div class="group-fields">
        ${commandButton({ text: '选择文件上传', icon: 'upload', spinning: Boolean(uploading), click: upload })}
        ${statusLine(uploading ?? (file ? `已上传：${nameOf(file)}` : ''))}
        ${
          file
            ? commandButton({
                text: '移除文件，改填文档',
                icon: 'x',
                click: () => change({ file: undefined }),
              })
            : nothing
        }
      </div>
      ${writingField({
        ...bound('text'),
        label: '或填写文档内容',
        rows: 8,
        maxLength: 256_000,
        placeholder: '支持 Markdown 或代码',
      })}
      <div class="dialog-actions">
        ${commandButton({ text: '返回', click: closeModal })}
        ${commandButton({ text: '提交产物', primary: true, disabled: !ready })}
      </div>
    </form>`)
  }

  draw()
  // The signal ends the listening with the page; otherwise a closed form would go on being drawn.
  uploadNews.addEventListener('change', draw, { signal: page.signal })
}
