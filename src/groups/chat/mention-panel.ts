/*
 * Turns an unfinished "@" before the caret into a pick list and writes the chosen names into the
 * group's draft. follow() records the "@", the caret and the text they were read from, view()
 * filters the members by what stands between the two, and confirm() replaces that stretch. The
 * recorded text has to equal the draft's when view() runs, so the draft must take up the field's
 * value before a redraw.
 */
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { isComposing } from '../../shell/frame/composing'
import { commandButton } from '../../shell/frame/parts'
import { changeDraft, groupDraft } from '../drafts'
import type { GroupMember } from '../types'
import type { OpenChat } from './open-chat'

/** Offers the members while an "@" is being typed. */
export function mentionPanel(chat: OpenChat, field: () => HTMLTextAreaElement, redraw: () => void) {
  /** Where the "@" and what follows it stand, in which text: once that is another, the panel is gone. */
  let served: { from: number; to: number; text: string } | undefined
  const ticked = new Set<string>()
  const members = () => chat.state?.members ?? []

  /** Looks at the text before the caret. */
  function follow(): void {
    const { value: text, selectionStart: to } = field()
    const from = chat.state ? text.slice(0, to).search(/@[^@\s]*$/) : -1
    // Typing on after the same "@" keeps the ticks. A confirm or Escape leaves served undefined,
    // so the next call clears them.
    if (from !== served?.from) ticked.clear()
    served = from < 0 ? undefined : { from, to, text }
  }

  function toggle(id: string): void {
    if (!ticked.delete(id)) ticked.add(id)
    redraw()
  }

  function confirm(): void {
    // Picks from all members, not just the listed ones: a tick that a longer query has hidden
    // still counts.
    const picked = members().filter(({ id }) => ticked.has(id))
    if (!served || !picked.length) return
    const { from, to, text } = served
    const start = text.slice(0, from) + picked.map(({ name }) => `@${name} `).join('')
    const names = Object.fromEntries(picked.map(({ id, name }) => [id, name]))
    served = undefined
    changeDraft(chat.gid, {
      text: start + text.slice(to),
      mentions: { ...groupDraft(chat.gid).mentions, ...names },
    })
    field().focus()
    field().setSelectionRange(start.length, start.length)
  }

  function memberView({ id, name }: GroupMember) {
    // Left to itself the label would hand the focus to its box, and the keyboard would go.
    const tap = (event: Event) => {
      // A click on the box itself ends in its change event, which toggles; toggling here too would
      // undo it.
      if (event.target instanceof HTMLInputElement) return
      event.preventDefault()
      toggle(id)
    }
    return html`<label @click=${tap}>
      <input class="tick" type="checkbox" .checked=${live(ticked.has(id))} @change=${() => toggle(id)}>
      <span class="cut">${name}</span>
    </label>`
  }

  function view() {
    if (served?.text !== groupDraft(chat.gid).text) served = undefined
    if (!served) return nothing
    const query = served.text.slice(served.from + 1, served.to).toLocaleLowerCase()
    const listed = members().filter(({ name }) => name.toLocaleLowerCase().includes(query))
    return html`<section id="group-mentions" class="glass">
      <header><h2>@ 成员</h2>${commandButton({ text: '确认选择', small: true, click: confirm })}</header>
      <div>${listed.length ? listed.map(memberView) : html`<p class="note">没有匹配的成员</p>`}</div>
    </section>`
  }

  function closeByEscape(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || isComposing(event) || !served) return
    event.preventDefault()
    served = undefined
    redraw()
  }

  return { follow, view, closeByEscape }
}
