/** What the host knows a thing by, and in which state we saw it: every request about the thing echoes both. */
export interface Revised {
  key: string
  revision: string
}

/** One plugin in one scope. */
export interface NativePlugin extends Revised {
  name: string
  version?: string
  scope: string
  /** For the project, whichever scope decides. */
  enabled?: boolean
  /** In this scope alone. */
  scopeEnabled?: boolean
  editable?: boolean
}

export interface NativePluginCatalog {
  plugins?: NativePlugin[]
  truncated?: boolean
}

export interface PluginToggleResult {
  saved?: boolean
  scopeConfirmed?: boolean
  refreshFailed?: boolean
  catalog?: NativePluginCatalog
}

export interface AvailablePlugin extends Revised {
  name: string
  marketplace?: string
  version?: string
  description?: string
}

export interface AvailablePluginCatalog {
  plugins?: AvailablePlugin[]
  truncated?: boolean
}

/** A command that the host runs only when the same request comes again with this token. */
export interface PluginCommandConsent {
  token: string
  mode?: string
  command: string
  archiveUrl?: string
}

export interface PluginLifecycleResult {
  /** With it, nothing has been done yet. */
  confirmation?: PluginCommandConsent
  saved?: boolean
  restartRequired?: boolean
  catalogConfirmed?: boolean
}

export interface NativeMarket extends Revised {
  name: string
  /** The kind of source. */
  source?: string
  editable?: boolean
}

export interface NativeMarketCatalog {
  revision: string
  markets?: NativeMarket[]
  truncated?: boolean
}

export interface MarketResult {
  saved?: boolean
  refreshFailed?: boolean
  catalog?: NativeMarketCatalog
}

export interface PluginConfigField {
  name: string
  label?: string
  description?: string
  type?: 'boolean' | 'number' | 'file' | 'directory' | (string & {})
  /** A list, edited as text. */
  multiple?: boolean
  choices?: string[]
  min?: number
  max?: number
  required?: boolean
  sensitive?: boolean
  configured?: boolean
  editable?: boolean
  /** The present value. */
  input?: string
}

export interface PluginConfigForm {
  label?: string
  revision: string
  fields?: PluginConfigField[]
  truncated?: boolean
}

export interface PluginConfigResult {
  saved?: boolean
  refreshFailed?: boolean
  config?: PluginConfigForm
}
