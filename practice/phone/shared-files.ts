/*
 * Takes chosen files as one pending batch, turns that batch into an upload once a destination is
 * named, and lets the upload advance by the clock. The batch lies under 'shared-files' until
 * startSharedUpload moves it to 'uploads' under the same id, or dismissSharedFiles drops it.
 * uploads() brings each row up to date through asItStands, so cancelling and clearing decide on
 * the current status.
 */
import { Failure } from '../../desktop/core/failure'
import { newId } from '../../desktop/core/kept'
import { chooseFiles } from '../../desktop/page/choosers'
import type { NativeUploadTask, SharedFilesBatch } from '../../src/shell/bridge'
import { type PhoneFamily, sayInstead } from './family'

/** The practice phone keeps the names of the files, not their bytes. */
export interface PendingFiles extends SharedFilesBatch {
  names?: string[]
}

type Upload = NativeUploadTask & { time: number }

const uploadTime = 4_000

/** Files that wait for a destination, and their uploads in the background, which send nothing. */
export const sharedFiles: PhoneFamily = ({ link, memory }) => {
  const pending = () => memory.get<PendingFiles | null>('shared-files', null)
  const uploads = () => memory.get<Upload[]>('uploads', []).map(asItStands)
  const runs = ({ status }: Upload) => status === 'uploading'

  return {
    calls: {
      async pickUploadDestination() {
        const files = await chooseFiles(link.page, { multiple: true })
        const largest = Math.max(...files.map(({ size }) => size))
        const names = files.map(({ name }) => name)
        memory.set('shared-files', { id: newId(), count: files.length, busy: false, largest, names })
      },

      async startSharedUpload(id, batch, profile, target, path, session) {
        const { profiles } = await link.call(id, 'profiles', 'list', '{}')
        // Read after the await, so a batch dismissed or replaced in the meantime is refused below.
        const files = pending()
        if (files?.id !== batch) throw new Failure('这批文件已不存在，请重新分享')
        const items = (files.names ?? []).map(name => {
          // For a.png without a path this gives uploads/a.png in a session and ./a.png otherwise;
          // with the path docs it is docs/a.png.
          const absolutePath = `${path || (session ? 'uploads' : '.')}/${name}`
          return { kind: 'file' as const, name, path: absolutePath, absolutePath, directoryOnly: !session }
        })
        const server = profiles.find(row => row.id === profile)?.name
        const task = { id: batch, status: 'uploading', time: Date.now(), server, profile, target, session }
        // The result is stored from the start, though globalUploads withholds it while the upload
        // runs.
        memory.set('uploads', [...uploads(), { ...task, result: { items } }])
        memory.set('shared-files', null)
      },

      cancelGlobalUpload(_id, task) {
        const cancelled = { status: 'cancelled', detail: '已取消', result: undefined }
        memory.set(
          'uploads',
          uploads().map(row => (row.id === task && runs(row) ? { ...row, ...cancelled } : row)),
        )
      },
      clearGlobalUploads: () => memory.set('uploads', uploads().filter(runs)),

      savePreviewImage(_id, name) {
        sayInstead(link, `手机会把 ${name} 存入相册`)
        return { folder: 'Pictures/Vantle' }
      },
    },

    direct: {
      pendingSharedFiles: () => JSON.stringify(pending() ?? {}),
      dismissSharedFiles(batch) {
        // The id has to match, so a late dismissal can't drop a newer batch.
        if (pending()?.id === batch) memory.set('shared-files', null)
      },
      globalUploads: () =>
        JSON.stringify(uploads().map(row => (runs(row) ? { ...row, result: undefined } : row))),
    },
  }
}

/** An upload goes on by the clock, so that it needs no page to drive it. */
function asItStands(upload: Upload): Upload {
  // A cancelled upload ends here; without this its kept time would carry it on to completed.
  if (upload.status !== 'uploading') return upload
  // 1000 ms of 4000 gives 25; from 4000 ms on it counts as completed.
  const percent = Math.floor((100 * (Date.now() - upload.time)) / uploadTime)
  return percent < 100
    ? { ...upload, percent, detail: `正在上传 · ${percent}%` }
    : { ...upload, percent: undefined, status: 'completed', detail: '练习：上传已完成，没有发送任何文件' }
}
