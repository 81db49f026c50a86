import indexHtml from '../index.html?raw'
import type { store } from '../src/shell/store'
import { browserRequests } from './browser-requests'
import { pairedToken } from './connector/system'
import { writesHaveEnded } from './device'
import { type Frame, openFrame, type PageWindow } from './harness/frame'
import type { PracticeHost } from './host'
import type { PracticeNative } from './native'

export interface AppOptions {
  /** The session that is open when the app is ready. */
  session?: string
  width?: number
  height?: number
  /** The app runs in the phone's native part, not in a browser. */
  native?: PracticeNative
  /** Preferences that the device has kept, as JSON. */
  stored?: Record<string, unknown>
  /** False: nobody has entered the pairing code yet. */
  paired?: boolean
  /** Changes each new window before its first script. */
  prepare?(window: PageWindow): void
}

/** The whole app in a frame of the test page. */
export interface App extends Frame {
  /** Loads the page anew over the same storage, and opens a session if one is named. */
  reload(session?: string): Promise<void>
  /** Does something after which the app loads itself anew, and waits until it has started again. */
  restartsAfter(action: () => unknown): Promise<void>
  /** Another tab over the same storage, with a session open if one is named. */
  openTab(session?: string): Promise<Frame>
}

const html = `${indexHtml}<script type="module" src="/practice/harness/probe.ts"></script>`

/** Opens the app on an empty device. Its start has ended then, has failed, or waits for a reply that is held. */
export async function openApp(host: PracticeHost, options: AppOptions = {}): Promise<App> {
  const { session, width, height, native, stored = {}, paired = true, prepare } = options
  let earlierRequests = 0
  /** After a switch the page starts with another server. */
  let active = host
  await clearStorage()
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, JSON.stringify(value))
  if (paired) sessionStorage.setItem('token', pairedToken)
  beginWith(session)

  const addHosts = (window: PageWindow) =>
    Object.assign(window, browserRequests(window, host), native && { Native: native.attach(window) })

  const frame = await openFrame({
    html,
    width,
    height,
    surround(window) {
      prepare?.(window)
      active = native?.activeHost ?? host
      earlierRequests = active.requests.length
      addHosts(window)
    },
  })

  function beginWith(sessionId?: string): void {
    if (!sessionId) return
    const handoff = { profileId: native?.profileId ?? 'legacy', sessionId, sidebar: false }
    sessionStorage.setItem('server-navigation', JSON.stringify(handoff))
  }

  function startHasEnded(): boolean {
    const { probedStore: state } = frame.window as unknown as { probedStore?: typeof store }
    if (!state) throw new Error("the app's code could not be loaded")
    const calls = active.requests.slice(earlierRequests).map(({ call }) => call)
    if (calls.some(call => /^GET \/(projects|sessions)/.test(call) && active.holds(call))) return true
    if (!state.paired || state.navigationFailure || frame.find('#connection').checkVisibility()) return true
    const open = state.appView === 'chat' && state.current
    return state.navigationReady && (!open || calls.includes(`GET /sessions/${open.id}/events`))
  }

  async function started(): Promise<void> {
    await frame.waitFor(startHasEnded, 'the end of the start')
    await frame.imported()
  }

  await started()
  return Object.assign(Object.create(frame) as Frame, {
    async reload(session?: string) {
      await writesHaveEnded()
      frame.close()
      beginWith(session)
      await frame.reload()
      await started()
    },
    async restartsAfter(action: () => unknown) {
      const { loads } = frame
      await action()
      await frame.waitFor(() => frame.loads > loads, 'the app to load itself anew')
      await started()
    },
    async openTab(session?: string) {
      beginWith(session)
      const tab = await openFrame({ html: indexHtml, width, height, surround: addHosts })
      await tab.waitFor(() => !sessionStorage.getItem('server-navigation'), 'the end of the start')
      return tab
    },
  })
}

export async function clearStorage(): Promise<void> {
  if (document.querySelector('iframe')) throw new Error('another page is still open: close it first')
  localStorage.clear()
  sessionStorage.clear()
  // A page that has just been closed may hold the database a moment longer: the deletion waits for it.
  await new Promise((resolve, reject) => {
    const request = indexedDB.deleteDatabase('vantle-history')
    request.onsuccess = resolve
    request.onerror = () => reject(request.error)
  })
}
