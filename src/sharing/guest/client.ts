import { errorText, isAbort } from '../../shell/errors'
import type { ShareContext } from '../../shell/types'
import type { GuestRights, ShareLogin, ShareRole } from '../records'
import { app } from './app-functions'
import { createHeartbeat } from './heartbeat'
import { forgetLogin, isLogin, keepLogin, readLogin } from './kept-login'
import { cancelled, createRequests, type ShareError } from './request'

/** What the login form and the toolbar show. */
export interface SharedShellState extends GuestRights {
  /** Logged in, with the conversation's history. */
  ready: boolean
  /** A kept login is being completed, and nothing has failed yet: the form would only flash. */
  resuming: boolean
  /** A join or a leave is on its way. */
  busy: boolean
  /** The two fields of the form. */
  token: string
  name: string
  error: string
  role: ShareRole
  /** The seat panel is open. */
  people: boolean
}

interface ClientOptions {
  /** Of the page. */
  address: string
  /** Called after every change of the state. */
  changed(): void
  /** Called once, by `start`. */
  loadApp(): Promise<unknown>
}

export type ShareClient = ReturnType<typeof createShareClient>

const heartbeatPause = 20_000
const firstRetry = 1_000
const lastRetry = 10_000
/** A page that comes back hears of it from several sides at once. */
const resumePause = 300

