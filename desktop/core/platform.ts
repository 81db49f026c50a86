import type {
  RemoteSetupReply,
  RemoteSystem,
  SetupAction,
  SshKey,
  TmuxSessionRow,
  WindowsCliTarget,
} from '../../src/shell/bridge'

// All that the core asks of the world. It speaks of meanings, not of command lines, so that a machine can be
// made up. Whatever goes wrong is a `Failure`.

export interface Platform {
  /** A stored record. One that is not `sound` counts as missing, and is never written over. */
  read<T>(name: string, sound: (value: unknown) => boolean): T | undefined
  write(name: string, value: unknown): void
  /** Makes a secret fit to be stored. */
  seal(secret: string): string
  unseal(sealed: string): string

  /** A private key: RSA 3072. */
  makeKey(passphrase: string): Promise<string>
  readKey(privateKey: string, passphrase: string): PublicKey

  /** Opens a connection and closes it again. */
  reach(host: string, port: number): Promise<void>
  /** Verifies TLS and follows no redirect. */
  request(origin: string, request: HttpRequest): Promise<HttpReply>
  login(login: Login): Promise<Machine>

  log(operation: string, profile: string, code: string): void
}

export type PublicKey = Pick<SshKey, 'type' | 'fingerprint' | 'publicKey'>

export type Credentials = { password: string } | { privateKey: string; passphrase: string }

export interface Login {
  host: string
  port: number
  username: string
  system: RemoteSystem
  wslDistribution: string
  credentials: Credentials
  /** Asked before any credential is sent. After a no the login fails. */
  trusts(fingerprint: string): boolean
}

export type Bytes = AsyncIterable<Uint8Array>

export interface HttpRequest {
  method: string
  /** With its query. */
  path: string
  headers: Record<string, string>
  body?: string | Bytes
  signal?: AbortSignal
}

export interface HttpReply {
  status: number
  contentType: string | null
  body: Bytes
}

/** One login on a server. */
export interface Machine {
  /** Resolves when the connection is gone, for whatever reason. */
  closed: Promise<void>
  close(): void
  /** One round trip. */
  ping(): Promise<void>

  /** To a port of the server's own loopback address. */
  request(port: number, request: HttpRequest): Promise<HttpReply>
  /** Opens a connection from the server and closes it again. */
  reach(host: string, port: number): Promise<void>
  /** Listens on this computer's 127.0.0.1. The local port 0 takes any that is free. */
  forward(localPort: number, remoteHost: string, remotePort: number): Promise<Listener>

  shell(options: ShellOptions): Promise<Shell>
  /** Null without tmux. */
  tmuxSessions(): Promise<TmuxSessionRow[] | null>
  /** False where none has that name. */
  stopTmux(name: string): Promise<boolean>

  files: MachineFiles
  /** Lets a key log in as this user. Twice is as once. */
  authorize(publicKey: string): Promise<void>

  /** Installs one tool at a time. Fails only where the connection does: a refusal is a reply. */
  setup(
    action: SetupAction,
    body: object,
    progress: (percent: number, label: string) => void,
  ): Promise<MachineReply>
}

/** A deploy answers with the connector's token, which stays in the core, and with the folder for new projects. */
export type MachineReply = RemoteSetupReply & { token?: string; projectRoot?: string }

export interface Listener {
  port: number
  close(): void
}

export interface ShellOptions {
  columns: number
  rows: number
  /** Attaches to the tmux session of this name. */
  tmux?: string
  /** Where it isn't there, it is made. */
  create?: boolean
  /** Runs an agent's CLI on a Windows host in place of a shell. */
  cli?: WindowsCliTarget
  output(text: string): void
  /** A shell that closes without having `exited` has lost its connection. */
  ended(exited: boolean): void
}

export interface Shell {
  write(text: string): void
  resize(columns: number, rows: number): void
  close(): void
}

export interface FileFacts {
  kind: 'file' | 'folder' | 'link' | 'other'
  size: number
  /** The permission bits. */
  mode: number
}

/** None of these follows a link in the last part of a path, unless it says so. */
export interface MachineFiles {
  /** The absolute path, with all links followed. "." is the home folder. */
  resolve(path: string): Promise<string>
  /** Null where there is nothing. */
  facts(path: string): Promise<FileFacts | null>
  /** A server may never come to the end: `signal` gives it up. */
  list(folder: string, signal: AbortSignal): Promise<(FileFacts & { name: string })[]>
  /** At most `limit` bytes. */
  read(file: string, limit: number): Promise<Uint8Array>
  makeFolder(path: string, mode?: number): Promise<void>
  rename(path: string, target: string): Promise<void>
  copyFile(file: string, target: string, mode: number): Promise<void>
  /** Makes a link that says what this one says. */
  copyLink(link: string, target: string): Promise<void>
  /** A file or a link. */
  remove(path: string): Promise<void>
  /** An empty one. */
  removeFolder(path: string): Promise<void>
}
