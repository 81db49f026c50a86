import { Failure } from '../../desktop/core/failure'
import type { AppUpdateState, UpdateChannel } from '../../src/shell/bridge'
import { type PhoneFamily, sayInstead } from './family'

/** The last command. Everything after it goes by the clock, so that it needs no page to drive it. */
interface Update {
  action?: 'check' | 'download' | 'pause'
  channel: UpdateChannel
  time: number
  /** The share of the download that was there by then. */
  done: number
}

const release = { version: '0.2.0', sizeBytes: 48.6 * 2 ** 20 }
/** Of the incremental package. */
const total = 12.4 * 2 ** 20
/** In ms. */
const stepTime = 1_000
const downloadTime = 5_000

/** An update that passes through all its states, and installs nothing. The channel "github" has no release. */
export const updates: PhoneFamily = ({ link, memory }) => {
  const last = () => memory.get<Update>('update', { channel: 'server', time: 0, done: 0 })
  return {
    calls: {
      appUpdate(_id, action, channel) {
        const state = asItStands(last())
        if (action === 'install') {
          if (state.status !== 'ready') throw new Failure('更新还没有下载完成')
          sayInstead(link, `手机会请系统安装 ${release.version}`)
          return
        }
        if (action !== 'check' && !state.release) throw new Failure('请先检查更新')
        const done = action === 'check' ? 0 : (state.received ?? 0) / total
        memory.set('update', { action, channel, time: Date.now(), done })
      },
    },
    direct: { appUpdateState: () => JSON.stringify(asItStands(last())) },
  }
}

function asItStands({ action, channel, time, done }: Update): AppUpdateState {
  const passed = Date.now() - time
  if (!action) return { status: 'idle', channel }
  if (action === 'check') {
    if (passed < stepTime) return { status: 'checking', channel, detail: '正在检查更新…' }
    if (channel === 'github') return { status: 'error', channel, detail: '练习：此渠道还没有发布制品' }
    return { status: 'idle', channel, release, detail: '发现新版本，可下载增量包' }
  }

  const state = (status: AppUpdateState['status'], detail: string, share: number, percent = 100 * share) => {
    return { status, detail, channel, release, total, received: share * total, percent: Math.floor(percent) }
  }
  if (action === 'pause') {
    return passed < stepTime ? state('cancelling', '正在暂停…', done) : state('paused', '下载已暂停', done)
  }
  if (passed < stepTime) return state('queued', '等待下载…', done)
  const share = done + (passed - stepTime) / downloadTime
  if (share < 1) return state('downloading', '正在下载增量包', share)
  const steps = ((share - 1) * downloadTime) / stepTime
  if (steps < 1) return state('rebuilding', '正在合成完整安装包', 1, 100 * steps)
  return steps < 2 ? state('verifying', '正在验证签名', 1) : state('ready', '更新已就绪', 1)
}
