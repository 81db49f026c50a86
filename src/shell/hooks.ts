import type { TemplateResult } from 'lit-html'
import type { PageFunctions, SharedPageFunctions } from './bridge'
import type {
  AgentKind,
  AgentTask,
  AttachmentItem,
  DocumentPayload,
  GroupHomeEntry,
  NativeThread,
  ReaderOptions,
  SessionEventRow,
  SessionState,
  SideQuestion,
  TimelineEvent,
  TimelineItem,
  View,
  WebSearchMode,
} from './types'

/**
 * Doors in the ceiling: what lower rooms ask of higher ones. The higher room provides the function, the caller
 * writes `hooks.renderHeader?.()` and says with `??` what an absent door means: a guest's page has few of the
 * rooms, and a reader or a viewer opens its doors when it is first shown. The sections stand in the rooms' order.
 */
export interface Hooks {
  // conversation/: drawing
  renderMessages(): void
  /** The lists stand, and a conversation may be opened next. */
  expectConversation(): void
  renderQueue(): void
  renderApprovals(): void
  renderAttachments(): void
  /** Fits the text field to its text. */
  resizeInput(): void
  updateScrollDown(): void
  closeFullscreenImage(): void
  dismissLinkCopyMenu(): void
  dismissImageSaveMenu(): void
  clearChatSelection(): void
  // conversation/: the reply stream
  resetReplyStream(): void
  /** Shows all text that has arrived at once. */
  finishReplyStream(): void
  updateReplyStream(id: string, text: string, completed: boolean, immediate: boolean): void
  /** The stream holds the item: its text is revealed by it. */
  replyStreams(id: string): boolean
  /** The item's streamed bubble stands on the page, so new text needs no new list. */
  replyBubbleShown(id: string): boolean
  // conversation/: the rest
  sessionEventList(profile: string, sid: string): SessionEventRow[]
  saveSessionEvent(row: SessionEventRow): void
  /** Closes the log's notice on a queued message. */
  resolveQueueNotice(profile: string, sid: string, queueId: string, outcome: string): void
  /** Forgets the event log of sessions that are gone. */
  dropSessionEvents(ids: string[]): void
  /** `gone` names those that go, whichever tab has written them. */
  storeDrafts(gone?: (key: string) => boolean): void
  receiveSharedFiles(): void

  // navigation/
  renderSidebar(): void
  renderHome(): void
  continueSession(): Promise<void>
  /** Refreshes the agents' own recent threads. */
  refreshNativeRecent(force?: boolean): Promise<void>
  leaveExpiredSideChat(expired: SessionState, parent?: SessionState): Promise<void>
  pairing(): void
  promptLibrary(): void
  newSession(
    projectId?: string,
    initialPrompt?: string,
    initialAgent?: AgentKind,
    initialRole?: string,
    nativeProjectId?: string,
  ): void
  sessionMenu(sid: string): void

  // servers/
  /** Reads the list of the user's servers again. Never rejects. */
  readServers(): Promise<void>
  serverSettings(): void | Promise<void>
  /** The server view as it was left. */
  resumeServerPage(): void
  resumeSidebarAction(): void
  homeNewSession(purpose?: 'session' | 'projects'): void
  /** The last known session lists of the other servers, by profile. */
  remoteUnreadSessionSources(): [string, SessionState[]][]
  serverTaskUnreadCount(): number
  serverTaskUnreadErrorCount(): number
  activateServer(profileId: string, view?: View, sessionId?: string): Promise<void>
  refreshServerPreviews(force?: boolean): Promise<Set<string> | undefined>
  showBackgroundTasks(): void
  /** Draws the groups of all servers around the active one's tree. */
  renderServerHierarchy(): void
  revealActiveServerProjects(): void
  nativeWindowsHost(): boolean
  openConnectorSetup(profileId: string): void
  /** One of the agents' own threads on a server, or the list of them. */
  openNativeThread(profileId: string, thread?: NativeThread): void

