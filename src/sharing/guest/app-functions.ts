/** What the app publishes for the share client. None of it is there before the app's code has run. */
export interface AppFunctions {
  /** Opens the shared session, and says whether its history has arrived. */
  startSharedChat(): Promise<boolean>
  resumeSharedChat(): void
  stopSharedChat(): void
  refreshSharedControls(capabilitiesChanged: boolean): void
  followKeyboard(): void
}

export const app = globalThis as Partial<AppFunctions>
