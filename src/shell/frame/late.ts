import { errorText, isAbort } from '../errors'
import { store } from '../store'
import { dialogChanges } from './dialog'
import { toast } from './notices'

interface LateOptions {
  /** A heavy library, or code that only some hosts need: it is fetched only when it is asked for. */
  onDemand?: boolean
  /** What to say when the site can't be reached. */
  unreached?: string
}

/** Code that is not in the first load. */
export interface LateModule<M> {
  /** Rejects with words for the user; the next call tries again. */
  load(): Promise<M>
  /** The module, once it has come. */
  loaded?: M
}

const pages = new Set<LateModule<unknown>>()

/** For code that nobody has tapped for, or that stands in for a part of a page. A tap goes through `lateDoor`. */
export function lateModule<M>(
  fetch: () => Promise<M>,
  { onDemand, unreached = '页面加载失败，请检查网络后重试' }: LateOptions = {},
): LateModule<M> {
  const late: LateModule<M> = {
    async load() {
      if (late.loaded) return late.loaded // whatever sheet another module has lost since
      try {
        const module = await fetch()
        await Promise.all([...lostSheets].map(fetchSheetAgain))
        return (late.loaded = module)
      } catch (cause) {
        throw new Error((await siteAnswers()) ? '这部分页面加载失败，请刷新页面后重试' : unreached, { cause })
      }
    },
  }
  if (!onDemand) pages.add(late)
  return late
}

/** Then only a new page helps: the site lacks the code since an update, or the browser won't ask for it again. */
function siteAnswers(): Promise<boolean> {
  const site = fetch(location.href, { method: 'HEAD', cache: 'no-store', signal: AbortSignal.timeout(4_000) })
  return site.then(
    () => true,
    () => false,
  )
}

type Opener<M, N extends keyof M> = M[N] extends (...args: infer A) => unknown
  ? (...args: A) => Promise<void>
  : never

let taps = 0
const whereabouts = () => [taps, dialogChanges(), store.appView, store.current?.id].join()

/**
 * A function that opens something whose code loads late: `lateDoor(() => import('./menu'), 'showMenu')`.
 * Code that can't be fetched is a notice; code that comes after the person has gone elsewhere opens nothing.
 * Once the code is there, the door opens within the tap.
 */
export function lateDoor<M, N extends keyof M>(fetch: () => Promise<M>, name: N, options?: LateOptions) {
  const late = lateModule(fetch, options)
  return (async (...args: unknown[]) => {
    taps++
    const askedAt = whereabouts()
    if (!late.loaded) {
      await late.load().catch(error => askedAt === whereabouts() && toast(errorText(error)))
    }
    if (!late.loaded || askedAt !== whereabouts()) return
    try {
      await (late.loaded[name] as (...args: unknown[]) => unknown)(...args)
    } catch (error) {
      if (!isAbort(error)) throw error
    }
  }) as Opener<M, N>
}

/** Fetches the late pages one by one while nothing else is to do, so that a menu opens offline. */
export async function fetchLatePages(): Promise<void> {
  for (const page of pages) {
    await new Promise(resolve => (globalThis.requestIdleCallback ?? setTimeout)(resolve))
    if (!navigator.onLine) await new Promise(resolve => addEventListener('online', resolve, { once: true }))
    if (!page.loaded) await page.load().catch(() => {}) // its door tries again, and tells
  }
  performance.mark('late pages fetched') // what a trace shows from here on is the person's doing
}

/** The build asks for a module's style sheet only once: without a second try the page would come bare. */
const lostSheets = new Set<HTMLLinkElement>()

function fetchSheetAgain(lost: HTMLLinkElement): Promise<void> {
  const link = lost.cloneNode() as HTMLLinkElement
  lostSheets.delete(lost)
  lost.replaceWith(link)
  return new Promise((resolve, reject) => {
    link.onload = () => (lostSheets.has(link) ? reject() : resolve())
    link.onerror = reject
  })
}

export function initLateModules(): void {
  const note = ({ type, target }: Event) => {
    if (!(target instanceof HTMLLinkElement) || target.rel !== 'stylesheet') return
    // A network that asks for consent gives its page in the sheet's place: it has loaded, and holds no rules.
    if (type === 'error' || !target.sheet?.cssRules.length) lostSheets.add(target)
  }
  document.head.addEventListener('error', note, true)
  document.head.addEventListener('load', note, true)
}
