import type { AppUpdateState, UpdateChannel } from '../shell/bridge'

/** What the update page shows of a state. */
export interface UpdateDisplay {
  /** The channel is locked, and nothing new can be begun. */
  busy: boolean
  detail: string
  /** Absent: no bar. Without `percent`: a bar without a value. */
  progress?: { percent?: number }
  size: string
  /** The step that is offered besides a check. */
  step?: { action: 'download' | 'pause' | 'install'; text: string; possible: boolean }
}

const underWay = ['queued', 'downloading', 'rebuilding', 'verifying', 'cancelling']

/** `chosen` is the channel of the page's list: the native part hears of it with the next command. */
export function updateDisplay(state: Partial<AppUpdateState>, chosen: UpdateChannel): UpdateDisplay {
  const { status = 'idle', channel, release, percent, received, total } = state
  const transfers = underWay.includes(status)
  const busy = transfers || status === 'checking'
  const switched = Boolean(channel) && channel !== chosen && !busy && status !== 'ready'
  const measured = (status === 'downloading' || status === 'rebuilding') && Number.isFinite(percent)

  function step(): UpdateDisplay['step'] {
    if (transfers) return { action: 'pause', text: '暂停下载', possible: status !== 'cancelling' }
    if (status === 'ready') return { action: 'install', text: '安装更新', possible: true }
    if (busy || !release) return undefined
    const text = status === 'paused' || status === 'error' ? '继续下载' : '下载更新'
    return { action: 'download', text, possible: (channel ?? 'server') === chosen }
  }

  function size(): string {
    if (busy && total) return `${megabytes(received)} / ${megabytes(total)}`
    return release ? `完整包 ${megabytes(release.sizeBytes)}` : ''
  }

  return {
    busy,
    detail: switched ? '渠道已切换，请检查该渠道的更新' : state.detail || '检查是否有可用的新版本',
    progress: transfers ? { percent: measured ? percent : undefined } : undefined,
    size: size(),
    step: step(),
  }
}

const megabytes = (bytes: unknown) => `${((Number(bytes) || 0) / 2 ** 20).toFixed(1)} MB`
