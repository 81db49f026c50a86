/*
 * Draws the buttons for attachments made in the agent's own client and fetches their contents when
 * pressed. A part with a whole-number block index gets a button of its own. If one lacks it, the
 * label becomes a button that asks for the references and writes them into the item in
 * `store.records`, after which the messages are drawn again. Both kinds of request share one
 * helper, which ties the answer to the session and the button it was asked from.
 */
import { html, nothing } from 'lit-html'
import { errorText } from '../../shell/errors'
import { whileBusy } from '../../shell/frame/busy'
import { toast } from '../../shell/frame/notices'
import { hooks } from '../../shell/hooks'
import { route } from '../../shell/route'
import { store } from '../../shell/store'
import { unlessDead } from '../../shell/sync/dead-request'
import { recordsChanged } from '../../shell/sync/records'
import { api } from '../../shell/transport'
import type { ContentPart, DocumentPayload, TimelineItem } from '../../shell/types'
import { openPreviewImage } from '../images/image-save'

// What was attached in the agent's own client lies with the agent: its parts are read when somebody asks.

const isNative = (part: ContentPart) => part.type === 'nativeAttachment'

/** Such a message can't be sent again from here. */
export function hasNativeAttachments({ content }: TimelineItem): boolean {
  return content?.some(isNative) ?? false
}

export function nativeAttachments(item: TimelineItem) {
  const parts = (item.content ?? []).filter(isNative)
  if (!parts.length) return nothing
  const label = `${parts.length} 个 Claude 原生附件`
  // One part without a whole-number index is enough to make the label a button. Of two parts where
  // only the first has an index, that one still gets its own button, numbered 1.
  const indexed = parts.every(part => Number.isInteger(part.blockIndex))
  return html`${
    indexed
      ? html`<span class="file-reference native-attachment">${label}</span>`
      : html`<button class="file-reference native-attachment" type="button"
          @click=${(event: Event) => readReferences(event, item.id)}>${label}</button>`
  }${parts.map((part, index) =>
    Number.isInteger(part.blockIndex)
      ? html`<button class="file-reference" type="button" @click=${(event: Event) => openPart(event, item.id, part)}>${
          part.kind === 'image' ? '图片' : '文档'
        } ${index + 1}</button>`
      : nothing,
  )}`
}

const path = (sid: string, id: string) => route`/sessions/${sid}/native-attachments/${id}`

/** Older hosts name the parts only when they are asked for them. */
async function readReferences({ currentTarget }: Event, id: string): Promise<void> {
  await ask<{ references: ContentPart[] }>(
    currentTarget,
    sid => path(sid, id),
    ({ references }) => {
      // Read again after the reply, since the item may have changed or gone while the request ran.
      const item = store.records.get(id)
      if (!item) return
      // The old native parts go out, so that the references replace them instead of standing
      // beside them.
      const own = (item.content ?? []).filter(part => !isNative(part))
      store.records.set(id, { ...item, content: [...own, ...references] })
      recordsChanged()
      hooks.renderMessages?.()
    },
  )
}

/**
 * The button is taken from the event before any wait: the browser clears `currentTarget` once
 * dispatch is over.
 */
async function openPart({ currentTarget }: Event, id: string, part: ContentPart): Promise<void> {
  const digest = route`?digest=${part.digest || undefined}`
  await ask<DocumentPayload>(
    currentTarget,
    sid => `${path(sid, id)}/${part.blockIndex}${digest}`,
    data => {
      // Whatever is neither text nor PDF is opened as an image.
      if (data.kind === 'text') hooks.openReadOnlyDocument?.(data)
      else if (data.kind === 'pdf') void hooks.openPdfReader?.(data)
      else openPreviewImage('Claude 原生图片', data.dataUrl ?? '', '原生附件', data.name)
    },
  )
}

/** Asks the host, and uses the answer only if the reader still looks at the message. */
async function ask<T>(
  button: EventTarget | null,
  pathOf: (sid: string) => string,
  use: (reply: T) => void,
): Promise<void> {
  // Kept from before the request, so that the session asked about can be compared with the one
  // open afterwards.
  const sid = store.current?.id
  if (!sid || !(button instanceof Element)) return
  try {
    const reply = await whileBusy(button, () => unlessDead(api<T>(pathOf(sid))))
    // A redraw may have taken the button off the page; its answer is then dropped without a word.
    if (store.current?.id === sid && button.isConnected) use(reply)
  } catch (error) {
    // A failure is told even if the button is gone, as long as the same session is open.
    if (store.current?.id === sid) toast(errorText(error))
  }
}
