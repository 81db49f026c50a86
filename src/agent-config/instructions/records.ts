// What a person tells Claude Code beforehand: hooks, memory files and rules for approval.

export interface NativeHook {
  /** Empty where the host can't address the hook. */
  id?: string
  event: string
  source?: string
  sourceLabel?: string
  pluginName?: string
  type?: string
  displayText?: string
  contentLabel?: string
  editable?: boolean
  disabled?: boolean
  runsOnce?: boolean
  runsInBackground?: boolean
  matcher?: string
  condition?: string
  commandText?: string
  /** Seconds. */
  timeout?: number
}

export interface NativeHookEvent {
  name: string
  summary?: string
  supportsMatcher?: boolean
}

export interface HookPolicy {
  disabledByPolicy?: boolean
  managedOnly?: boolean
  pluginOnly?: boolean
  policyUnreadable?: boolean
  allDisabled?: boolean
}

export interface NativeHookCatalog {
  hooks?: NativeHook[]
  events?: NativeHookEvent[]
  policy?: HookPolicy
  safeMode?: { exitHint?: string; managedHooksStillApply?: boolean }
  bareMode?: { exitHint?: string }
  errorCount?: number
  policyHookCount?: number
  truncated?: boolean
}

/** A hook as it is edited. */
export interface HookDefinition {
  /** Missing for a new one. */
  id?: string
  source: string
  event: string
  matcher?: string
  config: unknown
  /** The host has left out the values of its request headers. */
  headersRedacted?: boolean
}

export interface HookEditResult {
  catalog?: NativeHookCatalog
  /** The agent itself lists the change. */
  catalogConfirmed?: boolean
}

export interface MemorySetting {
  status?: string
  enabled?: boolean
  toggleable?: boolean
}

export interface MemoryEntry {
  id: string
  label: string
  description?: string
  type?: string
  path: string
  exists?: boolean
  creatable?: boolean
}

export interface MemoryCatalog {
  auto_memory?: MemorySetting
  auto_dream?: MemorySetting & { shown?: boolean; detail?: string }
  /** Instructions. */
  files?: MemoryEntry[]
  /** What the agent has noted by itself. */
  memories?: MemoryEntry[]
  folders?: { label?: string; kind?: string; path?: string }[]
  truncated?: boolean
}

export interface AutoRulesState {
  revision: string
  /** The user's own rules. */
  config?: unknown
  effective?: unknown
  defaults?: unknown
  /** How many entries of the former `deny` list are left. */
  legacyRules?: number
}
