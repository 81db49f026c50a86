import { onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import indexHtml from '../index.html?raw'
import { fillIcons } from '../src/shell/frame/icons'
import { browserRequests } from './browser-requests'
import { pairedToken } from './connector/system'
import type { PracticeHost } from './host'
import type { PracticeNative } from './native'
import { type Finger, liftAll, touch } from './touches'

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
}

/** The whole app in a frame of the test page. An error in it fails the test. */
export interface App {
  readonly window: Window & typeof globalThis
  readonly document: Document
  /** The first visible element of a selector, else the first one; throws where there is none. */
  find<T extends HTMLElement = HTMLElement>(selector: string): T
  /** The text that a reader sees. */
  text(selector?: string): string
  /**
   * Touches an element as a finger does, once it can be touched: a selector (`#send`, `.queue-top`), the visible
   * text or the label of a button, or the element itself.
   */
  tap(target: string | Element): Promise<void>
  /** Puts a finger on the middle of an element, to hold, to move and to lift. Two of them make a pinch. */
  press(target: string | Element): Promise<Finger>
  /** Replaces the text of a field. */
  type(selector: string, text: string): Promise<void>
  /** Writes into the composer and sends. */
  send(text: string): Promise<void>
  /** Waits until a condition gives something true, and returns it. */
  waitFor<T>(condition: () => T, what?: string): Promise<NonNullable<T>>
  /** Loads the page anew over the same storage, and opens a session if one is named. */
  reload(session?: string): Promise<void>
  close(): void
}

/** No condition of a test takes longer; only a wrong one does. */
const patience = 20_000

