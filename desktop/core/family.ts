import type { AppInfo, Getters } from '../../src/shell/bridge'
import type { Connectors } from './connectors'
import type { Logins } from './logins'
import type { Platform } from './platform'
import type { ServerStore } from './server-store'
import type { CoreCalls, CoreCommands, ToPage } from './wire'

/** What all families of operations stand on. */
export interface Ground {
  platform: Platform
  app: App
  servers: ServerStore
  logins: Logins
  connectors: Connectors
  /** The pages that are open. */
  pages: ReadonlySet<Page>
  /** A getter has a new answer. The pages hear of it before any reply that follows. */
  changed(): void
}

/** The program that holds the core. */
export interface App {
  info: AppInfo
  openData(): void
  quit(): void
}

export interface Page {
  send(message: ToPage): void
  /** It has not taken all that it was sent. */
  behind(): boolean
}

export interface Caller {
  page: Page
  /** Aborts when the page has left, or has given the call up. */
  signal: AbortSignal
}

export type Answer<Operation extends (...args: never[]) => unknown> =
  ReturnType<Operation> | Promise<ReturnType<Operation>>

/** Operations that belong together. They check their arguments, and fail with a `Failure`. */
export interface Family {
  calls?: {
    [Name in keyof CoreCalls]?: (
      caller: Caller,
      ...args: Parameters<CoreCalls[Name]>
    ) => Answer<CoreCalls[Name]>
  }
  /** Frequent: they go one way, in order with the calls. */
  commands?: { [Name in keyof CoreCommands]?: (page: Page, ...args: Parameters<CoreCommands[Name]>) => void }
  /** Rare: the page stands still until it has the answer and the new copy. */
  blocking?: Partial<CoreCommands>
  /** Records, not their JSON text. A getter that takes an id gives a table of its answers. */
  getters?: Partial<Record<keyof Getters, () => unknown>>
  /** A page has come or gone. */
  pagesChanged?(): void
  /** The process ends. */
  close?(): void
}
