import { assert, test } from 'vitest'
import type { AppUpdateState } from '../shell/bridge'
import { updateDisplay } from './update-state'

const release = { version: '2.0', sizeBytes: 50 * 2 ** 20 }
const known = { channel: 'server', release, percent: 40, received: 2 ** 19, total: 2 ** 21 } as const

test('each state has its bar, its size and its next step', () => {
  const [part, whole] = ['0.5 MB / 2.0 MB', '完整包 50.0 MB']
  const cases: [status: string, bar: string | number, size: string, step?: string][] = [
    ['checking', 'none', part],
    ['queued', 'no value', part, '暂停下载'],
    ['downloading', 40, part, '暂停下载'],
    ['rebuilding', 40, part, '暂停下载'],
    ['verifying', 'no value', part, '暂停下载'],
    ['cancelling', 'no value', part, '暂停下载, disabled'],
    ['paused', 'none', whole, '继续下载'],
    ['error', 'none', whole, '继续下载'],
    ['ready', 'none', whole, '安装更新'],
    ['unheard of', 'none', whole, '下载更新'],
  ]
  for (const [status, ...expected] of cases) {
    const { progress, size, step } = updateDisplay({ ...known, status } as AppUpdateState, 'server')
    const bar = progress ? (progress.percent ?? 'no value') : 'none'
    const steps = step ? [step.possible ? step.text : `${step.text}, disabled`] : []
    assert.deepEqual<unknown>([bar, size, ...steps], expected, status)
  }
  assert.isUndefined(updateDisplay({ status: 'error' }, 'server').step, 'no release, no download')
})

test('another channel must be checked before a download, but what is ready can be installed', () => {
  const paused = updateDisplay({ ...known, status: 'paused' }, 'github')
  assert.deepEqual([paused.detail, paused.step?.possible], ['渠道已切换，请检查该渠道的更新', false])
  const ready = updateDisplay({ ...known, status: 'ready', detail: '已就绪' }, 'github')
  assert.deepEqual([ready.detail, ready.step?.possible], ['已就绪', true])
})
