/*
 * Decides at each render whether the open Claude session has a suggestion to offer, and draws it
 * with a button to dismiss it. The decision lies in currentSuggestion, which reads the store and
 * the remembered sequence numbers; drawing and taking both go through it. Taking or dismissing
 * records the number, so that suggestion stays hidden afterwards.
 */
import { html, render } from 'lit-html'
import { hasDraft, writeText } from '../conversation/composer/composer'
import { isWriting } from '../conversation/messages/message-actions'
import { $, update } from '../shell/frame/elements'
import { icon } from '../shell/frame/icons'
import { iconButton } from '../shell/frame/parts'
import { provide } from '../shell/hooks'
import { profileKey } from '../shell/host'
import { isClaude, store } from '../shell/store'
import type { PromptSuggestion } from '../shell/types'

/**
 * Bounds the map below. The entry that goes is the one dismissed longest ago.
 */
const remembered = 100

/** The last suggestion that was used or dismissed, by `profileKey(sid)`. */
const dismissed = new Map<string, number>()

export function initPromptSuggestion(): void {
  provide({ renderClaudeSuggestion })
}

/** Offers what the user may want to say next. It never stands in the way of what they are writing. */
export function renderClaudeSuggestion(): void {
  const suggestion = currentSuggestion()
  update($('claude-suggestion'), { hidden: !suggestion })
  if (!suggestion) return
  const { text } = suggestion
  render(
    html`<button id="claude-suggestion-use" type="button" title=${text} aria-label="使用输入建议：${text}"
        @click=${() => takeSuggestion(suggestion.seq)}>${icon('sparkles')}<span class="cut">${text}</span></button>${iconButton(
          {
            id: 'claude-suggestion-dismiss',
            icon: 'x',
            title: '忽略建议',
            small: true,
            click: () => {
              dismiss(suggestion.seq)
              renderClaudeSuggestion()
            },
          },
        )}`,
    $('claude-suggestion'),
  )
}

function currentSuggestion(): PromptSuggestion | null {
  const { current, goal } = store
  if (!current || !isClaude() || !current.claude_prompt_suggestions || store.appView !== 'chat') return null
  const key = profileKey(current.id)
  const suggestion = store.claudeSuggestions.get(key)
  // With 7 dismissed, 6 and 7 stay hidden and 8 is offered. Without an entry the limit is 0.
  if (!suggestion || suggestion.seq <= (dismissed.get(key) ?? 0)) return null

  const timing = store.turnTimes.get(current.id)
  // The agent must be at rest, and the suggestion must belong to this thread and to the turn whose
  // times are known, which must have ended.
  const fits =
    (current.status === 'idle' || current.status === 'completed') &&
    suggestion.threadId === current.thread_id &&
    timing?.turnId === suggestion.turnId &&
    timing.end !== null
  const writing = hasDraft() || isWriting() || store.goalInput
  // Anything still to be answered or delivered comes first. In the outbox, answers and messages
  // already sent don't count.
  const waiting =
    store.requests.length > 0 ||
    store.messageQueue.length > 0 ||
    goal?.status === 'active' ||
    goal?.status === 'paused' ||
    [...(store.outboxes.get(current.id)?.values() ?? [])].some(
      ({ answer, state }) => !answer && state !== 'sent',
    )
  return fits && !writing && !waiting ? suggestion : null
}

function dismiss(seq: number): void {
  const key = profileKey(store.current!.id)
  // A Map keeps the place of a key that is set again. Deleting it first moves it to the end, so
  // the first key is the oldest.
  dismissed.delete(key)
  dismissed.set(key, seq)
  const [oldest] = dismissed.keys()
  if (dismissed.size > remembered && oldest) dismissed.delete(oldest)
}

/** Puts the suggestion into the composer. Sending it is up to the user. */
function takeSuggestion(seq: number): void {
  // Decided anew, as the state may have changed between drawing and click.
  const suggestion = currentSuggestion()
  if (suggestion?.seq !== seq) {
    renderClaudeSuggestion() // something else has happened since it was drawn
    return
  }
  dismiss(seq)
  writeText(suggestion.text)
}
