import type { Calls, Commands, Getters, RequestErrorDetails, SshKeyReply } from '../../src/shell/bridge'
import type { OutputPiece } from './output'

// What passes between the core and the page half. All of it is JSON.

/** The contract's operations, and those that only the page half knows. */
export interface CoreCalls extends Calls {
  /** `sshKeyImport`, once the user has picked the file. */
  importKey(name: string, passphrase: string, privateKey: string): SshKeyReply
}

export interface CoreCommands extends Commands {
  /** From now on the page is sent what follows this count of a channel's output. */
  followOutput(channel: string, count: number): void
  /** The page has missed some output. A full-screen program is made to draw its screen anew. */
  redrawScreen(channel: string): void
  /** The same, at once. */
  outputAfter(channel: string, count: number): OutputPiece
  focusChanged(focused: boolean): void
  /** A page that nobody can see reads no output. */
  hiddenChanged(hidden: boolean): void
}

export type ToCore = { call: string; id: string; args: unknown[] } | { command: string; args: unknown[] }

export interface Outcome {
  value?: unknown
  error?: RequestErrorDetails
}

export type ToPage =
  | { copy: Copy }
  | ({ reply: string } & Outcome)
  | { channel: string; output: OutputPiece }
  | { notice: Notice }

/** What the getters read in the page. */
export interface Copy {
  /** A later copy has a higher one. */
  number: number
  /** A getter that takes an id has a table of its answers. */
  getters: Partial<Record<keyof Getters, unknown>>
}

/** What a page asks for before anything else. */
export interface Beginning {
  calls: string[]
  commands: string[]
  blocking: string[]
  copy: Copy
}

/** The answer to a blocking command. */
export type Blocked = Outcome & { copy: Copy }

/** Something has happened in a session while nobody was looking. */
export interface Notice {
  kind: 'complete' | 'attention' | 'failure'
  profile: string
  sid: string
  title: string
  body: string
}

export interface UploadTarget {
  profile: string
  sid: string
  kind: string
}

export interface DownloadSource {
  profile: string
  project: string
  path: string
}
