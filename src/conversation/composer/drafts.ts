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

/** All tabs of a native part share their drafts. Without one each tab keeps its own. */
const storage = () => (globalThis.Native ? localStorage : sessionStorage)

/** What the composer holds. */
export function composerDraft(): ComposerDraft {
  const { attachments, goalInput } = store
  return { text: $<HTMLTextAreaElement>('input').value, attachments, goalInput }
}

interface DraftKind {
  collect(): [key: string, draft: unknown][]
  /** The drafts as this tab has last read or stored them. Where it has changed nothing, another may have. */
  known: Map<string, string>
}

const kinds = new Map<string, DraftKind>()

/** Gives `restore` what a former page or another tab has left, and stores what `collect` gives with all other drafts. */
export function keepDrafts<T>(
  name: string,
  collect: () => [string, T][],
  restore: (key: string, draft: T) => void,
): void {
  if (globalThis.VantleShare) return
  for (const [key, draft] of storedDrafts<T>(name)) if (draft) restore(key, draft)
  kinds.set(name, { collect, known: textsOf(collect()) })
}

function storedDrafts<T>(name: string): Map<string, T> {
  try {
    return new Map(JSON.parse(storage().getItem(profileKey(name)) ?? '[]'))
  } catch {
    return new Map() // damaged: there is nothing to restore
  }
}

const textsOf = (drafts: [string, unknown][]) =>
  new Map(drafts.map(([key, draft]) => [key, JSON.stringify(draft)]))

/** Stores and removes what this tab has changed. What is `gone` goes, whichever tab has written it. */
export function storeDrafts(gone = (_key: string) => false): void {
  for (const [name, kind] of kinds) {
    const drafts = kind.collect()
    const texts = textsOf(drafts)
    const isOurs = ([key]: [string, unknown]) => texts.get(key) !== kind.known.get(key)
    const others = [...storedDrafts(name)].filter(draft => !isOurs(draft))
    const kept = [...others, ...drafts.filter(isOurs)].filter(([key]) => !gone(key))
    try {
      storage().setItem(profileKey(name), JSON.stringify(kept))
      kind.known = texts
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

function restoreDraft(sid: string, { edits, revision, ...draft }: StoredDraft): void {
  store.drafts.set(sid, draft)
  if (!edits) return
  store.queueEdits.set(sid, edits)
  store.queueEditRevisions.set(sid, revision)
}

/** Nothing of a guest's is kept on the device: the browser asks before a reload takes what is still unsent. */
function askBeforeLosingWords(event: Event): void {
  const entries = [...store.outboxes.values()].flatMap(outbox => [...outbox.values()])
  const unsent = entries.some(({ serverSeen, state }) => !serverSeen && state !== 'sent')
  if (unsent || sessionDrafts().length) event.preventDefault()
}

export function initDrafts(): void {
  provide({ storeDrafts })
  keepDrafts('drafts', sessionDrafts, restoreDraft)
  addEventListener('pagehide', () => storeDrafts())
  document.addEventListener('visibilitychange', () => document.hidden && storeDrafts())
  if (globalThis.VantleShare) addEventListener('beforeunload', askBeforeLosingWords)
}
