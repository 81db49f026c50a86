import type { Empty, Json } from './json'

export type RemoteSystem = 'linux' | 'windows' | 'wsl'

/** A server as the screens see it: of its credentials only whether they are there. */
export interface ServerProfile {
  id: string
  name: string
  host: string
  port: number
  username: string
  auth: 'password' | 'key'
  /** Missing means "linux". */
  remoteSystem?: RemoteSystem
  /** The connector's port on the host. Missing means 18866. */
  agentPort?: number
  /** Missing or empty means "Ubuntu". */
  wslDistribution?: string
  /** Without a trailing slash; empty without a connector. "ssh://…" is a tunnel to `agentPort`. */
  apiUrl: string
  paired: boolean
  /** Of the host key that the user has trusted. */
  fingerprint?: string
  /** The local SSH key that it logs in with. */
  keyId?: string
  hasPassword?: boolean
  hasKey?: boolean
  hasPassphrase?: boolean
  /** Proposed as the parent of new projects. */
  projectRoot?: string
}

export interface ProfileList {
  profiles: ServerProfile[]
  activeId: string
}

/** What a save sends. An empty credential keeps the stored one. */
export interface ProfileForm {
  /** Empty for a new profile. */
  id: string
  name: string
  host: string
  port: number
  username: string
  auth: ServerProfile['auth']
  remoteSystem: RemoteSystem
  agentPort: number
  wslDistribution: string
  apiUrl: string
  password: string
  privateKey: string
  passphrase: string
  clearCredentials: boolean
}

export interface ProfileBodies {
  list: Empty
  save: ProfileForm
  delete: { id: string }
  activate: { id: string }
  pair: { id: string; code: string }
  unpair: { id: string }
}

export type ProfileAction = keyof ProfileBodies

/** The active profile. */
export interface BridgeSettings {
  profileId: string
  paired: boolean
  /** Its connector's address. */
  server: string
}

export interface ProfileCalls {
  profiles(action: ProfileAction, body: Json<ProfileBodies[ProfileAction]>): ProfileList
  /** Pairs the active profile with the connector at this address. */
  pair(address: string, code: string): void
}

export interface ProfileGetters {
  settings(): Json<BridgeSettings>
}

export interface ProfileCommands {
  /** Forgets the pairing of the active profile. */
  logout(): void
}
