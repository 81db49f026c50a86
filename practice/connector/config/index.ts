import type { Answers } from '../world'
import { autoRulesAnswers } from './auto-rules'
import { hookAnswers } from './hooks'
import { marketAnswers } from './markets'
import { mcpAnswers } from './mcp'
import { mcpAuthAnswers } from './mcp-auth'
import { memoryAnswers } from './memory'
import { pluginAnswers } from './plugins'
import { reportAnswers } from './reports'
import { settingsAnswers } from './settings'

/** A session's settings, and all that Claude Code is configured with. */
export const configAnswers: Answers = {
  ...settingsAnswers,
  ...reportAnswers,
  ...pluginAnswers,
  ...marketAnswers,
  ...hookAnswers,
  ...memoryAnswers,
  ...autoRulesAnswers,
  ...mcpAnswers,
  ...mcpAuthAnswers,
}
