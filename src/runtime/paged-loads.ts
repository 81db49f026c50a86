import { errorText } from '../shell/errors'
import { repeatLoad } from '../shell/frame/loads'

/** The newest page as it comes by itself, the next older one, or the newest in place of all that is held. */
export type PageKind = 'newest' | 'older' | 'reset'

interface PagedList {
  /** Reads a page and takes it in. */
  load(kind: PageKind): Promise<void>
  draw(toEnd: boolean): void
  /** When the newest page is read again by itself, in ms after the last time. */
  every?(): number | undefined
}

/** The loads of a list that is read upwards from its end. They run one after the other, and none is lost. */
export function pagedLoads(signal: AbortSignal, { load, draw, every = () => undefined }: PagedList) {
  let last = Promise.resolve()
  let waiting = 0
  let resetWanted = true
  let failed: PageKind | undefined

  async function run(kind: PageKind): Promise<void> {
    if (signal.aborted) return
    // What comes by itself doesn't bring the older page that the reader still waits for.
    const settles = kind !== 'newest' || failed !== 'older'
    loads.running = kind
    if (settles) loads.error = ''
    draw(false)
    try {
      await load(kind)
      if (settles) failed = undefined
    } catch (error) {
      loads.error = errorText(error)
      failed = kind
    }
    loads.running = undefined
    waiting--
    if (!signal.aborted) draw(kind === 'reset' && !failed)
  }

  function enqueue(kind: PageKind): Promise<void> {
    waiting++
    last = last.then(() => run(kind))
    return last
  }

  function loadNewest(): Promise<void> {
    const kind = resetWanted ? 'reset' : 'newest'
    resetWanted = false
    return enqueue(kind)
  }

  const loads = {
    running: undefined as PageKind | undefined,
    /** Why the last load has failed; else empty. */
    error: '',
    /** Reads the newest page now, and whenever the app returns to the front. */
    start() {
      loads.newest = repeatLoad(signal, loadNewest, { every })
    },
    newest() {},
    reset() {
      resetWanted = true
      loads.newest()
    },
    /** May be called on every scroll: it does nothing while another load is under way. */
    older() {
      if (!waiting) void enqueue('older')
    },
    retry: () => (failed === 'older' ? void enqueue('older') : loads[failed ?? 'newest']()),
  }
  return loads
}
