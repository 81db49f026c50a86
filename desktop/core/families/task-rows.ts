import type { ServerTask } from '../../../src/shell/bridge'
import { failureDetails } from '../failure'
import type { Ground } from '../family'
import { type Kept, kept, newId, rowsOf, withRow } from '../kept'
import { type Server, sameLogin } from '../server-store'

export type TaskRow = ServerTask & { id: string }

const keptRows = 100

const isOpen = ({ status }: TaskRow) => status === 'running' || status === 'remotePending'

/** The runs of remote setup, oldest first. Every row comes to an end: an open one blocks its server's page. */
export class TaskRows {
  all: TaskRow[]
  #ground: Ground
  #stored: Kept<TaskRow[]>

  constructor(ground: Ground) {
    const { platform, servers } = ground
    const sound = rowsOf({ id: 'string', profile: 'string', status: 'string', time: 'number' })
    this.#ground = ground
    this.#stored = kept<TaskRow[]>(platform, 'tasks', [], sound, rows =>
      rows.filter(row => servers.lasts(row.profile)),
    )
    this.all = this.#stored.value
    for (const { id, status } of this.all) {
      if (status === 'running') this.end(id, 'interrupted', '应用已重启，结果未知，请重新检测')
    }
    servers.watch((before, after) => {
      if (after && sameLogin(before, after)) return
      for (const { id } of this.pending(before))
        this.end(id, 'interrupted', '服务器已修改或删除，不再等待结果')
    })
  }

  begin({ id: profile, name }: Server, action: string): string {
    const row: TaskRow = {
      id: newId(),
      profile,
      server: name,
      action,
      status: 'running',
      time: Date.now(),
      detail: '',
    }
    const surplus = this.all.filter(row => !isOpen(row)).slice(0, Math.max(0, this.all.length + 1 - keptRows))
    this.#store([...this.all.filter(row => !surplus.includes(row)), row])
    return row.id
  }

  /** Those that the host has taken over. */
  pending(server: Server): TaskRow[] {
    return this.all.filter(({ profile, status }) => profile === server.id && status === 'remotePending')
  }

  /** Of an open row. It is not worth a write to the disk. */
  progress(id: string, percent: number, detail: string): void {
    this.all = this.#with(id, { percent, detail })
    this.#ground.changed()
  }

  handOver(id: string, managementCommandId: string, detail: string): void {
    this.#store(this.#with(id, { status: 'remotePending', managementCommandId, detail, percent: undefined }))
  }

  end(
    id: string,
    status: ServerTask['status'],
    detail: string,
    toolResults?: ServerTask['toolResults'],
  ): void {
    // The page's read mark needs a later end to have a larger value.
    const finished = Math.max(Date.now(), ...this.all.map(row => (row.finished ?? 0) + 1))
    this.#store(
      this.#with(id, { status, detail: detail.slice(0, 300), finished, toolResults, percent: undefined }),
    )
  }

  clearEnded(): void {
    this.#store(this.all.filter(isOpen))
  }

  #with(id: string, fields: Partial<TaskRow>): TaskRow[] {
    const row = this.all.find(row => row.id === id && isOpen(row))
    return row ? withRow(this.all, { ...row, ...fields }) : this.all
  }

  /** What has happened on a host is told even where it can't be written down. */
  #store(rows: TaskRow[]): void {
    this.all = rows
    this.#ground.changed()
    try {
      this.#stored.set(rows)
    } catch (error) {
      this.#ground.platform.log('globalServerTasks', '-', failureDetails(error).exception)
    }
  }
}
