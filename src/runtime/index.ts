import './runtime.css'
import { initActivityLine } from './activity-line'
import { initChatHeader } from './chat-header'
import { initComposerPopover } from './composer-popover'
import { initHistoryMenu } from './history-menu'
import { initPromptSuggestion } from './prompt-suggestion'
import { initQuickTools } from './quick-tools'

/** Header and run controls of the open conversation. */
export function initRuntime(): void {
  initChatHeader()
  initActivityLine()
  initQuickTools()
  initComposerPopover()
  initPromptSuggestion()
  initHistoryMenu()
}
