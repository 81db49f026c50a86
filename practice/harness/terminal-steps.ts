import { cdp } from 'vitest/browser'
import type { PracticeNative } from '../native'
import type { App } from '../open-app'
import type { Frame } from './frame'

// What a person does with terminals.

/** The rows of the terminal in front, without the blank ones at its foot. */
export function screenRows(app: Frame): string[] {
  const rows = app.document.querySelectorAll('.terminal-instance:not([hidden]) .xterm-rows > div')
  return [...rows]
    .map(row => row.textContent.replaceAll('\u00a0', ' ').trimEnd())
    .join('\n')
    .trimEnd()
    .split('\n')
}

/** Waits for a text on the terminal's screen, wherever its rows break it. */
export async function terminalShows(app: Frame, text: string): Promise<void> {
  const shown = () =>
    app.find('#terminal-surface').checkVisibility() && screenRows(app).join('').includes(text)
  await app.waitFor(shown, `"${text}" in the terminal`)
}

export const tabNames = (app: App) =>
  [...app.document.querySelectorAll('#terminal-tabs button')].map(tab => tab.textContent.trim())

/** Picks a server on the terminal page. */
export async function pickServer(app: App, name = '练习服务器', { tmux = false } = {}): Promise<void> {
  await app.tap('#terminal-new')
  await app.sees('连接 SSH', '#modal')
  if (tmux) await app.tap('#terminal-tmux')
  await app.tap(name)
}

/** Opens one more plain terminal on the first server, and gives the server's side of it. */
export async function openShell(app: App, native: PracticeNative) {
  const { shells } = native.machine('phone')
  const before = shells.length
  await pickServer(app)
  await app.waitFor(() => shells.length > before && app.text('#terminal-status').includes('已连接'))
  await terminalShows(app, 'deploy@phone:~$')
  return shells.at(-1)!
}

const askBrowser = (method: string, parameters: object) =>
  (cdp() as unknown as { send(method: string, parameters: object): Promise<unknown> }).send(
    method,
    parameters,
  )

/** Writes where the focus is, as a dictation does: without a key. */
export async function typeText(text: string): Promise<void> {
  await askBrowser('Input.insertText', { text })
}

/**
 * Types where the focus is, as a phone's keyboard does: no key says what it writes, and they come faster than the page
 * takes them in. '<' erases. The steps of `composed` are left as an unfinished word.
 */
export async function typeByThumb(text: string, composed: string[] = []): Promise<void> {
  const commands: Record<string, string> = { '<': 'deleteBackward', '\n': 'insertNewline' }
  const asked: Promise<unknown>[] = []
  const ask = (method: string, parameters: object) => asked.push(askBrowser(`Input.${method}`, parameters))
  function press(write?: () => void, command?: string): void {
    const key = { windowsVirtualKeyCode: 229, key: 'Unidentified', commands: command && [command] }
    ask('dispatchKeyEvent', { type: 'rawKeyDown', ...key })
    write?.()
    ask('dispatchKeyEvent', { type: 'keyUp', ...key })
  }
  for (const key of text) {
    if (commands[key]) press(undefined, commands[key])
    else press(() => ask('insertText', { text: key }))
  }
  for (const text of composed)
    press(() => ask('imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length }))
  await Promise.all(asked)
}

/** Holds something until what the press opens is there. */
export async function hold(app: App, target: string | Element, opened: () => unknown): Promise<void> {
  const finger = await app.press(target)
  await app.waitFor(opened, 'what the long press opens')
  await finger.lift()
}
