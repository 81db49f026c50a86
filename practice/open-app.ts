import type { PracticeHost } from './host'
import type { PracticeNative } from './native'

export interface AppOptions {
  /** The session that is open when the app is ready. */
  session?: string
  width?: number
  height?: number
  /** The app runs in the phone's native part, not in a browser. */
  native?: PracticeNative
  /** Start over what an earlier app of this test has left on the device. */
  keepStorage?: boolean
}

/** The whole app in a frame of the test page. */
export interface App {
  readonly window: Window & typeof globalThis
  readonly document: Document
  /** The first visible element of a selector, else the first one; throws where there is none. */
  find<T extends HTMLElement = HTMLElement>(selector: string): T
  /** The text that a reader sees. */
  text(selector?: string): string
  /** Touches an element as a finger does: a selector (`#send`, `.queue-top`), its visible text, or itself. */
  tap(target: string | Element): Promise<void>
  type(selector: string, text: string): Promise<void>
  /** Writes into the composer and sends. */
  send(text: string): Promise<void>
  waitFor<T>(condition: () => T, what?: string): Promise<NonNullable<T>>
  /** Loads the page anew over the same storage. */
  reload(): Promise<void>
  close(): void
}

export async function openApp(_host: PracticeHost, _options: AppOptions = {}): Promise<App> {
  throw new Error('not built yet')
}
