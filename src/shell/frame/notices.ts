import { activeServerProfile } from '../host'
import { store } from '../store'
import type { View } from '../types'
import { $ } from './elements'

const toastTime = 4_200
const longestNotice = 200
let toastTimer: ReturnType<typeof setTimeout> | undefined

/** A notice that goes away by itself. A new one replaces the old one and gets its full time. */
export function toast(message: string, placement?: 'image-save'): void {
  const notice = $('toast')
  notice.classList.toggle('image-save-notice', placement === 'image-save')
  notice.textContent = brief(message)
  notice.hidden = false
  positionToast()
  clearTimeout(toastTimer)
  toastTimer = setTimeout(() => {
    if (notice.hidePopover && notice.matches(':popover-open')) notice.hidePopover()
    notice.hidden = true
  }, toastTime)
}

/** A notice lies over the page, and a host's error may be a whole stack trace. The request log has all of it. */
function brief(message: string): string {
  const letters = [...message]
  return letters.length > longestNotice ? `${letters.slice(0, longestNotice).join('')}…` : message
}

/** Lifts a visible notice above a dialog that has opened after it. */
export function positionToast(): void {
  const notice = $('toast')
  if (notice.hidden) return
  const dialog = [...document.querySelectorAll('dialog[open]')].at(-1)
  notice.classList.toggle('dialog-notice', Boolean(dialog) && !notice.classList.contains('image-save-notice'))
  // What lies outside an open dialog is not read out, even above it.
  const place = dialog ?? document.body
  if (notice.parentElement !== place) place.append(notice)
  if (!notice.showPopover) return
  if (notice.matches(':popover-open')) notice.hidePopover()
  notice.showPopover()
}

interface ConnectionNotice {
  message: string
  /** The notice concerns this session alone. */
  sessionId: string | null
}

const connectionNotices = new Map<string, ConnectionNotice>()

interface ConnectionScope {
  view?: View
  profileId?: string
  sessionId?: string | null
}

/** Sets the banner below the top bar; an empty message takes it away, but never the one of another session. */
export function connection(message: string, scope: ConnectionScope = {}): void {
  const { view = 'chat', profileId = activeServerProfile, sessionId = null } = scope
  const key = `${profileId}:${view}`
  const shown = connectionNotices.get(key)
  if (message) connectionNotices.set(key, { message, sessionId })
  else if (!sessionId || !shown?.sessionId || shown.sessionId === sessionId) connectionNotices.delete(key)
  renderConnection()
}

export function renderConnection(): void {
  const notice = connectionNotices.get(`${activeServerProfile}:${store.appView}`)
  const applies = notice && (!notice.sessionId || notice.sessionId === store.current?.id)
  const text = applies ? brief(notice.message) : ''
  const banner = $('connection')
  if (banner.textContent !== text) banner.textContent = text
  banner.hidden = !text
}

export function initNotices(): void {
  addEventListener('resize', positionToast)
}
