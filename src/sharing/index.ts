import { lateDoor } from '../shell/frame/late'
import { provide } from '../shell/hooks'

/** What a guest gets in place of a session's settings. */
export const sharedSessionSettings = lateDoor(
  () => import('./guest/session-settings'),
  'sharedSessionSettings',
  {
    onDemand: true,
  },
)

/** The owner's pages on sharing a session. */
export function initSharing(): void {
  if (globalThis.VantleShare) return
  provide({ showSessionSharing: lateDoor(() => import('./share-management'), 'showSessionSharing') })
}
