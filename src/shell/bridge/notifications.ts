import type { Json } from './json'

/** A switch that is missing is on, except "stage". */
export type NotificationOption =
  | 'complete'
  | 'completeBanner'
  | 'completeSound'
  | 'stage'
  | 'attention'
  | 'failure'
  | 'live'
  | 'persistentIcon'
  | 'lockscreen'
  | 'sound'
  | 'vibration'

export type NotificationChannel = 'complete' | 'questions' | 'approvals' | 'failures' | 'monitor'

export interface NotificationSettings extends Partial<Record<NotificationOption, boolean>> {
  completionTones?: { id: string; name: string }[]
  completionTone?: string
  quietEnabled?: boolean
  /** "23:00", in the device's own time. */
  quietStart?: string
  quietEnd?: string
  quietActive?: boolean

  // What the system allows
  systemAllowed?: boolean
  /** 0 is off, 3 the status bar, 4 a banner. */
  monitorImportance?: number
  completionImportance?: number
  completionSound?: boolean
  /** 0: nothing is shown on the lock screen. */
  systemLockscreen?: number
  /** -1: completions are not. */
  completionLockscreen?: number
}

export interface TaskWidgetDiagnostics {
  version: string
  android: string
  registered: boolean
  pinSupported: boolean
  count: number
  launcher: string
}

export interface PermissionState {
  notifications: boolean
  batteryUnrestricted: boolean
}

export interface NotificationCalls {
  /** With `preview` the tone is only played. */
  notificationTone(tone: string, preview: boolean): NotificationSettings
  notificationQuietHours(enabled: boolean, start: string, end: string): NotificationSettings
  testCompletionNotification(sessionTitle: string): void
  pinTaskWidget(): void
}

export interface NotificationGetters {
  monitoring(): boolean
  notificationSettings(): Json<NotificationSettings>
  taskWidgetCount(): number
  taskWidgetDiagnostics(): Json<TaskWidgetDiagnostics>
  permissions(): Json<PermissionState>
}

export interface NotificationCommands {
  monitor(enabled: boolean): void
  notificationOption(option: NotificationOption, on: boolean): void
  /** Leads to where the system is asked to allow it. */
  notificationChannel(channel: NotificationChannel): void
  openHome(): void
  openPermissionSettings(kind: 'notifications' | 'battery' | 'app'): void
}
