import type { Empty, Json } from './json'
import type { ProfileList } from './profiles'

/** A key of this device. Its private half never reaches the page. */
export interface SshKey {
  id: string
  name: string
  type: string
  fingerprint: string
  publicKey: string
}

export interface SshKeyReply {
  keys: SshKey[]
  createdId?: string
  profiles?: ProfileList
}

export interface SshKeyForm {
  profileId: string
  /** Empty for a new key. */
  id: string
  name: string
  passphrase: string
  /** The server's, typed again to install a key. */
  password?: string
}

export interface SshKeyBodies {
  list: Empty
  generate: SshKeyForm
  install: SshKeyForm
  use: { id: string; profileId: string }
  rename: SshKeyForm
  delete: { id: string }
}

export type SshKeyAction = keyof SshKeyBodies

export interface SshKeyCalls {
  sshKeys(action: SshKeyAction, body: Json<SshKeyBodies[SshKeyAction]>): SshKeyReply
  /** The user picks the file. */
  sshKeyImport(name: string, passphrase: string): SshKeyReply
}
