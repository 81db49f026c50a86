import type { PracticeHost } from '../host'
import type { Frame } from './frame'

// Steps that the stories about sessions and projects share. The tree must be in view.

export async function openSessionMenu(app: Frame, sid: string): Promise<void> {
  await app.tap(`.session-row[data-id="${sid}"] ~ .session-menu`)
  await app.waitFor(() => app.find('#menu-delete').checkVisibility(), 'the session menu')
}

export const dialogClosed = (app: Frame) =>
  app.waitFor(() => !app.find<HTMLDialogElement>('#modal').open, 'the dialog to close')

/** The texts of all elements of a selector that a reader can get to. */
export function textsOf(app: Frame, selector: string): string[] {
  const elements = [...app.document.querySelectorAll(selector)].filter(element => element.checkVisibility())
  return elements.map(element => element.textContent.trim())
}

export function requestsOf(host: PracticeHost, call: string) {
  return host.requests.filter(request => request.call === call)
}

export const bodiesOf = (host: PracticeHost, call: string) => requestsOf(host, call).map(({ body }) => body)
