import { keepDrafts, storeDrafts, withoutPreviews } from '../conversation/composer/drafts'
import { toast } from '../shell/frame/notices'
import { store } from '../shell/store'
import { messageId } from '../shell/text'
import type { AttachmentItem } from '../shell/types'
import { groups } from './state'

/** What is being written to a group. */
export interface GroupDraft {
  /** Of the next send. Any change renews it, so the host can tell a second try from a new message. */
  id: string
  text: string
  /** "*" for all, empty for nobody, else a member. Absent until the user has chosen. */
  target?: string
  attachments: AttachmentItem[]
  /** The names of the members that were picked in the mention panel, by id. */
  mentions: Record<string, string>
  goal?: { id: string; title: string }
}

const maxAttachments = 10
const drafts = new Map<string, GroupDraft>()

export function groupDraft(gid: string): GroupDraft {
  if (!drafts.has(gid)) drafts.set(gid, { id: messageId(), text: '', attachments: [], mentions: {} })
  return drafts.get(gid)!
}

export function changeDraft(gid: string, change: Partial<Omit<GroupDraft, 'id'>>): void {
  drafts.set(gid, { ...groupDraft(gid), ...change, id: messageId() })
  if (groups.chat?.gid === gid) groups.chat.renderComposer()
}

/** The host has the message with this id. A draft that was changed meanwhile has another, and stays. */
export function clearSentDraft(gid: string, id: string): void {
  if (drafts.get(gid)?.id !== id) return
  changeDraft(gid, { text: '', attachments: [], mentions: {}, goal: undefined })
  storeDrafts() // what has been sent must not come back
}

export function deleteDraft(gid: string): void {
  drafts.delete(gid)
  storeDrafts(key => key === gid)
}

const groupOf = (sid: string) => sid.slice('group-'.length)

export function groupAttachments(sid: string): AttachmentItem[] {
  return drafts.get(groupOf(sid))?.attachments ?? []
}

export function addGroupAttachment(sid: string, item: AttachmentItem): void {
  const attachments = groupAttachments(sid)
  if (attachments.length >= maxAttachments) toast(`每条群消息最多 ${maxAttachments} 个附件`)
  else changeDraft(groupOf(sid), { attachments: [...attachments, item] })
}

export function insertGroupPrompt(text: string): boolean {
  const gid = store.appView === 'chat' && groups.chat?.gid
  if (gid) changeDraft(gid, { text: groupDraft(gid).text + text })
  return Boolean(gid)
}

/** Drafts outlive the page with their ids: a send that was in doubt before a reload arrives once after it. */
export function initGroupDrafts(): void {
  const worthKeeping = (): [string, GroupDraft][] =>
    [...drafts]
      .filter(
        ([, draft]) => draft.text || draft.attachments.length || draft.goal || draft.target !== undefined,
      )
      .map(([gid, draft]) => [gid, { ...draft, attachments: withoutPreviews(draft.attachments) }])
  keepDrafts('group-drafts', worthKeeping, (gid, draft) => drafts.set(gid, { ...groupDraft(gid), ...draft }))
}
