import type { Json } from './json'

// Shells on servers. A channel lives in the native part, and so outlives the page.

/** Comes in place of a result while the server's host key is not trusted. */
export interface HostKeyPrompt {
  needsTrust: true
  /** Another key was trusted before. */
  changed: boolean
  host: string
  port: number
  fingerprint: string
}

export type ChannelState = 'connected' | 'reconnecting' | 'suspended' | 'disconnected'

export interface SshChannelInfo {
  id: string
  /** The server's. */
  name: string
  profileId: string
  /** Among the terminals of its server. */
  number?: number
  /** Missing means "connected". */
  state?: ChannelState
  /** Why it is disconnected. */
  error?: string
  /** The conversation whose CLI it shows. */
  sessionId?: string
  /** The name of the tmux session that it shows. */
  tmuxTarget?: string
  keepConnection?: boolean
  columns?: number
  rows?: number
}

export interface ChannelRead {
  /** What has come since the snapshot or the last read. */
  data?: string
  state?: ChannelState
  error?: string
}

/** Names an agent's CLI on a Windows host, which has no tmux. What else the host adds is handed on. */
export interface WindowsCliTarget {
  kind: 'windows-cli'
  session_id: string
  thread_id: string
}

export interface TmuxSessionRow {
  name: string
  /** What "stop" takes, if that is not the name: an id, which another session may have after a restart of tmux. */
  target?: string
  windows: number
  attached: boolean
}

export interface TmuxList {
  installed: boolean
  sessions: TmuxSessionRow[]
  /** What was to be stopped was not there. A phone doesn't say. */
  missing?: boolean
}

export interface ChannelCalls {
  sshConnect(profile: string, columns: number, rows: number): SshChannelInfo | HostKeyPrompt
  /** Into a tmux session, which it makes only if told to. On a phone the way there is typed. */
  sshConnectTmux(
    profile: string,
    columns: number,
    rows: number,
    name: string,
    create: boolean,
  ): SshChannelInfo | HostKeyPrompt
  sshConnectCli(
    profile: string,
    columns: number,
    rows: number,
    target: Json<WindowsCliTarget>,
  ): SshChannelInfo | HostKeyPrompt
  sshTrust(profile: string, fingerprint: string): void
  /** "list" takes an empty target. "stop" answers with what is left. */
  sshTmux(profile: string, action: 'list' | 'stop', target: string): TmuxList | HostKeyPrompt
  sshLatency(channel: string): { ms: number }
  sshKeepConnection(channel: string, keep: boolean): void
}

export interface ChannelGetters {
  sshSessions(): Json<SshChannelInfo[]>
  /** All output that is kept, for a new emulator. Reads go on behind it. */
  sshSnapshot(channel: string): Json<{ data: string }>
  sshRead(channel: string): Json<ChannelRead>
}

export interface ChannelCommands {
  sshInput(channel: string, text: string): void
  /** What an emulator answers to a program. Of several pages that show the terminal, one is heard. */
  sshAnswer(channel: string, text: string): void
  sshResize(channel: string, columns: number, rows: number): void
  sshClose(channel: string): void
  /** The next operation on this server logs in anew. Nothing that runs there ends. */
  sshLogInAgain(profile: string): void
  sshBindSession(channel: string, sid: string): void
  sshBindTmux(channel: string, name: string): void
}
