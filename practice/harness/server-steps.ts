import { startHost } from '../host'
import { type NativeOptions, practiceNative } from '../native'
import { type App, type AppOptions, openApp } from '../open-app'

/** From the home page of a single server to the dialog that names a new session. */
export async function beginSession(app: App, agent: string, project: string): Promise<void> {
  await app.tap('#home-new')
  await app.choose('#home-session-agent', agent)
  await app.tap('#home-session-next')
  await app.choose('#home-session-project', project)
  await app.tap('#home-project-next')
}

/** The app on a phone with these servers, in the server view, once all have been probed. */
export async function openServers(options: NativeOptions = {}, appOptions: AppOptions = {}) {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const native = practiceNative(host, options)
  const app = await openApp(host, { native, ...appOptions })
  await app.tap('#nav-server')
  await probesHaveEnded(app)
  return { host, native, app }
}

export async function probesHaveEnded(app: App): Promise<void> {
  await app.waitFor(
    () => app.find('.server-card') && app.find('#server-refresh:enabled'),
    'the end of the probes',
  )
}

export const cardOf = (id: string) => `.server-card[data-id="${id}"]`

export async function chooseFromMenu(app: App, id: string, entry: string): Promise<void> {
  await app.tap(`${cardOf(id)} .server-menu`)
  await app.tap(entry)
}

/** From the list into a server's workspace, and on from there. */
export async function openWorkspace(app: App, id: string, ...targets: string[]): Promise<void> {
  await tapThrough(app, `${cardOf(id)} .server-card-main`, ...targets)
}

/** Taps one after the other, each when the run that the former has begun has ended. */
export async function tapThrough(app: App, ...targets: string[]): Promise<void> {
  for (const target of targets) {
    await app.tap(target)
    await runHasEnded(app)
  }
}

export async function runHasEnded(app: App): Promise<void> {
  const working = () => app.document.querySelector('.setup-busy, #server-content > .loading-state')
  await app.waitFor(() => !working(), 'the end of the run')
}
