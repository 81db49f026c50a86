import { claudeProjectOf } from '../connector/config/claude-calls'
import type { SessionSeed } from '../connector/connector'
import { type PracticeHost, startHost } from '../host'
import type { PracticeNative } from '../native'
import { type App, openApp } from '../open-app'

// What the tests of the configuration pages begin with.

/** A host with the sessions s1 and s2 of Claude Code, and the configuration that they find there. */
export function claudeHost(
  name: 'data-import' | 'handbook' = 'data-import',
  seed: Partial<SessionSeed> = {},
) {
  const host = startHost({
    projects: [{ id: 'p1', name, path: `/srv/${name}`, agent: 'claude' }],
    sessions: [{ id: 's1', model: 'cedar-4', ...seed }, { id: 's2' }],
  })
  return { host, project: claudeProjectOf(host.world, host.session('s1')) }
}

/** Opens the settings of s1, and from there a linked page. */
export async function openLinkedPage(
  host: PracticeHost,
  link: string,
  native?: PracticeNative,
): Promise<App> {
  const app = await openApp(host, { session: 's1', native })
  await app.tap('#quick-model')
  await app.sees('原生当前') // the catalogue moves the links
  await app.tap(link)
  return app
}

export const fieldValue = (app: App, selector: string) => app.find<HTMLInputElement>(selector).value
export const count = (app: App, selector: string) => app.document.querySelectorAll(selector).length
export const isDisabled = (app: App, title: string) =>
  app.find(`#modal [title="${title}"]`).matches(':disabled')
export const dialogClosed = (app: App) => app.waitFor(() => !app.find<HTMLDialogElement>('#modal').open)

/** The bodies of the posts of one operation to s1. */
export function sent(host: PracticeHost, operation: string) {
  return host.requests.filter(({ call }) => call === `POST /sessions/s1/${operation}`).map(({ body }) => body)
}
