/*
 * Checks the paired server and draws the result, and also ends the pairing. Every state of the
 * page is a `Check` that `renderServerPage` draws whole into `server-content`. Checks start when
 * the page opens, from its button and when the server's reach changes; a shared counter lets only
 * the newest one draw. Unpairing clears the state in memory and in storage first, then raises the
 * counter and draws the unpaired state.
 */
import { html, nothing, render } from 'lit-html'
import { clockTime } from './dates'
import { errorText } from './errors'
import { closeModal } from './frame/dialog'
import { $ } from './frame/elements'
import { icon } from './frame/icons'
import { connection } from './frame/notices'
import { commandButton } from './frame/parts'
import { setView } from './frame/views'
import { hooks } from './hooks'
import { bridgeSettings, writeTabText } from './host'
import { store } from './store'
import { clearCache } from './sync/cache'
import { unlessDead } from './sync/dead-request'
import { noteReach, onReachChange } from './sync/reach'
import { forgetWaiting } from './sync/sending/outbox-storage'
import { closeSession } from './sync/sessions'
import { byteSize } from './text'
import { api, failureStatus } from './transport'

interface SystemStatus {
  version: string
  uptimeSeconds: number
  storage?: { freeBytes: number; totalBytes: number }
  sessions?: { running?: number }
  pendingRequests?: number
  queuedMessages?: number
}

/**
 * `state` decides which other fields exist, so a latency can be read only from a finished check
 * and a message only from a failed one.
 */
type Check =
  | { state: 'unpaired' }
  | { state: 'checking' }
  | { state: 'done'; status: SystemStatus; latency: number; time: string }
  | { state: 'failed'; message: string; tokenUnknown: boolean }

/**
 * The number of the newest check. If check 4 starts while 3 is under way, 3 finds another number
 * when it ends and draws nothing.
 */
let serverCheck = 0
let watching = false

/** Leads to the list of servers, or in a browser to the page below. */
export function openServerPage(): void {
  void hooks.serverSettings?.()
}

/** The page of the one server that this page is paired with. */
export async function serverSettings(): Promise<void> {
  if (!store.paired) {
    hooks.pairing?.()
    return
  }
  closeModal()
  setView('server')
  // Registered once, however often the page is opened. The listener outlives the visit, so it
  // tests the view and the pairing itself each time.
  if (!watching) onReachChange(() => store.appView === 'server' && store.paired && checkQuietly())
  watching = true
  await checkServer()
}

/** Checks the connector. Only the latest check may show what it found. */
export async function checkServer(): Promise<void> {
  // Only a check that was asked for shows the progress state; one started by a change of reach
  // leaves the last result standing until it has a new one.
  if (store.appView === 'server') renderServerPage({ state: 'checking' })
  await checkQuietly()
}

async function checkQuietly(): Promise<void> {
  const number = ++serverCheck
  const started = performance.now()
  const show = (check: Check) => {
    // The view is tested again here, because the user may have left the page while the request
    // ran.
    if (number === serverCheck && store.appView === 'server') renderServerPage(check)
  }
  try {
    const status = await unlessDead(api<SystemStatus>('/system/status'))
    // Covers the whole call as the page sees it, not the network alone.
    const latency = Math.round(performance.now() - started)
    show({ state: 'done', status, latency, time: clockTime(Date.now()) })
  } catch (error) {
    // A 401 means that the server answered but doesn't accept the token, so the page offers to
    // pair again; other failures show only their message.
    show({ state: 'failed', message: errorText(error), tokenUnknown: failureStatus(error) === 401 })
    // Without a status no HTTP answer came, so the server counts as out of reach. An error status
    // proves the opposite and is not reported.
    if (!failureStatus(error)) noteReach(false)
  }
}

function renderServerPage(check: Check): void {
  // In the native app the page's own origin is not the server's address, so it comes from the
  // settings; in a browser the server is where the page came from.
  const address = globalThis.Native ? (bridgeSettings().server ?? '') : location.origin
  const { state } = check
  const lost = state === 'unpaired' || (state === 'failed' && check.tokenUnknown)
  render(
    html`<section class="section">
      <header><h2>我的服务器</h2></header>
      <div class="sheet own-server">
        <label class="field">连接地址<input class="mono" disabled .value=${address}></label>
        <div id="server-diagnostics" aria-live="polite">${checkView(check)}</div>
        ${lost ? pairAgainButton() : nothing}
        <div class="own-server-actions" ?hidden=${state === 'unpaired'}>
          <button id="refresh" class="command" type="button" ?disabled=${state === 'checking'} @click=${checkServer}>${icon('refresh-cw')}检测连接</button>
          <button id="logout" class="command danger" type="button" @click=${unpair}>${icon('log-out')}断开配对</button>
        </div>
      </div>
    </section>`,
    $('server-content'),
  )
}

/** Unlike unpairing, it leaves the unsent messages where they are. */
function pairAgainButton() {
  const click = () => hooks.pairing?.()
  return commandButton({ id: 'pair-again', text: '重新配对', icon: 'link', primary: true, click })
}

function checkView(result: Check) {
  if (result.state === 'unpaired') return html`<p class="note">已断开配对</p>`
  if (result.state === 'checking') return html`<p class="note">${icon('loader-circle', 'spin')}检测中</p>`
  if (result.state === 'failed') return html`<p class="form-error">连接检测失败：${result.message}</p>`
  const { status, latency, time } = result
  // Hours are not folded into days: 93,784 seconds give 26 hours, and the remaining 184 seconds
  // give 3 minutes.
  const hours = Math.floor(status.uptimeSeconds / 3_600)
  const minutes = Math.floor((status.uptimeSeconds % 3_600) / 60)
  const { freeBytes, totalBytes } = status.storage ?? {}
  // Counts that the server leaves out read as 0, so two pending requests alone show as "0 / 2 /
  // 0".
  const tasks = [status.sessions?.running ?? 0, status.pendingRequests ?? 0, status.queuedMessages ?? 0]
  const rows: [string, unknown, string?][] = [
    ['连接', `正常 · ${latency} ms`, 'ok'],
    ['连接器版本', status.version],
    ['运行时间', `${hours}小时 ${minutes}分`],
    ['数据盘可用', `${byteSize(freeBytes)} / ${byteSize(totalBytes)}`],
    ['执行中 / 待确认 / 排队', tasks.join(' / ')],
    ['检测时间', time],
  ]
  return html`<dl class="diagnostics">${rows.map(
    ([term, value, name]) => html`<div><dt>${term}</dt><dd class=${name ?? nothing}>${value}</dd></div>`,
  )}</dl>`
}

/** Forgets the server and all that the device keeps of conversations. */
function unpair(): void {
  globalThis.Native?.logout?.()
  writeTabText('token', null)
  // From here on the listener for changes of reach starts no check, even with the page in view.
  store.paired = false
  connection('', { view: 'home' })
  for (const map of [store.outboxes, store.drafts, store.queueEdits, store.queueEditRevisions]) map.clear()
  for (const notes of [store.questionDrafts, store.elicitationDrafts, store.responding]) notes.clear()
  forgetWaiting()
  closeSession()
  void clearCache() // leaving a conversation saves it
  // Answering true for every key names all stored drafts as gone, also those that another tab has
  // written; clearing the map above empties only this page's copy.
  hooks.storeDrafts?.(() => true)
  closeModal()
  serverCheck++ // one that is under way still speaks of the former pairing
  // Drawn directly, since `show` belongs to a running check and would also ask for the server
  // view.
  renderServerPage({ state: 'unpaired' })
  hooks.pairing?.()
}
