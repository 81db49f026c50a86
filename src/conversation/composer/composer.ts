import { $ } from '../../shell/frame/elements'
import { hooks, provide } from '../../shell/hooks'
import { store } from '../../shell/store'
import type { ComposerDraft } from '../../shell/types'
import { renderAttachments } from '../attachments/attachment-strip'
import { initDrafts, storeDrafts } from './drafts'

const maxInputHeight = 150
/** Puts a draft into the composer, in place of what it holds. */
export function writeComposer({ text, attachments, goalInput }: ComposerDraft): void {
  $<HTMLTextAreaElement>('input').value = text
  store.attachments = attachments
  store.goalInput = goalInput
  resizeInput()
  renderAttachments()
}

/** Puts a text into the composer, where the user goes on with it. */
export function writeText(text: string): void {
  const input = $<HTMLTextAreaElement>('input')
  input.value = text
  resizeInput()
  hooks.renderHeader?.()
  input.focus()
}

export function emptyComposer(): void {
  writeComposer({ text: '', attachments: [], goalInput: false })
  storeDrafts() // what has been sent must not come back
}

/** Whether the composer holds something that a button must not replace; `blanks` says whether those count. */
export function hasDraft({ blanks = true } = {}): boolean {
  const { value } = $<HTMLTextAreaElement>('input')
  const uploading = store.uploadStates.has(store.current?.id ?? '')
  return Boolean((blanks ? value : value.trim()) || store.attachments.length || uploading)
}

/** Fits the text field to its text, once both can be seen. */
export function resizeInput(): void {
  const input = $('input')
  if (!input.checkVisibility()) return
  input.style.height = 'auto'
  input.style.height = `${Math.min(input.scrollHeight, maxInputHeight)}px`
}

export function initComposer(): void {
  provide({ resizeInput, renderAttachments })
  initDrafts()
  const input = $('input')
  input.addEventListener('input', () => {
    resizeInput()
    hooks.renderHeader?.()
  })
  addEventListener('resize', resizeInput)
  // The text field keeps the focus, and the phone its keyboard.
  input.closest('.composer')?.addEventListener('pointerdown', event => {
    if (event.target instanceof Element && event.target.closest('button')) event.preventDefault()
  })
}
