/** What the native part calls by name on the page's global object. A page may lack any but the first two. */
export interface PageFunctions {
  nativeReply(id: string, result: unknown, error?: string | null): void
  /** A large answer, in pieces of its JSON text. */
  nativeReplyChunk(id: string, chunk: string, last: boolean): void

  /** After a tap on a notification. Without a profile the session is one of the page's own server. */
  openSession(id: string, profile?: string): unknown
  setAppForeground(visible: boolean): void
  /** Says whether the page had something to go back from. */
  handleBack(): boolean
  applyBottomInset(px: number): void
  terminalInsetsChanged(keyboardVisible: boolean): void
  setSystemTheme(dark: boolean): void

  /** Files are counted from 1. All reports of a pick come before its answer. */
  uploadProgress(sid: string, index: number, total: number): void
  attachmentLocalPreview(sid: string, index: number, src: string, profile?: string): void
  attachmentUploadProgress(
    sid: string,
    index: number,
    count: number,
    sent: number,
    total: number,
    profile?: string,
  ): void
  sharedUploadProgress(
    id: string,
    name: string,
    index: number,
    count: number,
    sent: number,
    total: number,
  ): void
  receiveSharedFiles(): unknown

  showGlobalDownloads(completedId?: string): unknown
  showGlobalUploads(): unknown
  showAppUpdate(): unknown
  refreshPermissions(): unknown
  resumeMcpOAuth(): unknown

  /** The access keys of a server's model gateway; without a profile, of the page's own server. */
  showModelGateway(profile?: string): unknown
  /** The models of a session. */
  showSessionGateway(sid: string): unknown
}

/** What the share client calls. None of it is there before the app's code has run. */
export interface SharedPageFunctions {
  /** Opens the shared session, and says whether its history has arrived. */
  startSharedChat(): Promise<boolean>
  resumeSharedChat(): void
  stopSharedChat(): void
  refreshSharedControls(capabilitiesChanged: boolean): void
  followKeyboard(): void
}
