/*
 * Each export pairs a dynamic import with the name of one function in that module, so callers use
 * a page like a function of their own. The name is a string and has to match the module's export,
 * so the two must be renamed together.
 */
import { lateDoor } from '../shell/frame/late'

// The pages of this room. Their code is not in the first load.

export const addProject = lateDoor(() => import('./projects/add-project'), 'addProject')
export const projectMenu = lateDoor(() => import('./projects/project-menu'), 'projectMenu')
export const remoteProjectManager = lateDoor(
  () => import('./projects/project-manager'),
  'remoteProjectManager',
)
export const renameSidebarItem = lateDoor(() => import('./rename'), 'renameSidebarItem')
export const promptLibrary = lateDoor(() => import('./saved-prompts'), 'promptLibrary')

export const sessionMenu = lateDoor(() => import('./sessions/session-menu'), 'sessionMenu')
export const showAgentMenu = lateDoor(() => import('./sessions/agent-release'), 'showAgentMenu')
export const showSideChats = lateDoor(() => import('./sessions/side-chats'), 'showSideChats')
export const showTmuxManager = lateDoor(() => import('./sessions/runtime-manager'), 'showTmuxManager')

/**
 * Two pages live in the same module, so they share one loader.
 */
const threadPages = () => import('./threads/native-thread-list')
export const nativeCodexSessions = lateDoor(threadPages, 'nativeCodexSessions')
export const nativeCodexHistory = lateDoor(threadPages, 'nativeCodexHistory')
