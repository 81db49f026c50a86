/*
 * Gives callers a plain function for each page while the page's own module is imported
 * dynamically. Each import sits in an arrow function, so it starts when that function is called
 * and not when this module is read. The string beside it must name an export of the imported
 * module. `initRuntime` spreads `pageDoors` into the hooks; the other doors are imported by name.
 */
import { lateDoor } from '../shell/frame/late'

// The pages of this room. None is in the first load.

export const historyMenu = lateDoor(() => import('./history-menu'), 'historyMenu')
export const showPlan = lateDoor(() => import('./plan/plan-panel'), 'showPlan')
export const showGoal = lateDoor(() => import('./plan/goal-dialog'), 'showGoal')
export const showContext = lateDoor(() => import('./usage/context-panel'), 'showContext')
export const showClaudeTasks = lateDoor(() => import('./tasks/claude-tasks'), 'showClaudeTasks')
export const showCodexTasks = lateDoor(() => import('./tasks/codex-agents'), 'showCodexTasks')
export const showWorkingAgents = lateDoor(() => import('./tasks/working-agents'), 'showWorkingAgents')

/** Those that lower rooms open. */
export const pageDoors = {
  claudeCommandLibrary: lateDoor(() => import('./commands/command-library'), 'claudeCommandLibrary'),
  claudeConversationRewind: lateDoor(() => import('./rewind/rewind'), 'claudeConversationRewind'),
  claudeFileRestore: lateDoor(() => import('./rewind/file-restore'), 'claudeFileRestore'),
  showClaudeSideQuestions: lateDoor(
    () => import('./side-questions/side-questions'),
    'showClaudeSideQuestions',
  ),
}
