// What Claude Code reports of itself and of its work. All of it is only read.

export interface StatusReport {
  sections?: { title?: string; rows?: { label?: string; value?: string }[] }[]
}

export interface PermissionRule {
  behavior?: string
  source?: string
  editability?: string
  notInEffect?: boolean
  rule?: string
}

export interface PermissionsReport {
  originalCwd?: string
  managedOnly?: boolean
  errorCount?: number
  directories?: { path?: string; source?: string }[]
  rules?: PermissionRule[]
}

export interface NativeDiagnosticList {
  items?: string[]
  truncated?: boolean
}

export interface SandboxReport {
  supported?: boolean
  enabled?: boolean
  enabled_in_settings?: boolean
  locked?: boolean
  overrides_locked?: boolean
  no_sandbox_allowed?: boolean
  unsandboxed_fallback?: boolean
  auto_allow_available?: boolean
  mode?: string
  unsupported_reason?: string
  unavailable_reason?: string
  dependencies?: { errors?: NativeDiagnosticList; warnings?: NativeDiagnosticList }
  excluded_commands?: NativeDiagnosticList
  restrictions?: {
    network_managed?: boolean
    allow_all_unix_sockets?: boolean
    fs_deny_read?: NativeDiagnosticList
    fs_allow_read?: NativeDiagnosticList
    fs_allow_write?: NativeDiagnosticList
    fs_deny_write?: NativeDiagnosticList
    network_allowed_domains?: NativeDiagnosticList
    network_denied_domains?: NativeDiagnosticList
    unix_sockets?: NativeDiagnosticList
    ignored_glob_patterns?: NativeDiagnosticList
  }
}

export type DiagnosticsSection = 'status' | 'permissions' | 'sandbox'

/** The reply for one section has that section's fields. */
export type NativeDiagnostics = StatusReport & PermissionsReport & SandboxReport & { truncated?: boolean }

export interface NativeExport {
  filename: string
  /** Bytes. */
  size: number
  text: string
}

export interface DiffHunk {
  oldStart: number
  oldLines: number
  newStart: number
  newLines: number
  /** Each begins with its sign, or with a space. */
  lines?: string[]
}

export interface NativeDiffFile {
  path: string
  previousPath?: string
  newPath?: string
  status?: string
  untracked?: boolean
  added?: number
  removed?: number
  hunks?: DiffHunk[]
  // Why a file may have no hunks.
  restricted?: boolean
  skippedLarge?: boolean
  omitted?: boolean
  binary?: boolean
}

export interface NativeDiff {
  source?: { kind?: string; baseBranch?: string; baseRef?: string }
  /** Git could compare. */
  available?: boolean
  stats?: { filesCount?: number; linesAdded?: number; linesRemoved?: number }
  files?: NativeDiffFile[]
  /** The agent's own list has stopped at its limit. */
  nativeLimited?: boolean
  truncated?: boolean
}
