import { $ } from '../../shell/frame/elements'
import { provide } from '../../shell/hooks'
import { profileKey } from '../../shell/host'
import { store } from '../../shell/store'
import type { ComposerDraft } from '../../shell/types'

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

export function storeDrafts(): void {
  if (globalThis.VantleShare) return
  const drafts = new Map(store.drafts)
  if (store.current) drafts.set(store.current.id, composerDraft())
  const kept: [string, StoredDraft][] = []
  for (const [sid, { text, attachments, goalInput }] of drafts) {
    if (!text && !attachments.length) continue
    const items = attachments.map(item => ({ ...item, localPreview: undefined })) // too large, and on the host
    const edits = store.queueEdits.get(sid)
    const revision = store.queueEditRevisions.get(sid)
    kept.push([sid, { text, attachments: items, goalInput, edits, revision }])
  }
  try {
    storage().setItem(profileKey('drafts'), JSON.stringify(kept))
  } catch {
    // Full or forbidden: they live as long as the page.
  }
}

function restoreDrafts(): void {
  try {
    const kept: [string, StoredDraft][] = JSON.parse(storage().getItem(profileKey('drafts')) ?? '[]')
    for (const [sid, { edits, revision, ...draft }] of kept) {
      store.drafts.set(sid, draft)
      if (!edits) continue
      store.queueEdits.set(sid, edits)
      store.queueEditRevisions.set(sid, revision)
    }
  } catch {
    // Damaged: there is nothing to restore.
  }
}

export function initDrafts(): void {
  provide({ storeDrafts })
  if (!globalThis.VantleShare) restoreDrafts()
  addEventListener('pagehide', storeDrafts)
  document.addEventListener('visibilitychange', () => document.hidden && storeDrafts())
}
