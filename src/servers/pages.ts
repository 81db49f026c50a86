/*
 * Gives callers doors to server pages whose code is imported on demand. Opening a workspace goes
 * through openLateScreen, which can show a loading screen before the workspace code is there.
 */
import { lateDoor, lateModule } from '../shell/frame/late'
import { openLateScreen } from './server-view'
import type { WorkspaceTab } from './workspace/state'

// The pages of this room. Their code is not in the first load.

export const editServer = lateDoor(() => import('./list/server-form'), 'editServer')
export const pairProfile = lateDoor(() => import('./list/server-dialogs'), 'pairProfile')

/**
 * Both home doors take their export from this one import.
 */
const homeFlows = () => import('./home-flows')
export const homeNewSession = lateDoor(homeFlows, 'homeNewSession')
export const homeSessionProject = lateDoor(homeFlows, 'homeSessionProject')

const workspace = lateModule(() => import('./workspace/page'))

export function openServerWorkspace(id: string, tab?: WorkspaceTab): Promise<void> {
  return openLateScreen(workspace, ({ showWorkspace }) => showWorkspace(id, tab))
}
