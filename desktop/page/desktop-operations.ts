import type { Getters } from '../../src/shell/bridge'
import type { Link } from './link'
import { notifications } from './notifications'
import { extended, type Operations, type PageFamily } from './operations'
import { terminalOutput } from './terminal-output'
import { transfers } from './transfers'

const browser: PageFamily = ({ page }) => ({
  direct: {
    openBrowser(url) {
      if (/^https?:\/\//i.test(url)) page.open(url, '_blank', 'noopener,noreferrer')
    },
  },
})

const families = [browser, notifications, terminalOutput, transfers]

/** What the page half asks of the core for itself. */
const inner = ['importKey', 'followOutput', 'redrawScreen', 'outputAfter', 'focusChanged', 'hiddenChanged']

/** All that the desktop can do: what the core offers, and what only a page can. */
export function desktopOperations(link: Link): Operations {
  const table = (names: string[], operation: (name: never) => unknown) =>
    Object.fromEntries(
      names.filter(name => !inner.includes(name)).map(name => [name, operation(name as never)]),
    )
  const { calls, commands, blocking } = link.offers
  const ofCore = {
    calls: table(
      calls,
      name =>
        (id: string, ...args: never) =>
          link.call(id, name, ...args),
    ),
    direct: {
      ...table(Object.keys(link.getters), name => (id?: string) => read(link, name, id)),
      ...table(
        commands,
        name =>
          (...args: never) =>
            link.command(name, ...args),
      ),
      ...table(
        blocking,
        name =>
          (...args: never) =>
            link.block(name, ...args),
      ),
    },
  }
  return extended(link, ofCore, families)
}

/** Records cross the bridge as JSON text. */
function read(link: Link, getter: keyof Getters, id?: string): unknown {
  const answer = link.getters[getter]
  if (id !== undefined) return JSON.stringify((answer as Record<string, unknown>)[id] ?? {})
  return typeof answer === 'object' ? JSON.stringify(answer) : answer
}
