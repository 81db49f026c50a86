import type { Json } from './json'

export interface SshFileRow {
  name: string
  /** Also of a link that leads to a folder. */
  directory: boolean
  link: boolean
  /** As `ls -l` writes them. */
  permissions: string
  size: number
}

export interface SshFileRequest {
  action: 'list' | 'read' | 'mkdir' | 'rename' | 'copy' | 'delete'
  /** "." is where the login begins. */
  path: string
  /** Of "list": how many rows are shown already. */
  offset?: number
  /** Of "rename" and "copy": the new path. */
  target?: string
  recursive?: boolean
}

export interface SshFileListing {
  /** Resolved. */
  path: string
  entries: SshFileRow[]
  more: boolean
}

/** A listing for "list", `text` for "read", else nothing. */
export type SshFileReply = Partial<SshFileListing> & { text?: string }

export interface SshFileCalls {
  sshFiles(profile: string, request: Json<SshFileRequest>): SshFileReply
}
