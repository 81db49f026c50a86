/*
 * Wires this room into the app: the doors and the plan button go to the hooks, where other code
 * can reach them without importing this room, then the parts are started one by one.
 */
import './runtime.css'
import { $ } from '../shell/frame/elements'
import { provide } from '../shell/hooks'
import { initActivityLine } from './activity-line'
import { initChatHeader } from './chat-header'
import { initComposerPopover } from './composer-popover'
import { initNews } from './news'
import { historyMenu, pageDoors } from './pages'
import { initGoalBar } from './plan/goal-bar'
import { planAction } from './plan/plan-action'
import { initPromptSuggestion } from './prompt-suggestion'
import { initQuickTools } from './quick-tools'
import { initTaskTracker } from './tasks/task-tracker'

/** Header and run controls of the open conversation, and the pages on what its agent is at. */
export function initRuntime(): void {
  provide({ ...pageDoors, planAction })
  initNews()
  initTaskTracker()
  initGoalBar()
  initChatHeader()
  initActivityLine()
  initQuickTools()
  initComposerPopover()
  initPromptSuggestion()
  // The wrapper keeps the click event from being passed to the door as an argument.
  $('history-menu').addEventListener('click', () => historyMenu())
}
