import type { SideQuestion } from '../../shell/types'

const limit = 100

/** What is being asked. Once a send was tried it has an id, which it keeps until its text changes. */
export interface SideDraft {
  question: string
  id?: string
  createdAt?: number
}

/** Lays news over the held entries, oldest first. Of too many, those stay that are nearest to the reader. */
export function mergeSideQuestions(
  held: SideQuestion[],
  news: SideQuestion[],
  readingOlder: boolean,
): SideQuestion[] {
  const byId = new Map(held.map(entry => [entry.id, entry]))
  for (const entry of news) {
    const old = byId.get(entry.id)
    const isKnownBetter = old && !old.local && (entry.local || (old.updatedAt ?? 0) > (entry.updatedAt ?? 0))
    if (entry.id && !isKnownBetter) byId.set(entry.id, entry)
  }
  const entries = [...byId.values()].sort((one, other) => one.seq - other.seq)
  return readingOlder ? entries.slice(0, limit) : entries.slice(-limit)
}

/** Stands for a question that the host has not confirmed, after all that it has. */
export function localEntry(draft: SideDraft, status: 'submitting' | 'unknown'): SideQuestion {
  const { id = '', question, createdAt } = draft
  return { id, question, createdAt, updatedAt: createdAt, status, seq: Number.MAX_SAFE_INTEGER, local: true }
}

/** A stored draft; what is none counts as empty. */
export function sideDraft(stored: unknown): SideDraft {
  const { question, id, createdAt } = Object(stored) as SideDraft
  if (typeof question !== 'string') return { question: '' }
  return typeof id === 'string' ? { question, id, createdAt } : { question }
}
