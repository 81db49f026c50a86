/*
 * Reads, saves and resets the auto rules of a project. A read returns the stored config beside the
 * effective rules that merged derives from it. Both writes check the echoed revision before they
 * change anything and return the raised one, which the next write must name.
 */
import type { AutoRulesState } from '../../../src/agent-config/instructions/records'
import { defaultRules } from '../worlds/claude/instructions'
import { checkRevision, claudeAnswers, jsonObject } from './claude-calls'

export const autoRulesAnswers = claudeAnswers({
  'auto-rules': ({ project }): AutoRulesState => {
    const { config, legacyRules, revision } = project.autoRules
    return {
      revision: String(revision),
      config,
      effective: merged(config),
      defaults: defaultRules,
      legacyRules,
    }
  },

  'auto-rules-save': ({ project: { autoRules }, body }) => {
    checkRevision(autoRules.revision, body.revision, '规则')
    // jsonObject throws before the assignment, so a bad config leaves rules and revision as they
    // were.
    autoRules.config = jsonObject(body.config, '规则')
    return { revision: String(++autoRules.revision) }
  },

  'auto-rules-reset': ({ project: { autoRules }, body }) => {
    checkRevision(autoRules.revision, body.revision, '规则')
    Object.assign(autoRules, { config: undefined, legacyRules: 0 })
    return { revision: String(++autoRules.revision) }
  },
})

/** A list with entries replaces the defaults, except where it says "$defaults". */
function merged(config: Record<string, unknown> = {}) {
  return Object.fromEntries(
    Object.entries(defaultRules).map(([kind, defaults]) => {
      // With defaults a and b, the list x, "$defaults" becomes x, a, b. An empty list, or a value
      // that is no list, gives a, b.
      const own = config[kind]
      const rules = Array.isArray(own) && own.length ? own : defaults
      return [kind, rules.flatMap(rule => (rule === '$defaults' ? defaults : [rule]))]
    }),
  )
}
