import type { ConnectorOptions } from '../connector/connector'
import { startHost } from '../host'
import { type AppOptions, openApp } from '../open-app'

/** A host whose session "s1" has one answer: a link to each of these. */
export function hostWithLinks(hrefs: string[], options: ConnectorOptions = {}) {
  const text = hrefs.map(href => `[${href}](${href})`).join('\n\n')
  return startHost({ sessions: [{ id: 's1', items: [{ text }] }], ...options })
}

/** The app in that session. */
export async function openLinks(hrefs: string[], options: AppOptions = {}) {
  const host = hostWithLinks(hrefs)
  return { host, app: await openApp(host, { session: 's1', ...options }) }
}

/** Notes the workers that a page starts from now on, and whether it has ended them. */
export function watchWorkers(page: Window & typeof globalThis) {
  const workers: (Worker & { ended: boolean })[] = []
  page.Worker = class extends page.Worker {
    ended = false
    constructor(...args: ConstructorParameters<typeof Worker>) {
      super(...args)
      workers.push(this)
    }
    override terminate(): void {
      this.ended = true
      super.terminate()
    }
  }
  return workers
}
