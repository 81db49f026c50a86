import { readText, writePreference } from '../host'

export const smallestFont = 10
export const largestFont = 28

/** The size of the conversation's text, in px. Nonsense reads as the usual one. */
export function chatFontSize(): number {
  return allowedSize(Number(readText('chatSize')) || 14)
}

export function setChatFontSize(size: number): void {
  writePreference('chatSize', allowedSize(size))
  applyChatFontSize(allowedSize(size))
}

export function applyChatFontSize(size = chatFontSize()): void {
  document.documentElement.style.setProperty('--chat-font-size', `${size}px`)
}

function allowedSize(size: number): number {
  return Math.min(largestFont, Math.max(smallestFont, Math.round(size)))
}
