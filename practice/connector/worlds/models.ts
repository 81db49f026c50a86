/*
 * Two catalogues of models, one for each shape of agent, and the settings that name an entry of
 * them by its id: an id changed in a list must change in the settings too.
 */
import type { ClaudeModel, CodexModel } from '../../../src/agent-config/session/records'
import type { AgentKind, SessionState } from '../../../src/shell/types'

// The agents' own models. All are made up.

const efforts = (...levels: string[]) => levels.map(reasoningEffort => ({ reasoningEffort }))

/**
 * Each default effort stands in its own model's list. The lists differ: 'high' fits atlas-5 but
 * not atlas-5-mini, which ends at 'medium'.
 */
export const codexModels: CodexModel[] = [
  {
    model: 'atlas-5',
    displayName: 'Atlas 5',
    isDefault: true,
    supportedReasoningEfforts: efforts('low', 'medium', 'high', 'xhigh'),
    defaultReasoningEffort: 'medium',
  },
  {
    model: 'atlas-5-mini',
    displayName: 'Atlas 5 Mini',
    supportedReasoningEfforts: efforts('minimal', 'low', 'medium'),
    defaultReasoningEffort: 'low',
  },
  {
    model: 'atlas-5-max',
    displayName: 'Atlas 5 Max',
    supportedReasoningEfforts: efforts('high', 'xhigh', 'max', 'ultra'),
    defaultReasoningEffort: 'xhigh',
  },
]

/**
 * The entries differ in shape: some list their levels, others only say yes or no, and 'default'
 * has no display name.
 */
export const claudeModels: ClaudeModel[] = [
  { value: 'default', supportedEffortLevels: ['low', 'medium', 'high'] },
  { value: 'cedar-4', displayName: 'Cedar 4', supportedEffortLevels: ['low', 'medium', 'high'] },
  { value: 'sequoia-4', displayName: 'Sequoia 4', supportsEffort: true },
  { value: 'willow-4', displayName: 'Willow 4', supportsEffort: false },
]

/** What a session begins with. */
export function usualSettings(agent: AgentKind | undefined): Partial<SessionState> {
  // An undefined agent gets the second set, whose effort 'high' differs from atlas-5's own
  // default, 'medium'.
  return agent === 'claude'
    ? { model: 'cedar-4', claude_permission_mode: 'default', claude_prompt_suggestions: true }
    : { model: 'atlas-5', effort: 'high', sandbox: 'workspace-write', approval: 'on-request' }
}
