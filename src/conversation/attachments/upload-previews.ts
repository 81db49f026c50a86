/** A picked image on its way to the host. */
export interface UploadPreview {
  /** A small copy, as a data address. */
  src: string
  percent: number
}

/** The images of each pick by their place in it, under `attachmentBatchKey`, while they are sent. */
export const attachmentPreviews = new Map<string, Map<number, UploadPreview>>()

export function attachmentBatchKey(profile: string, sid: string): string {
  return JSON.stringify([profile, sid])
}
