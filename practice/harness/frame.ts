import { onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import type { PageFunctions } from '../../src/shell/bridge'
import { fillIcons } from '../../src/shell/frame/icons'
import { look, MissingElement, touchable, writable } from './targets'
import { doubleTapAt, type Finger, liftAll, tapAt, touch, wouldDouble } from './touches'

export type PageWindow = Window & typeof globalThis & PageFunctions

export interface FrameOptions {
  /** The page's source, as `import … from '../index.html?raw'` gives it. */
  html: string
  /** The address that the page believes it has. */
  path?: string
  width?: number
  height?: number
  /** Gives each new window what the page finds around it (`fetch`, `Native`), before its first script. */
  surround(window: PageWindow): void
}

/** A page in a frame of the test page, used as a person uses it. An error in it fails the test. */
export interface Frame {
  readonly window: PageWindow
  readonly document: Document
  /** How often the page has been loaded: it may load itself anew. */
  readonly loads: number
  /** The first visible element of a selector, else the first one; throws where there is none. */
  find<T extends HTMLElement = HTMLElement>(selector: string): T
  /** The text that a reader sees. */
  text(selector?: string): string
  /**
   * Touches an element as a finger does, once it can be touched: a selector (`#send`, `.queue-top`), the visible
   * text or the label of a button, or the element itself. The page has had its click afterwards.
   */
  tap(target: string | Element): Promise<void>
  /** Taps twice in one place, whatever has come to stand there meanwhile. */
  doubleTap(target: string | Element): Promise<void>
  /** Puts a finger on the middle of an element, to hold, to move and to lift. Two of them make a pinch. */
  press(target: string | Element): Promise<Finger>
  /** Replaces the text of a field. */
  type(selector: string, text: string): Promise<void>
  /** Takes an entry of a choice list: the list by its id (`#scope`) or its label, the entry by its first words. */
  choose(list: string, words: string): Promise<void>
  /** Writes into the composer and sends. */
  send(text: string): Promise<void>
  /** Waits until a condition gives something true, and returns it. An element that it misses may yet come. */
  waitFor<T>(condition: () => T, what?: string): Promise<NonNullable<T>>
  /** Waits until a reader sees a text. */
  sees(text: string, selector?: string): Promise<void>
  /** Waits for the code that the page is fetching at this moment. */
  imported(): Promise<void>
  /** Loads the page anew over the same storage. */
  reload(): Promise<void>
  close(): void
}

/** No condition of a test takes longer, however busy the machine is; only a wrong one does. */
const patience = 40_000
/** While code is on its way: for the first story of a worker, Vite has to prepare all of it. */
const codePatience = 100_000

/** The places of the running test's frames, from left to right. */
const places: { width: number; height: number }[] = []

/** Waits for the end of a frame: the page in its `iframe` has its turn after this one, and may move things in it. */
const frameEnd = () => new Promise(done => requestAnimationFrame(() => setTimeout(done)))

/** Opens a page to the right of those that the test has opened before, and waits until its scripts have run. */
export async function openFrame(options: FrameOptions): Promise<Frame> {
  const { html, path, width = 390, height = 844, surround } = options
  const left = await takePlace(width, height)
  const errors: unknown[] = []
  const imports = new Set<Promise<unknown>>()
  let element = document.createElement('iframe')
  let loads = 0
  let loading = false

  const frame: Frame = {
    get window() {
      return element.contentWindow as PageWindow
    },
    get document() {
      return element.contentDocument!
    },
    get loads() {
      return loads
    },
    find<T extends HTMLElement>(selector: string) {
      const found = look(frame.document, selector)
      if (!found) throw new MissingElement(`the page has no ${selector}`)
      return found as T
    },
    // biome-ignore lint/performance/useDomNodeTextContent: hidden text is not there for the reader
    text: (selector = 'body') => frame.find(selector).innerText,
    async tap(target) {
      const { x, y } = await restingPoint(target)
      await tapAt(frame.window, x, y)
    },
    async doubleTap(target) {
      const { x, y } = await restingPoint(target)
      await doubleTapAt(frame.window, x, y)
    },
    async press(target) {
      const { x, y } = await restingPoint(target)
      return touch(frame.window, x, y)
    },
    async type(selector, text) {
      const field = await frame.waitFor(() => writable(frame.document, selector), `the field ${selector}`)
      field.focus()
      field.value = text
      field.dispatchEvent(
        new frame.window.InputEvent('input', { bubbles: true, data: text, inputType: 'insertText' }),
      )
    },
    async choose(list, words) {
      const byId = list.startsWith('#')
      await frame.tap(byId ? `${list} + .select-trigger` : `.select-trigger[aria-label^="${list}："]`)
      const entries = () => [...frame.document.querySelectorAll('#option-picker[open] .option-choice')]
      await frame.tap(
        await frame.waitFor(() => entries().find(entry => entry.textContent.startsWith(words)), words),
      )
    },
    async send(text) {
      await frame.type('#input', text)
      await frame.tap('#send')
    },
    async waitFor(condition, what = String(condition)) {
      const end = performance.now() + (loading || imports.size ? codePatience : patience)
      for (;;) {
        if (errors.length) throw errors[0]
        let obstacle = loading ? 'the page is still loading' : ''
        try {
          const result = !loading && condition()
          if (result) return result
        } catch (error) {
          if (!(error instanceof MissingElement)) throw error
          obstacle = error.message
        }
        if (performance.now() > end) {
          throw new Error([`waited in vain for ${what}`, obstacle, shown()].filter(Boolean).join('\n'))
        }
        await frameEnd()
      }
    },
    async sees(text, selector = 'body') {
      await frame.waitFor(() => frame.text(selector).includes(text), `"${text}" in ${selector}`)
    },
    async imported() {
      const awaited = [...imports]
      await frame.waitFor(() => !awaited.some(module => imports.has(module)), 'code that loads late')
    },
    async reload() {
      load()
      await frame.waitFor(() => true, 'the page')
    },
    close() {
      element.remove()
    },
  }

  /** The middle of a target that has rested for a frame: what still moves would be missed. */
  function restingPoint(target: string | Element): Promise<{ x: number; y: number }> {
    let last: { x: number; y: number; time: unknown } | undefined
    return frame.waitFor(
      () => {
        const before = last
        last = undefined
        last = { ...touchable(frame.document, target), time: frame.document.timeline.currentTime }
        if (last.x !== before?.x || last.y !== before.y) throw new MissingElement('it keeps moving')
        // On a busy machine two looks can see the same instant of a slide.
        if (last.time === before.time) throw new MissingElement('no time has passed')
        if (wouldDouble(frame.window, last.x, last.y)) throw new MissingElement('it would be a double tap')
        return last
      },
      `a touch on ${typeof target === 'string' ? target : target.outerHTML.slice(0, 80)}`,
    )
  }

  /** What a person would see, for the message of a failure. */
  function shown(): string {
    if (!frame.document?.body) return ''
    const text = frame.text(frame.document.querySelector('dialog[open]') ? 'dialog[open]' : 'body')
    const line = text.replace(/\s*\n\s*/g, ' | ')
    return `The page shows: ${line.length > 900 ? `${line.slice(0, 300)} … ${line.slice(-600)}` : line}`
  }

  /** The test runner's server wraps every dynamic import into this. */
  function wrapDynamicImport(fetchModule: () => Promise<unknown>): Promise<unknown> {
    const module = fetchModule()
    const done = () => imports.delete(module)
    imports.add(module)
    module.then(done, done)
    return module
  }

  function load(): void {
    element.remove()
    imports.clear()
    loading = true
    const own = document.createElement('iframe')
    element = own
    own.style.cssText = `position:fixed;top:0;left:${left}px;width:${width}px;height:${height}px;border:0`
    document.body.append(own)
    // Opening the document keeps the window, so that the page finds its surroundings when it begins.
    frame.document.open()
    const { window } = frame
    if (path) window.history.replaceState(null, '', path)
    Object.assign(window, { __vitest_browser_runner__: { wrapDynamicImport } })
    surround(window)
    window.addEventListener('error', event => errors.push(event.error ?? event.message))
    window.addEventListener('unhandledrejection', event => errors.push(event.reason))
    frame.document.addEventListener('securitypolicyviolation', event =>
      errors.push(new Error(`the page's policy forbids ${event.blockedURI} (${event.effectiveDirective})`)),
    )
    window.addEventListener('DOMContentLoaded', () => {
      loading = false
      loads++
    })
    // A page that leaves while its frame stays has loaded itself anew. The browser can't: it was written.
    window.addEventListener('pagehide', () => {
      loading = true
      setTimeout(() => {
        if (own.isConnected) load()
        else if (own === element) loading = false // it has been closed
      })
    })
    frame.document.write(fillIcons(html).replace(/"\.{1,2}\/assets\//g, '"/assets/'))
    frame.document.close()
  }

  onTestFinished(async () => {
    // The browser reports an error that nobody has caught only after the task that it came from.
    await frameEnd()
    frame.close()
    places.length = 0
    if (errors.length) throw errors[0]
  })
  await frame.reload()
  return frame
}

/** Widens the test page by one more frame, and gives that frame's left edge. */
async function takePlace(width: number, height: number): Promise<number> {
  if (!document.querySelector('iframe')) places.length = 0 // the test has closed them all
  const left = places.reduce((sum, place) => sum + place.width, 0)
  places.push({ width, height })
  await liftAll()
  await page.viewport(left + width, Math.max(...places.map(place => place.height)))
  return left
}
