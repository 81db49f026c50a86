import indexHtml from '../index.html?raw'
import { guestMarkup } from '../src/sharing/guest/markup'
import { browserRequests } from './browser-requests'
import { type Choosers, practiceChoosers } from './harness/choosers'
import { type Frame, openFrame } from './harness/frame'
import type { PracticeHost } from './host'
import { clearStorage } from './open-app'

/** A guest's page in a frame of the test page. Its calls read 'GET /share/<id>/api/sessions'. */
export interface GuestPage extends Frame, Pick<Choosers, 'picks'> {
  /** Fills the form and presses one of its buttons. It doesn't wait for the outcome. */
  join(token: string, button?: '加入协作' | '仅查看', name?: string): Promise<void>
  /** Waits until the conversation has taken the form's place. */
  loggedIn(): Promise<void>
  /** The next heartbeat, at once. */
  beat(): Promise<void>
}

/** Opens a share's address: beside the app if that is open, else on an empty device. */
export async function openGuest(
  host: PracticeHost,
  shareId: string,
  size: { width?: number; height?: number } = {},
): Promise<GuestPage> {
  if (!document.querySelector('iframe')) await clearStorage()
  const { picks, attach } = practiceChoosers()
  const frame = await openFrame({
    html: guestMarkup(indexHtml),
    path: `/share/${shareId}`,
    ...size,
    surround(window) {
      Object.assign(window, browserRequests(window, host))
      attach(window)
    },
  })
  return Object.assign(Object.create(frame) as Frame, {
    picks,
    async join(token: string, button = '加入协作', name = '') {
      await frame.type('#shared-token', token)
      await frame.type('#shared-name', name)
      await frame.tap(button)
    },
    async loggedIn() {
      await frame.waitFor(() => frame.find('.shared-toolbar'), 'the end of the login')
    },
    beat: () => frame.window.VantleShare!.resume(true),
  })
}