export async function openApp(host: PracticeHost, options: AppOptions = {}): Promise<App> {
  const { session, width = 390, height = 844, native, stored = {}, paired = true } = options
  const errors: unknown[] = []
  let frame = document.createElement('iframe')
  await liftAll()
  await page.viewport(width, height)
  await clearStorage()
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, JSON.stringify(value))
  if (paired) sessionStorage.setItem('token', pairedToken)

  const app: App = {
    get window() {
      return frame.contentWindow as Window & typeof globalThis
    },
    get document() {
      return frame.contentDocument!
    },
    find<T extends HTMLElement>(selector: string) {
      const element = look(selector)
      if (!element) throw new Error(`the page has no ${selector}`)
      return element as T
    },
    // biome-ignore lint/performance/useDomNodeTextContent: hidden text is not there for the reader
    text: (selector = 'body') => app.find(selector).innerText,
    async tap(target) {
      const finger = await app.press(target)
      await finger.lift()
    },
    async press(target) {
      const name = typeof target === 'string' ? target : target.outerHTML.slice(0, 80)
      let before: { x: number; y: number } | null = null
      // It must rest for a frame: what still moves would be missed.
      const point = await app.waitFor(() => {
        const last = before
        before = touchable(target)
        return before?.x === last?.x && before?.y === last?.y ? before : null
      }, `a touch on ${name}`)
      return touch(app.window, point.x, point.y)
    },
    async type(selector, text) {
      const field = await app.waitFor(() => writable(selector), `a field to write in: ${selector}`)
      field.focus()
      field.value = text
      field.dispatchEvent(
        new app.window.InputEvent('input', { bubbles: true, data: text, inputType: 'insertText' }),
      )
    },
    async send(text) {
      await app.type('#input', text)
      await app.tap('#send')
    },
    waitFor: (condition, what = String(condition)) => waitFor(condition, what, errors),
    async reload(session) {
      app.close()
      await load(session)
    },
    close() {
      frame.remove()
    },
  }

  function look(selector: string): HTMLElement | null {
    const found = [...app.document.querySelectorAll<HTMLElement>(selector)]
    return found.find(element => element.checkVisibility()) ?? found[0] ?? null
  }

  function writable(selector: string): HTMLInputElement | HTMLTextAreaElement | null {
    const field = look(selector)
    return field?.checkVisibility() && !field.matches(':disabled') ? (field as HTMLInputElement) : null
  }

  function byText(text: string): Element | undefined {
    const controls = app.document.querySelectorAll(
      'button, a, summary, label, select, [role=option], [role=menuitem]',
    )
    const visible = [...controls].filter(element => element.checkVisibility()).reverse() // an open dialog comes last
    const label = (element: Element) => element.ariaLabel ?? ''
    return (
      visible.find(element => element.textContent?.trim() === text || label(element) === text) ??
      visible.find(element => element.textContent?.includes(text))
    )
  }

  /** The middle of an element, once it is in view, enabled and not covered. */
  function touchable(target: string | Element): { x: number; y: number } | null {
    const isSelector = typeof target === 'string' && /^[#.[]|^[a-z]+[#.[:]/.test(target)
    const element = typeof target !== 'string' ? target : isSelector ? look(target) : byText(target)
    if (!element?.checkVisibility() || element.matches(':disabled')) return null
    element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' })
    const { left, top, width, height } = element.getBoundingClientRect()
    const point = { x: left + width / 2, y: top + height / 2 }
    const hit = app.document.elementFromPoint(point.x, point.y)
    return hit && (element.contains(hit) || hit.contains(element)) ? point : null
  }

  async function load(session?: string): Promise<void> {
    const before = host.requests.length
    const asked = (call: string) => host.requests.slice(before).some(request => request.call === call)
    if (session) {
      const handoff = { profileId: native?.profileId ?? 'legacy', sessionId: session, sidebar: false }
      sessionStorage.setItem('server-navigation', JSON.stringify(handoff))
    }
    frame = document.createElement('iframe')
    frame.style.cssText = `position:fixed;inset:0;width:${width}px;height:${height}px;border:0`
    document.body.append(frame)
    // Opening the document keeps the window, so that the page finds its surroundings when it begins.
    app.document.open()
    const { window } = app
    Object.assign(window, browserRequests(window, host), native && { Native: native.attach(window) })
    // The test runner's server writes it into every dynamic import.
    Object.assign(window, {
      __vitest_browser_runner__: { wrapDynamicImport: (load: () => unknown) => load() },
    })
    window.addEventListener('error', event => errors.push(event.error ?? event.message))
    window.addEventListener('unhandledrejection', event => errors.push(event.reason))
    app.document.addEventListener('securitypolicyviolation', event =>
      errors.push(new Error(`the page's policy forbids ${event.blockedURI} (${event.effectiveDirective})`)),
    )
    app.document.write(fillIcons(indexHtml).replaceAll('"./assets/', '"/assets/'))
    app.document.close()

    const trouble = () => look('#connection')?.checkVisibility()
    if (session) {
      const history = `GET /sessions/${session}/history`
      const opened = () =>
        asked(`GET /sessions/${session}/events`) || (host.holds(history) && asked(history)) || trouble()
      await app.waitFor(opened, `the session ${session}`)
    } else if (paired) await app.waitFor(() => asked('GET /sessions') || trouble(), 'the lists')
  }

  onTestFinished(() => {
    app.close()
    if (errors.length) throw errors[0]
  })
  await load(session)
  return app
}

async function waitFor<T>(condition: () => T, what: string, errors: unknown[]): Promise<NonNullable<T>> {
  const end = performance.now() + patience
  for (;;) {
    if (errors.length) throw errors[0]
    const result = condition()
    if (result) return result
    if (performance.now() > end) throw new Error(`waited in vain for ${what}`)
    await new Promise(requestAnimationFrame)
  }
}

async function clearStorage(): Promise<void> {
  localStorage.clear()
  sessionStorage.clear()
  await new Promise<void>((resolve, reject) => {
    const request = indexedDB.deleteDatabase('vantle-history')
    request.onsuccess = () => resolve()
    request.onerror = () => reject(request.error)
    request.onblocked = () => reject(new Error('another app is still open: close it first'))
  })
}
