/*
 * Compares the first load of a guest who reads a shared conversation with that of the app showing
 * the same one. Both pages use one host, and the guest enters the token that `seedShare` returned.
 * A negative result would mean that the guest loads less.
 */
import { seedShare } from '../../practice/harness/shares'
import { startHost } from '../../practice/host'
import { firstLoad, openApp, openSession } from './rig/pages'
import { report } from './rig/report'

/** Both up to the same conversation on the screen. */
export async function measure(): Promise<void> {
  const host = startHost({ sessions: [{ id: 's1', items: [{ type: 'agentMessage', text: '你好' }] }] })
  const { id, token } = seedShare(host, 's1')

  const app = await openApp(host, { awaited: ['#message-list .bubble'] })
  await openSession(app, 's1')
  const guest = await openApp(host, { share: id, awaited: ['.shared-toolbar'] })
  await guest.fill('#shared-token', token)
  await guest.keyboard.press('Enter')

  const more = (await firstLoad(guest)) - (await firstLoad(app))
  report("A guest's page loads more than the app, compressed", [more], 'at most 10 KB', 'KB')
}
