/*
 * Draws the cards of a draft's attachments and of images still being uploaded, and opens a page
 * that shows one of them. renderAttachments brings the status, the count and the strip up to date
 * from the store; drawStrip redraws the strip alone, for a fetched picture or new upload progress.
 * The card builders take a session id and return templates, so a group's draft can use them with a
 * redraw of its own. A picture comes from the item's local preview first, then from the image
 * cache, which fetchImage fills from the host.
 */
import { html, nothing, render } from 'lit-html'
import { openPage } from '../../shell/frame/dialog'
import { $ } from '../../shell/frame/elements'
import { icon } from '../../shell/frame/icons'
import { type Load, pageLoad } from '../../shell/frame/loads'
import { iconButton } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { activeServerProfile } from '../../shell/host'
import { isGroupId } from '../../shell/open-session'
import { store } from '../../shell/store'
import type { AttachmentItem } from '../../shell/types'
import { cachedImage, imageKey, imageLoads, loadImageData } from '../images/conversation-images'
import { previewImage } from '../images/image-save'
import { attachmentBatchKey, attachmentPreviews } from './upload-previews'

/** Draws what the open session's draft holds besides its text. */
export function renderAttachments(): void {
  hooks.renderGroupAttachments?.()
  const upload = store.uploadStates.get(store.current?.id ?? '') ?? ''
  const count = store.attachments.length
  // The render below runs without an upload too, so this flag alone keeps the spinner out of
  // sight.
  $('upload-status').hidden = !upload
  render(html`${icon('loader-circle', 'spin')}<span>${upload}</span>`, $('upload-status'))
  $('attachment-summary').hidden = !count
  $('attachment-summary').textContent = `${count} 个附件`
  drawStrip()
  hooks.renderHeader?.()
}

function drawStrip(): void {
  const sid = store.current?.id ?? ''
  const pending = pendingAttachments(sid)
  // An image that is still on its way is enough to show the strip, even if the draft holds nothing
  // yet.
  $('attachments').hidden = !store.attachments.length && !pending.length
  const remove = (item: AttachmentItem) => {
    // Compares the objects themselves, so of two attachments with the same name only the tapped
    // one goes. The count changes as well, hence renderAttachments and not just drawStrip.
    store.attachments = store.attachments.filter(other => other !== item)
    renderAttachments()
  }
  render(html`${attachmentCards(sid, store.attachments, remove, drawStrip)}${pending}`, $('attachments'))
}

type Remove = (item: AttachmentItem) => void

/** The cards of a session's or a group's draft. `redraw` follows when a picture has come from the host. */
export function attachmentCards(sid: string, items: AttachmentItem[], remove: Remove, redraw: () => void) {
  // Runs at each draw. Repeated draws don't pile up requests, because fetchImage returns at once
  // for a picture that is cached or already loading.
  for (const item of items) if (isImage(item) && !item.localPreview) void fetchImage(sid, item.name, redraw)
  return items.map((item, index) => chip(sid, item, index, () => remove(item)))
}

/**
 * An item without a kind counts as an image; previewAttachment sets the same default.
 */
export const isImage = ({ kind }: AttachmentItem) => !kind || kind === 'image'
const kindIcons = { file: 'file', skill: 'sparkles', link: 'link' } as const
const kindNames = { image: '图片', file: '文件', skill: '技能', link: '链接' }

function chip(sid: string, item: AttachmentItem, index: number, remove: () => void) {
  const { kind, name, displayName, localPreview } = item
  // The local preview wins, so a picture just chosen on this device needs no answer from the host.
  // With neither source the card shows a symbol.
  const picture = localPreview ?? cachedImage(name, sid)
  return html`<div class=${isImage(item) ? 'attachment' : 'attachment attachment-file'}>
    <button class="attachment-preview" type="button" title=${displayName || `预览图片 ${index + 1}`}
      @click=${() => previewAttachment(sid, item)}>${
        kind && kind !== 'image'
          ? html`${icon(kindIcons[kind])}<span class="cut">${displayName || name}</span>`
          : picture
            ? html`<img src=${picture} alt="图片 ${index + 1}">`
            : icon('image')
      }</button>${iconButton({ icon: 'x', title: '移除附件', name: 'remove-attachment', small: true, click: remove })}
  </div>`
}

/** An attachment that comes from an edited message or another device has its picture on the host alone. */
async function fetchImage(sid: string, name: string, redraw: () => void): Promise<void> {
  // Loads are told apart by session and name. A second draw during a load leaves the redraw to the
  // call that began it.
  if (cachedImage(name, sid) || imageLoads.has(imageKey(sid, name))) return
  try {
    await loadImageData(sid, name)
  } catch {
    return // the symbol stays
  }
  // The check keeps this from going round in circles: redraw leads back to attachmentCards, which
  // would ask again for a picture that is still not cached.
  if (cachedImage(name, sid)) redraw()
}

/** Cards of the images that are still on their way to a session or a group. */
export function pendingAttachments(sid: string) {
  // The key is built from the server profile as well as the session, so a session id alone doesn't
  // find a batch.
  const previews = attachmentPreviews.get(attachmentBatchKey(activeServerProfile, sid)) ?? []
  return [...previews].map(
    ([index, { src, percent }]) => html`<div class="attachment attachment-pending" data-upload-index=${index}>
      <button class="attachment-preview" type="button" title="预览上传中的图片"
        @click=${() => previewAttachment(sid, { name: '', localPreview: src })}><img src=${src} alt="所选图片"></button>
      <div class="attachment-upload-progress" role="progressbar" aria-label="图片上传进度" aria-valuemin="0"
        aria-valuemax="100" aria-valuenow=${percent} style="--upload-progress: ${percent}%">${
          percent >= 100 ? '正在确认…' : `${percent}%`
        }</div>
    </div>`,
  )
}

/** An upload has come further. */
export function updateAttachmentPreviewProgress(sid: string): void {
  // A session that isn't open needs no draw: its previews are read from attachmentPreviews when
  // its strip is next drawn.
  if (isGroupId(sid)) hooks.renderGroupAttachments?.()
  else if (sid === store.current?.id) drawStrip()
}

/** Shows an attachment of a draft. An image begins as its thumbnail, until the host's copy is here. */
export function previewAttachment(sid: string, item: AttachmentItem): void {
  const { kind = 'image', name, displayName, size, localPreview } = item
  const page = openPage('attachment', kindNames[kind], { session: sid })
  if (kind !== 'image') {
    // The size is rounded to whole KB but never below 1: 300 bytes give 1 KB, 2,560 bytes give 3
    // KB. A size that is missing or 0 gets no line.
    page.draw(html`<p class="attachment-info">${displayName || name}</p>
      ${size ? html`<p class="note">${Math.max(1, Math.round(size / 1024))} KB</p>` : nothing}`)
    return
  }
  const thumbnail = localPreview && html`<img class="preview-image" src=${localPreview} alt="所选图片">`
  const whole = (source: string) => previewImage(source, '所选图片', displayName || name)
  // draw reads image, which is declared after it, so it must not run before pageLoad has returned.
  const draw = () => page.draw(image.view(whole, thumbnail))
  const image: Load<string> = pageLoad(page.signal, () => loadImageData(sid, name), draw)
  // The cards of pendingAttachments pass an item without a name. There is nothing to ask the host
  // for then, and the thumbnail is all that can be drawn.
  if (name) void image.reload()
  else draw() // it is still on its way there
}
