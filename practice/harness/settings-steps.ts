import type { App } from '../open-app'

// What the tests of the settings all do first.

/** Through an entry of the app's menu. */
export async function openSettings(app: App, entry: string): Promise<void> {
  await app.tap('#nav-home')
  await app.tap('#home-menu')
  await app.tap(entry)
  await app.waitFor(() => app.find('#settings-content').checkVisibility(), 'the settings')
}

export async function chooseCategory(app: App, label: string): Promise<void> {
  await app.tap('#settings-menu')
  const buttons = [...app.document.querySelectorAll('.settings-list button')]
  await app.tap(buttons.find(button => button.textContent === label)!)
}

export const box = (app: App, id: string) => app.find<HTMLInputElement>(`#${id}`)
