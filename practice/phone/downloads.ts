/*
 * Keeps download tasks as a list in the phone's memory and works out their progress from the clock
 * whenever they are read. Starting a download notes when it begins; tasks() passes each kept row
 * through asItStands, so reading, cancelling, clearing and opening see the same state. No timer
 * runs, and a reload doesn't interrupt a task.
 */
import { Failure } from '../../desktop/core/failure'
import { newId } from '../../desktop/core/kept'
import type { DownloadTask } from '../../src/shell/bridge'
import { type PhoneFamily, sayInstead } from './family'

/** A task without `starts` stays as it is. */
interface Download extends DownloadTask {
  starts?: number
  cancelled?: number
}

const downloadTime = 3_000
const cancelTime = 600

/** Downloads in the background, one after the other, and the system's share sheet. Neither saves a byte. */
export const downloads: PhoneFamily = ({ link, memory }) => {
  const tasks = () => memory.get<Download[]>('downloads', []).map(asItStands)
  const runs = ({ status }: Download) => ['queued', 'downloading', 'cancelling'].includes(status)
  const namesOf = (paths: string) =>
    (JSON.parse(paths) as string[]).map(path => path.split('/').at(-1) ?? path)

  return {
    calls: {
      async downloadProjectFiles(id, profile, _project, paths) {
        const { profiles } = await link.call(id, 'profiles', 'list', '{}')
        const server = profiles.find(row => row.id === profile)?.name ?? ''
        const names = namesOf(paths)
        // Read after the await, so that a change made while the profiles were fetched isn't
        // overwritten below.
        const all = tasks()
        for (const name of names) {
          // A file begins when the last running one ends. With nothing running at time 0, two
          // files get starts 0 and 3000, since the loop pushes the first before it looks at the
          // second.
          const starts = Math.max(
            Date.now(),
            ...all.filter(runs).map(task => (task.starts ?? 0) + downloadTime),
          )
          const taken = all.filter(task => task.name === name).length
          // Rows of the same name count until they are cleared. A second a.txt is saved as a
          // (1).txt; a name without an ending gets the number at its end.
          const savedName = taken ? name.replace(/(\.[^.]*)?$/, ending => ` (${taken})${ending}`) : undefined
          all.push({ id: newId(), name, savedName, server, status: 'queued', starts })
        }
        memory.set('downloads', all)
        return { count: names.length, errors: [] }
      },

      cancelGlobalDownload(_id, task) {
        const cancel = (row: Download) => ({ ...row, status: 'cancelling', cancelled: Date.now() })
        memory.set(
          'downloads',
          tasks().map(row => (row.id === task && runs(row) ? cancel(row) : row)),
        )
      },
      clearGlobalDownloads: () => memory.set('downloads', tasks().filter(runs)),

      openDownloadedFile(_id, task, location) {
        const found = tasks().find(({ id, status }) => id === task && status === 'completed')
        if (!found) throw new Failure('下载记录已不存在')
        sayInstead(link, `手机会打开 ${location ? 'Download/Vantle Agent' : (found.savedName ?? found.name)}`)
      },

      shareProjectFiles: (_id, _profile, _project, paths) =>
        sayInstead(link, `手机会为 ${namesOf(paths).length} 个文件打开系统分享`),
    },

    direct: { globalDownloads: () => JSON.stringify(tasks()) },
  }
}

/** A download goes on by the clock, so that it needs no page to drive it. */
function asItStands(task: Download): Download {
  const { starts, cancelled } = task
  const stands = (status: string, detail: string, percent?: number) => ({ ...task, status, detail, percent })
  // Checked first, because a cancelled task still has its starts and would otherwise go on to
  // completed.
  if (cancelled) {
    return Date.now() < cancelled + cancelTime
      ? stands('cancelling', '正在取消…')
      : stands('cancelled', '已取消')
  }
  if (starts === undefined) return task
  // 1500 ms after starts gives 50. Before starts the value is negative, as floor turns even -0.03
  // into -1, and so reads as queued.
  const percent = Math.floor((100 * (Date.now() - starts)) / downloadTime)
  if (percent < 0) return stands('queued', '等待下载')
  if (percent < 100) return stands('downloading', `正在下载 · ${percent}%`, percent)
  return stands('completed', '练习：下载已完成，没有保存任何文件')
}
