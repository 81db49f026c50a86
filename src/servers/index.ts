import { provide } from '../shell/hooks'
import { activeServerProfile } from '../shell/host'
import { refreshServerPreviews } from './probes'
import { loadProfiles, serverProfile } from './profiles'
import { activateServer } from './switching'

/** The user's servers: their state, the way from one to another, and the care of their hosts. */
export function initServers(): void {
  if (globalThis.VantleShare) return
  provide({
    activateServer,
    refreshServerPreviews,
    nativeWindowsHost: () => serverProfile(activeServerProfile)?.remoteSystem === 'windows',
  })
  void loadProfiles().catch(() => {})
}
