import { lateDoor } from '../shell/frame/late'
import { provide } from '../shell/hooks'

/** Sharing a session: the owner's pages, or on a guest's page the guest's settings. */
export function initSharing(): void {
  provide(
    globalThis.VantleShare
      ? { sharedSessionSettings: lateDoor(() => import('./guest/session-settings'), 'sharedSessionSettings') }
      : { showSessionSharing: lateDoor(() => import('./share-management'), 'showSessionSharing') },
  )
}
