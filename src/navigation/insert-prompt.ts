import { writeText } from '../conversation/composer/composer'
import { $ } from '../shell/frame/elements'

/** Adds a text to what stands in the composer. The dialog must be closed: else the field can't take the focus. */
export function insertPrompt(text: string): void {
  const { value } = $<HTMLTextAreaElement>('input')
  writeText(value ? `${value}\n\n${text}` : text)
}
