import { store } from '../../shell/store'
import type { PendingRequest } from '../../shell/types'
import { keepDrafts } from '../composer/drafts'

/** The keys of requests that ask for a secret. Nothing of their answers is stored. */
export const secretRequests = new Set<string>()

/** What each request has asked, by its key. */
export const subjects = new Map<string, string>()

/** A half-written answer outlives the page, as a half-written message does. */
export function initAnswerDrafts(): void {
  keep('question-drafts', store.questionDrafts)
  keep('elicitation-drafts', store.elicitationDrafts)
  keep(
    'answered-questions',
    subjects,
    key => store.questionDrafts.has(key) || store.elicitationDrafts.has(key),
  )
}

function keep<T>(name: string, drafts: Map<string, T>, isKept = (_key: string) => true): void {
  const harmless = () => [...drafts].filter(([key]) => !secretRequests.has(key) && isKept(key))
  keepDrafts(name, harmless, (key, draft) => drafts.set(key, draft))
}

/**
 * An agent that starts anew uses its ids again. Says whether a request asks something else than the former one of its
 * key, whose half-written answer is given up then.
 */
export function replacesFormer(key: string, { payload }: PendingRequest): boolean {
  const { questions, elicitation, command, changes, permissions } = payload
  const subject = JSON.stringify([questions, elicitation, command, changes, permissions])
  const former = subjects.get(key) ?? subject
  subjects.set(key, subject)
  if (former !== subject) dropAnswer(key)
  return former !== subject
}

export function dropAnswer(key: string): void {
  store.questionDrafts.delete(key)
  store.elicitationDrafts.delete(key)
}
