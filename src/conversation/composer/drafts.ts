import { $ } from '../../shell/frame/elements'
import { provide } from '../../shell/hooks'
import { profileKey } from '../../shell/host'
import { store } from '../../shell/store'
import type { AttachmentItem, ComposerDraft } from '../../shell/types'

// Unsent words outlive the page: a change of server loads it anew, and a phone ends an app that rests.

interface StoredDraft extends ComposerDraft {
  /** The queued message that the text belongs to. */
  edits?: string
  revision?: number
}

/** The native part shows one page. Of several tabs each keeps its own: else one would bring back what another sent. */
const storage = () => (globalThis.Native ? localStorage : sessionStorage)

/** What the composer holds. */
export function composerDraft(): ComposerDraft {
  const { attachments, goalInput } = store
  return { text: $<HTMLTextAreaElement>('input').value, attachments, goalInput }
}

/** What gives the drafts of each kind, by the name under which they are stored. */
const kinds = new Map<string, () => unknown[]>()

/** Stores what `collect` gives whenever drafts are stored, and returns what a former page has left there. */
export function keepDrafts<T>(name: string, collect: () => [string, T][]): Map<string, T> {
  if (globalThis.VantleShare) return new Map()
  kinds.set(name, collect)
  try {
    return new Map(JSON.parse(storage().getItem(profileKey(name)) ?? '[]'))
  } catch {
    return new Map() // damaged: there is nothing to restore
  }
}

export function storeDrafts(): void {
  for (const [name, collect] of kinds) {
    try {
      storage().setItem(profileKey(name), JSON.stringify(collect()))
    } catch {
      // Full or forbidden: they live as long as the page.
    }
  }
}

/** A thumbnail is too large to be stored, and the picture is on the host. */
export function withoutPreviews(items: AttachmentItem[]): AttachmentItem[] {
  return items.map(item => ({ ...item, localPreview: undefined }))
}

function sessionDrafts(): [string, StoredDraft][] {
  const drafts = new Map(store.drafts)
  if (store.current) drafts.set(store.current.id, composerDraft())
  const kept: [string, StoredDraft][] = []
  for (const [sid, { text, attachments, goalInput }] of drafts) {
    if (!text && !attachments.length) continue
    const edits = store.queueEdits.get(sid)
    const revision = store.queueEditRevisions.get(sid)
    kept.push([sid, { text, attachments: withoutPreviews(attachments), goalInput, edits, revision }])
  }
  return kept
}

function restoreDrafts(): void {
  for (const [sid, stored] of keepDrafts('drafts', sessionDrafts)) {
    if (!stored) continue
    const { edits, revision, ...draft } = stored
    store.drafts.set(sid, draft)
    if (!edits) continue
    store.queueEdits.set(sid, edits)
    store.queueEditRevisions.set(sid, revision)
  }
}

/** Nothing of a guest's is kept on the device: the browser asks before a reload takes what is still unsent. */
function askBeforeLosingWords(event: Event): void {
  const waiting = [...store.outboxes.values()].some(entries => entries.size)
  if (waiting || sessionDrafts().length) event.preventDefault()
}

export function initDrafts(): void {
  provide({ storeDrafts })
  restoreDrafts()
  addEventListener('pagehide', storeDrafts)
  document.addEventListener('visibilitychange', () => document.hidden && storeDrafts())
  if (globalThis.VantleShare) addEventListener('beforeunload', askBeforeLosingWords)
}
