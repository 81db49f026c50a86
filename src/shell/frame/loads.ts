import { html, nothing } from 'lit-html'
import { errorText, isAbort } from '../errors'
import { isAppForeground } from '../host'
import { onReachChange } from '../sync/reach'
import { failureBanner, loadingSheets } from './parts'

/** What a page has read, and how the reading goes. */
export interface Load<T> {
  /** The last good answer. It stays through later reads and their failures. */
  readonly value: T | undefined
  /** Why the last read failed; else empty. */
  readonly error: string
  /** Somebody waits for a read. */
  readonly loading: boolean
  /** Reads, for a person who waits. Never rejects, and the answers of earlier reads no longer count. */
  reload(): Promise<void>
  /** The same in the background: nothing shows until the answer is there. */
  refresh(): Promise<void>
  /** Takes what a change has brought. A read on its way is older, and is dropped. */
  set(value: T): void
  /** The content; before it `waiting`, and above it what went wrong, with a way to try again. */
  view(content: (value: T) => unknown, waiting?: unknown): unknown
}

/** Load, show, fail, try again. Nothing is read before `reload` or `refresh`, nothing drawn after the abort. */
export function pageLoad<T>(signal: AbortSignal, read: () => Promise<T>, draw: () => void): Load<T> {
  let latest = 0

  function settle(outcome: { value: T } | { error: string }): void {
    Object.assign(load, { error: '', loading: false }, outcome)
    if (!signal.aborted) draw()
  }

  const load = {
    value: undefined as T | undefined,
    error: '',
    loading: false,
    reload() {
      Object.assign(load, { error: '', loading: true })
      if (!signal.aborted) draw()
      return load.refresh()
    },
    async refresh() {
      if (signal.aborted) return
      const number = ++latest
      const outcome = await read().then(
        value => ({ value }),
        error => ({ error: isAbort(error) ? '' : errorText(error) }),
      )
      if (number === latest && !signal.aborted) settle(outcome)
    },
    set(value: T) {
      latest++
      settle({ value })
    },
    view(content: (value: T) => unknown, waiting: unknown = loadingSheets()) {
      const { value, error } = load
      const shown = value !== undefined ? content(value) : error ? nothing : waiting
      return html`${failureBanner(error, load.reload)}${shown}`
    },
  }
  // For a page that tells of the failure in its own way: a banner has asked again already.
  onReachChange(reached => reached && load.error && load.refresh(), signal)
  return load
}

interface Repetition {
  /** Milliseconds from the end of one load to the next. Asked each time; without a number only a push loads. */
  every: number | (() => number | undefined)
  /** While this holds, nothing is loaded. By default: the app is not in front. */
  background?: () => boolean
}

/**
 * Loads at once and then again and again, until the signal aborts. It rests in the background and loads on the
 * return. The function that it gives pulls the next load forward; during a load that means one more.
 * `load` shows its own failures.
 */
export function repeatLoad(
  signal: AbortSignal,
  load: () => unknown,
  { every, background = () => !isAppForeground() }: Repetition,
): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let running = false
  let again = false

  async function run(): Promise<void> {
    clearTimeout(timer)
    again = running
    if (running || signal.aborted) return
    running = true
    try {
      if (!background()) await load()
    } finally {
      running = false
      const wait = again ? 0 : typeof every === 'number' ? every : every()
      if (wait !== undefined && !signal.aborted) timer = setTimeout(run, wait)
    }
  }

  for (const event of ['visibilitychange', 'appforegroundchange']) {
    document.addEventListener(event, () => background() || run(), { signal })
  }
  signal.addEventListener('abort', () => clearTimeout(timer))
  void run()
  return () => void run()
}

/** Joins a further page to a list: a row keeps its first place and takes its newest record. */
export function mergeById<T extends { id: unknown }>(held: T[], more: T[], cap = Infinity): T[] {
  return [...new Map([...held, ...more].map(row => [row.id, row])).values()].slice(0, cap)
}