  // runtime/
  /** Cheap: called after nearly every change. */
  renderHeader(): void
  renderActivity(): void
  renderQuickTools(): void
  renderGoalClock(): void
  renderClaudeSuggestion(): void
  renderWorkViewButton(): void
  hideGoalPreview(): void
  setComposerPanel(kind: 'queue' | 'questions' | null, remember?: boolean): void
  fitQuestionLayout(): void
  /** A new message waits in the queue: shows where it went. */
  flashQueueButton(): void
  /** New text may move the view: the run has not failed or ended. */
  chatFollowAllowed(): boolean
  webSearchMode(): WebSearchMode
  setWebSearchMode(mode: WebSearchMode): void
  /** Shows a queue row's whole text after a long press. */
  queuePreviewStart(event: PointerEvent, text: string): void
  planAction(item: TimelineItem): TemplateResult | string
  applyTaskActivity(event: TimelineEvent): void
  /** Lets the task tracker of the open session ask the host at its next chance. */
  refreshTaskActivity(): void
  updateCodexTaskPanel(sid: string): void
  updateClaudeTaskPanel(sid: string, task: AgentTask): void
  updateClaudeTaskMessages(sid: string, taskId: string): void
  updateClaudeTaskOutput(sid: string, task: AgentTask): void
  updateClaudeSideQuestions(sid: string, item: SideQuestion): void
  claudeCommandLibrary(filter?: string): void
  claudeConversationRewind(id: string): Promise<void>
  claudeFileRestore(id: string): Promise<void>
  showClaudeSideQuestions(sid: string): void
  codexTaskStatus(status: string): string

  // terminal/
  openTerminal(): void
  /** Switches the open session between its messages and the terminal of its agent. */
  toggleSessionTerminal(): void
  restoreSessionWorkView(): void
  sendWorkViewKey(bytes: string): void
  renderTerminalTabs(): void
  clearTerminalSelections(): void
  terminalFontSize(): number
  setTerminalFontSize(px: number): void
  cancelTerminalGesture(): void
  removeDeletedSessionTerminals(ids: string[]): void
  renderSshHome(): void
  /** A connection has gone or is back: the files on screen go and come with it. */
  followSshConnections(): void
  /** The connected terminal of a server, else a new one. */
  openServerTerminal(profileId: string): void
  showTmuxConnections(profileId: string): void
  hasConnectedTerminal(profileId: string): boolean
  /** Closes the terminals of a server that has been deleted, and forgets their history. */
  forgetServerTerminals(profileId: string): void

  // files/
  openProjectFiles(): void
  closePdfReader(): void
  closeRichDocument(): void
  /** Takes every document off the screen, without a question. */
  closeReaders(): void
  /** The same, unless an edit is not saved: then it asks and gives false, and `later` follows if the user leaves. */
  leaveReaders(later: () => void): boolean
  openReadOnlyDocument(data: DocumentPayload): void
  openPdfReader(data: DocumentPayload, options?: ReaderOptions): Promise<void>
  /** `writer` is the session that wrote the link, where that is not the open one. */
  showConversationLink(href: string, writer?: string): void
  showCustomServiceForward(href: string, profileId?: string): void
  showGlobalDownloads(completedId?: string): void
  readerFontSize(): number
  setReaderFontSize(px: number): void

  // gateway/
  /** Fills `gateway-config-root`, which a server's workspace leaves empty. */
  loadGatewayConfiguration(profileId: string): Promise<void>

  // sharing/
  showSessionSharing(sid: string): void
  /** Folds a guest's list of those who take part. Says whether it was open. */
  closeSharedSeats(): boolean

  // agent-config/
  sessionSettings(): void
  /** The settings of a session as they will be: what waits to be applied counts already. */
  effectiveSessionSettings(session: SessionState): SessionState
  showClaudeMcpServers(): void
  resumeMcpOAuth(): Promise<void>

  // groups/
  showAgentGroup(gid: string): Promise<void>
  openPreferredGroupChat(): void | Promise<void>
  /** The conversation id of the group that a start in the groups' view goes back to; else empty. */
  groupToResume(): string
  setChatSidebarMode(mode: 'sessions' | 'groups'): void
  syncGroupNavigation(): void
  synchronizeGroupSessionReads(): void
  renderGroupBadges(): void
  renderGroupAttachments(): void
  addGroupAttachment(sid: string, item: AttachmentItem): void
  groupAttachments(sid: string): AttachmentItem[]
  homeGroupSessions(): GroupHomeEntry[]
  /** Reads the group chats of the home page again, if that is due. */
  refreshHomeGroups(): void
  /** Says whether a group chat on screen has taken the text. */
  insertGroupPrompt(text: string): boolean

  // settings/
  appSettings(section?: string): void
  toggleSettingsDrawer(open: boolean): void
  showAbout(): void
  showAppUpdate(): void
}

export const hooks: Partial<Hooks> = {}

/** A room opens its doors: most when the page starts, a reader or a viewer when it is first shown. */
export function provide(doors: Partial<Hooks>): void {
  Object.assign(hooks, doors)
}

/** What the native part, the desktop shell and the share client call by name on the page's global object. */
export function publish(functions: Partial<PageFunctions & SharedPageFunctions>): void {
  Object.assign(globalThis, functions)
}