/** A guest's login from the token to the logout. `context` is what the app gets to see of it. */
export function createShareClient({ address, changed, loadApp }: ClientOptions) {
  const sharePagePath = new URL(address).pathname.replace(/\/+$/, '')
  const id = sharePagePath.split('/').at(-1) ?? ''
  const context: ShareContext = {
    id,
    assetBase: new URL('../assets/', address).href,
    apiBase: `${sharePagePath}/api`,
    token: '',
    control: false,
    sessionId: '',
    capabilities: {},
    cache: new Map(),
    retryAt: 0,
    resume: resumeShare,
    async request(path, body, method = 'GET') {
      if (!context.token) throw new Error('请先使用共享令牌登录')
      return shareRequest(`api${path}`, body, method)
    },
  }
  /** The login in use. A retry needs it also where the browser keeps nothing. */
  let login = readLogin(id)
  const state: SharedShellState = {
    ...{ ready: false, resuming: Boolean(login), busy: false, token: '', name: '', error: '', people: false },
    ...{ role: 'view', control: false, controllers: [], maxControllers: 3, capabilities: {} },
  }
  let appLoaded: Promise<unknown> | undefined
  let pendingLogin: Promise<void> | undefined
  /** The next heartbeat, or the next attempt after a failure. */
  let heartbeatTimer: ReturnType<typeof setTimeout> | undefined
  let shareBackoff = firstRetry
  let lastResumeAt = Number.NEGATIVE_INFINITY

  const { shareRequest, abortPolling } = createRequests({
    pagePath: sharePagePath,
    token: () => context.token,
    putOut: logoutShare,
    pollingFailed: () => (context.retryAt = performance.now() + shareBackoff),
  })
  const { heartbeatOnce, dropHeartbeats } = createHeartbeat({
    send: body => shareRequest('heartbeat', body),
    apply: takeRights,
  })

  function change(fields: Partial<SharedShellState>): void {
    Object.assign(state, fields)
    changed()
  }

  function showFailure(error: unknown): void {
    if (!isAbort(error)) change({ error: errorText(error), resuming: false })
  }

  // Coming and going

  /** Brings the app, and completes a kept login. */
  function start(): Promise<void> {
    appLoaded = loadApp().catch(cause => {
      throw new Error('页面加载失败，请检查网络后刷新页面', { cause })
    })
    return logIn(async () => login)
  }

  async function joinShare(control: boolean): Promise<void> {
    if (state.busy) return
    change({ busy: true, error: '' })
    await logIn(async () => {
      const reply = await shareRequest('join', {
        token: state.token.trim(),
        name: state.name.trim() || '访客',
        control,
      })
      if (!isLogin(reply)) throw new Error('登录响应不完整，请重试登录')
      return reply
    })
    change({ busy: false })
  }

  async function logIn(obtain: () => Promise<ShareLogin | undefined>): Promise<void> {
    try {
      await appLoaded
      const record = await obtain()
      if (record) await loginOnce(record)
    } catch (error) {
      showFailure(error)
      handleShareFailure(error)
    }
  }

  function loginOnce(record: ShareLogin): Promise<void> {
    if (pendingLogin && record.token === context.token) return pendingLogin
    const own = completeShareLogin(record).finally(() => {
      if (pendingLogin === own) pendingLogin = undefined
    })
    return (pendingLogin = own)
  }

  async function completeShareLogin(record: ShareLogin): Promise<void> {
    const { token, sessionId, role = 'view' } = record
    if (token !== context.token) abortSharePolling() // those of a login that never got ready
    login = record
    Object.assign(context, { token, sessionId })
    keepLogin(id, record)
    change({ role })
    await heartbeatOnce()
    const opened = await app.startSharedChat?.()
    if (context.token !== token) throw cancelled() // put out meanwhile: that reason stays in the form
    if (!opened) throw new Error('历史记录加载失败，请重试登录')
    change({ ready: true, resuming: false, token: '' })
    scheduleHeartbeat()
  }

  async function leaveShare(): Promise<void> {
    change({ busy: true })
    await shareRequest('leave', {}).catch(() => {}) // an unused seat ends by itself
    if (context.token) logoutShare()
  }

  function logoutShare(message = ''): void {
    login = undefined
    Object.assign(context, { token: '', control: false })
    cancelTimer()
    abortSharePolling()
    forgetLogin(id)
    app.stopSharedChat?.()
    context.cache.clear() // last: a conversation is saved when it is left
    const loggedOut = { ready: false, resuming: false, busy: false, people: false }
    change({ ...loggedOut, control: false, controllers: [], error: message })
  }

  // Staying

  function takeRights(rights: GuestRights): void {
    const { control, capabilities } = rights
    const differ = JSON.stringify(capabilities) !== JSON.stringify(context.capabilities)
    Object.assign(context, { control, capabilities })
    resetBackoff()
    scheduleHeartbeat()
    change({ ...rights, error: '' })
    app.refreshSharedControls?.(differ)
  }

  /** Takes a seat, or gives it up. */
  async function changeSeat(control: boolean): Promise<void> {
    await heartbeatOnce(control).catch(showFailure)
    if (!heartbeatTimer) scheduleHeartbeat() // the heartbeat that it has overtaken sets no next one
  }

  /** Reconnects at once. A forced one is the client's own, and leaves the back-off as it is. */
  async function resumeShare(force = false): Promise<void> {
    if (document.hidden) {
      cancelTimer()
      abortSharePolling()
      lastResumeAt = Number.NEGATIVE_INFINITY // however soon it is back, nothing else would start the heartbeat again
      return
    }
    if (!login || !context.token || (!force && performance.now() - lastResumeAt < resumePause)) return
    lastResumeAt = performance.now()
    cancelTimer()
    if (!force) resetBackoff()
    if (state.ready) app.resumeSharedChat?.()
    await (state.ready ? heartbeatOnce() : loginOnce(login)).catch(handleShareFailure)
  }

  function handleShareFailure(error: unknown): void {
    if (isAbort(error) || !context.token) return
    if (!state.ready || !(error as ShareError).network) showFailure(error) // else the app's banner tells
    scheduleHeartbeat(shareBackoff)
    shareBackoff = Math.min(2 * shareBackoff, lastRetry)
  }

  function scheduleHeartbeat(delay = heartbeatPause): void {
    cancelTimer()
    if (context.token && !document.hidden) heartbeatTimer = setTimeout(() => resumeShare(true), delay)
  }

  function cancelTimer(): void {
    clearTimeout(heartbeatTimer)
    heartbeatTimer = undefined
  }

  function resetBackoff(): void {
    context.retryAt = 0
    shareBackoff = firstRetry
  }

  function abortSharePolling(): void {
    dropHeartbeats()
    abortPolling()
  }

  return { context, state, change, start, joinShare, changeSeat, leaveShare }
}
