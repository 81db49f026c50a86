import { listOf } from '../../shell/border'
import { activeServerProfile } from '../../shell/host'
import { route } from '../../shell/route'
import { unlessDead } from '../../shell/sync/dead-request'
import { api, nativeCall } from '../../shell/transport'
import type { DocumentPayload } from '../../shell/types'
import type { DocumentSaveResult } from '../text/text-save'

export interface FileEntry {
  name: string
  /** From the root. */
  path: string
  /** A blocked entry can't be read. */
  kind: 'file' | 'directory' | 'blocked'
  size?: number
  /** Unix seconds. */
  modified?: number
}

export interface DirectoryListing {
  /** As the host has normalised it. */
  path: string
  entries: FileEntry[]
  hasMore: boolean
}

/** A folder of the host from which files are read. */
export interface FileRoot {
  /** Absent for a temporary root, outside the projects: its files can only be looked at. */
  project?: string
  /** Its absolute path. */
  root: string
  /** A guest can read one file only: that of this link. */
  sharedHref?: string
}

interface ReadOptions {
  offset?: number
  hidden?: boolean
  preview?: boolean
}

export const downloadFolder = 'Download/Vantle Agent'

export const imageName = (name: string) => /\.(png|jpe?g|gif|webp)$/i.test(name)

export async function readDirectory(from: FileRoot, path: string, options: ReadOptions) {
  const reply = await unlessDead(read<Partial<DirectoryListing>>(from, path, options))
  const entries = listOf(reply.entries).filter(entry => entry.name && entry.path)
  // An empty page that promises more would be asked for again and again.
  return { path: reply.path ?? path, entries, hasMore: Boolean(reply.hasMore && entries.length) }
}

/** With `preview` the host sends the bytes, for a format that needs a viewer. */
export function readFile(from: FileRoot, path: string, preview: boolean): Promise<DocumentPayload> {
  return read(from, path, preview ? { preview } : {})
}

/** The host refuses a revision that is no longer its own. */
export function saveProjectFile(project: string, path: string, content: string, revision: string) {
  return api<DocumentSaveResult>(route`/projects/${project}/files`, { path, content, revision }, 'PUT')
}

/** A desktop saves them at once, a phone queues them. */
export async function downloadProjectFiles(project: string, paths: string[]) {
  const reply = await nativeCall('downloadProjectFiles', activeServerProfile, project, JSON.stringify(paths))
  return { count: reply?.count ?? 0, errors: listOf(reply?.errors) }
}

export async function shareProjectFiles(project: string, paths: string[]): Promise<void> {
  await nativeCall('shareProjectFiles', activeServerProfile, project, JSON.stringify(paths))
}

async function read<T>(from: FileRoot, path: string, options: ReadOptions): Promise<T> {
  const { project, root, sharedHref } = from
  const { offset = 0, hidden = false, preview = false } = options
  const guest = globalThis.VantleShare
  if (guest) return api(route`/sessions/${guest.sessionId}/linked-file`, { href: sharedHref, preview })
  if (!project) return api('/files/open', { root, path, ...options })
  const query = route`?path=${path}&offset=${offset}&limit=100&hidden=${hidden}`
  return api(route`/projects/${project}/files` + (preview ? '/preview' : '') + query)
}
