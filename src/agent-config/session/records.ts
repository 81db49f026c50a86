// What the agents offer to choose from.

export interface CodexModel {
  model: string
  displayName?: string
  isDefault?: boolean
  supportedReasoningEfforts?: { reasoningEffort: string }[]
  defaultReasoningEffort?: string
}

export interface ClaudeModel {
  /** The id, in one of the two. "default" stands for the agent's own choice. */
  value?: string
  model?: string
  displayName?: string
  supportedEffortLevels?: string[]
  supportsEffort?: boolean
}

export interface ClaudeModelCatalog {
  /** Missing means "native". */
  source?: 'native' | 'provider' | 'configured' | 'unavailable'
  defaultModel?: string
  warning?: string
  data?: ClaudeModel[]
  autoPermission?: { status?: string; reason?: string }
  /** Missing where the host does not know the option. */
  promptSuggestions?: { reloadRequired?: boolean }
  outputStyles?: OutputStyleCatalog
  permissionModes?: string[]
  permissionModeReasons?: { bypassPermissions?: string }
}

export interface OutputStyleCatalog {
  current?: string
  available?: string[]
}
