import type { Beginning, Blocked, DownloadSource, Outcome, ToCore, ToPage, UploadTarget } from '../core/wire'

/** The page's way to the core: a socket and HTTP, or in tests nothing but memory. */
export interface Channel {
  /** These two hold the page up until they have their answer. */
  begin(): Beginning
  block(command: string, args: unknown[]): Blocked

  /** Opens the line, and opens it again whenever it is lost. */
  open(receiver: Receiver): void
  /** False where there is no connection. What is sent while it first opens, waits for it. */
  send(message: ToCore): boolean

  upload(
    target: UploadTarget,
    form: FormData,
    progress: (sent: number, total: number) => void,
  ): Promise<Outcome>
  /** Fails with a `Failure`. Where the file is cut short, the stream fails. */
  download(source: DownloadSource): Promise<ReadableStream<Uint8Array>>
}

export interface Receiver {
  opened(): void
  message(message: ToPage): void
  lost(): void
}
