import type { AttachmentItem } from '../types'
import type { Json } from './json'

// Files between the device and a host. A chooser that the user dismisses fails with "cancelled".

export type UploadKind = 'image' | 'file'

/** What became of the files of one pick. */
export interface UploadResult {
  items: AttachmentItem[]
  /** Messages for the user, one for each file that failed. */
  errors: string[]
}

/** Files from outside the page, which the native part keeps until the user has said where they go. */
export interface SharedFilesBatch {
  id: string
  count: number
  /** The native part is uploading it already. */
  busy: boolean
  /** Size of the largest file. */
  largest: number
}

/** An upload that the native part goes on with while the page sleeps. */
export interface NativeUploadTask {
  id: string
  status: string
  server?: string
  title?: string
  time?: number
  detail?: string
  percent?: number
  result?: { items: AttachmentItem[] }
  paths?: string[]
  /** The files go to the session `target`, not into a folder. */
  session?: boolean
  profile?: string
  target?: string
}

export interface DownloadTask {
  id: string
  name: string
  /** Where it differs from `name`. */
  savedName?: string
  server: string
  detail?: string
  /** "queued", "downloading" and "cancelling" run, "completed" is a success, anything else an end without. */
  status: string
  percent?: number
}

export interface TransferCalls {
  /** `count`: how many files may still come. */
  pickMany(sid: string, kind: UploadKind, count: string): UploadResult
  pick(sid: string, kind: UploadKind): UploadResult | AttachmentItem
  upload(sid: string): UploadResult | AttachmentItem
  /** The picked files become the pending batch. */
  pickUploadDestination(sid: string, kind: 'file'): void
  startSharedUpload(batch: string, profile: string, target: string, path: string, toSession: boolean): void
  cancelGlobalUpload(task: string): void
  clearGlobalUploads(): void

  /** A desktop saves them at once, a phone queues them. */
  downloadProjectFiles(
    profile: string,
    project: string,
    paths: Json<string[]>,
  ): { count: number; errors: string[] }
  shareProjectFiles(profile: string, project: string, paths: Json<string[]>): void
  cancelGlobalDownload(task: string): void
  clearGlobalDownloads(): void
  /** With `location` it opens the folder. */
  openDownloadedFile(task: string, location: boolean): void
  saveTextDocument(name: string, text: string): { saved: boolean; cancelled: boolean }
  savePreviewImage(name: string, dataUrl: string): { folder: string }
}

export interface TransferGetters {
  pendingSharedFiles(): Json<Partial<SharedFilesBatch>>
  globalUploads(): Json<NativeUploadTask[]>
  globalDownloads(): Json<DownloadTask[]>
}

export interface TransferCommands {
  dismissSharedFiles(batch: string): void
}
