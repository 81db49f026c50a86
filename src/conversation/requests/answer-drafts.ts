import { store } from '../../shell/store'
import { keepDrafts } from '../composer/drafts'

/** The keys of requests that ask for a secret. Nothing of their answers is stored. */
export const secretRequests = new Set<string>()

/** A half-written answer outlives the page, as a half-written message does. */
export function initAnswerDrafts(): void {
  keep('question-drafts', store.questionDrafts)
  keep('elicitation-drafts', store.elicitationDrafts)
}

function keep<T>(name: string, drafts: Map<string, T>): void {
  const harmless = () => [...drafts].filter(([key]) => !secretRequests.has(key))
  keepDrafts(name, harmless, (key, draft) => drafts.set(key, draft))
}
