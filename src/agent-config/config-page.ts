import './agent-config.css'
import { html, nothing } from 'lit-html'
import { isBusy } from '../conversation/messages/conversation-rows'
import { listen } from '../runtime/news'
import { errorText, isAbort } from '../shell/errors'
import { leaveBy, managementPageViews, openPage, type Page } from '../shell/frame/dialog'
import type { IconName } from '../shell/frame/icons'
import { commandButton, failureBanner, iconButton } from '../shell/frame/parts'
import { atDesk } from '../shell/host'
import { route } from '../shell/route'
import { store } from '../shell/store'
import { api } from '../shell/transport'

/** A page about the configuration of one session of Claude Code. It ends when that session is left. */
export interface ConfigPage extends Page {
  readonly sid: string
  /** A job runs. Templates disable what must wait for it. */
  readonly loading: boolean
  /** The job is no reading of the page, which leaves alone what is typed meanwhile. */
  readonly writing: boolean
  /** The agent is at work, and its configuration must not change under it. */
  readonly busy: boolean
  /** The status line. */
  notice: string
  redraw(): void
  /** Makes a handler of a change to the page's own state: the page is drawn after it. */
  act<A extends unknown[]>(change: (...args: A) => unknown): (...args: A) => void
  /** Posts to this page's session. Rejects with the abort once the page is left. */
  ask<T>(operation: string, body?: object): Promise<T>
  /** Runs one job at a time: during one, another is ignored. A failure stands in the error line. */
  perform(job: Job): Promise<void>
  /** The same, unless the agent has begun to work since the buttons were drawn. */
  write(job: Job): Promise<void>
  /** The same for reading the page itself: a failure is a banner that offers to try again. */
  load(job: Job): Promise<void>
}

type Job = () => Promise<unknown>

export interface Toolbar {
  back?: { title: string; click(): void; label?: string; disabled?: boolean }
  caption?: unknown
  refresh?: { title: string; click(): void; spinning?: boolean; disabled?: boolean }
  actions?: { icon: IconName; title: string; click(): void; disabled?: boolean }[]
}

interface Layout {
  toolbar(): Toolbar
  content(): unknown
  /** What stands in for the page's list at the moment, such as an editor. The list keeps its scroll offset. */
  place?(): string
}

/**
 * Opens the page for the open session; nothing is drawn yet. Whoever comes from outside these pages sees to it
 * that this is a session of Claude Code: among them it stays one, since each ends with its session.
 */
export function openConfigPage(view: string, title: string, layout: Layout): ConfigPage {
  const sid = store.current!.id
  const dialog = openPage(view, title, { session: sid, asks: true })
  let running: 'reading' | 'writing' | undefined
  /** It counts in its place: above an editor that covers the list, the list's failure says nothing. */
  let failedRead: { message: string; job: Job; place: string } | undefined
  let shownPlace = ''
  let shownBusy = false
  const placeNow = () => layout.place?.() ?? ''

  async function run(kind: typeof running, job: Job, fail: (error: unknown) => void): Promise<void> {
    if (running || page.signal.aborted) return
    const takesBack = atDesk() ? 'button, input, textarea' : 'button, [type=checkbox]'
    const focused = document.activeElement?.closest<HTMLElement>(takesBack)
    const before = failedRead
    running = kind
    failedRead = undefined
    const markSaved = page.beginSave()
    page.clearError()
    page.redraw()
    const done = await job().then(
      () => true,
      error => void (isAbort(error) || fail(error)),
    )
    running = undefined
    if (done && kind === 'writing') markSaved()
    // A job that has failed, or has opened an editor, has read nothing of what is missing.
    if (before && (!done || before.place !== placeNow())) failedRead ??= before
    page.redraw()
    // A control loses the focus while it is disabled.
    if (document.activeElement === document.body) focused?.focus({ preventScroll: true })
  }

  const page: ConfigPage = {
    ...dialog,
    sid,
    notice: '',
    get loading() {
      return running !== undefined
    },
    get writing() {
      return running === 'writing'
    },
    get busy() {
      return isBusy(store.current?.status)
    },
    redraw() {
      if (page.signal.aborted) return
      const place = placeNow()
      const moved = place !== shownPlace
      const missing = failedRead?.place === place ? failedRead : undefined
      if (moved) page.moveTo(place, { top: place !== '' })
      shownPlace = place
      shownBusy = page.busy
      page.draw(html`
        ${toolbarView(page, layout.toolbar())}
        <p class="config-status" role="status">${page.notice || nothing}</p>
        ${missing ? failureBanner(missing.message, () => page.load(missing.job)) : nothing}
        ${layout.content()}`)
      if (moved && missing) void page.load(missing.job)
    },
    act:
      change =>
      (...args) => {
        change(...args)
        page.redraw()
      },
    async ask(operation, body) {
      page.signal.throwIfAborted()
      return page.reply(askSession(sid, operation, body))
    },
    perform: job => run('writing', job, page.fail),
    write: async job => (page.busy ? page.redraw() : page.perform(job)),
    load: job =>
      run('reading', job, error => (failedRead = { message: errorText(error), job, place: placeNow() })),
  }
  listen('header', page.signal, () => shownBusy && !page.busy && page.redraw())
  return page
}

/** Replies whose fields hold a person's own JSON: it is shown and saved again, nulls and all. */
const ownJson: Record<string, string[]> = {
  'hook-read': ['config'],
  'auto-rules': ['config', 'effective', 'defaults'],
  'mcp-config': ['config'],
  'mcp-native-config': ['config'],
}

/** For what must be heard also when its page has ended. */
export function askSession<T>(sid: string, operation: string, body: object = {}): Promise<T> {
  return api<T>(route`/sessions/${sid}/${operation}`, body, 'POST', ownJson[operation])
}

function toolbarView(page: ConfigPage, { back, caption, refresh, actions = [] }: Toolbar) {
  // A full page has an arrow in its head already, which closes it: this one must say where it leads.
  const worded = managementPageViews.has(page.view)
  const icon = 'arrow-left' as const
  const arrow = back && { ...back, click: () => leaveBy(back.click), icon, name: 'toolbar-back' }
  return html`<div class="toolbar config-toolbar">
    ${arrow && (worded ? commandButton({ ...arrow, text: arrow.title, small: true }) : iconButton(arrow))}
    <span class="cut">${caption}</span>
    ${refresh && iconButton({ icon: 'refresh-cw', spinning: page.loading, ...refresh })}
    ${actions.map(action => iconButton(action))}
  </div>`
}
