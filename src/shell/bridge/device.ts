import type { Json } from './json'

// The app itself, and the device that it runs on.

export type ThemePreference = 'system' | 'light' | 'dark'
export type UpdateChannel = 'server' | 'github'

export interface AppInfo {
  version: string
  versionCode?: number
  /** Of the connector that the app carries. */
  connectorVersion: string
  desktop?: { pid: number; processes: { type?: string; pid: number }[]; executable: string; logFile: string }
}

export interface AppSecurityState {
  enabled: boolean
  available: boolean
  /** Why it is not available. */
  reason?: string
  allowScreenshots: boolean
  locked: boolean
}

export interface AppUpdateState {
  status:
    | 'idle'
    | 'checking'
    | 'queued'
    | 'downloading'
    | 'rebuilding'
    | 'verifying'
    | 'cancelling'
    | 'paused'
    | 'error'
    | 'ready'
  channel?: UpdateChannel
  /** A newer one. */
  release?: { version: string; sizeBytes: number }
  detail?: string
  percent?: number
  received?: number
  total?: number
}

export interface DeviceCalls {
  appUpdate(action: 'check' | 'download' | 'pause' | 'install', channel: UpdateChannel): void
  quitDesktop(): void
  setAppLock(enabled: boolean): void
  setAppLockScreenshots(allowed: boolean): void
  setLightMode(on: boolean): void
}

export interface DeviceGetters {
  appInfo(): Json<AppInfo>
  appSecurity(): Json<AppSecurityState>
  appUpdateState(): Json<AppUpdateState>
  /** Pixels that the system's bar covers. */
  bottomInset(): number
  clipboardText(): string
  /** Read marks by their preference keys. */
  conversationReads(): Json<Record<string, number | string>>
  lightMode(): boolean
  systemDark(): boolean
  /** The conversation that the app was started for. */
  targetSession(): string
  themePreference(): ThemePreference
}

export interface DeviceCommands {
  conversationRead(profile: string, sid: string, seq: number | string): void
  copy(text: string): void
  hideKeyboard(): void
  showKeyboard(): void
  navigationHaptic(): void
  refreshHaptic(): void
  /** An http or https address, outside the app. */
  openBrowser(url: string): void
  /** May throw. */
  openDesktopData(): void
  setTheme(theme: ThemePreference): void
}
