/*
 * Settles the reads of `pageLoad` by hand to put their answers out of order, and runs `repeatLoad`
 * on a fake clock to count its loads.
 */
import { afterEach, assert, test, vi } from 'vitest'
import { setAppForeground } from '../host'
import { pageLoad, repeatLoad } from './loads'

afterEach(() => void vi.useRealTimers())

test('an older read never replaces a newer answer or a change, and a failure keeps what is shown', async () => {
  const reads: { resolve(value: string): void; reject(error: Error): void }[] = []
  const read = () => new Promise<string>((resolve, reject) => reads.push({ resolve, reject }))
  const load = pageLoad(new AbortController().signal, read, () => {})

  const both = [load.reload(), load.reload()]
  // The second read answers first, so the first comes back with number 1 while `latest` is 2, and
  // is dropped.
  reads[1]!.resolve('newer')
  reads[0]!.resolve('older')
  await Promise.all(both)
  assert.equal(load.value, 'newer')

  const crossed = load.refresh()
  load.set('changed')
  reads[2]!.resolve('before the change')
  await crossed
  const failing = load.reload()
  reads[3]!.reject(new Error('网络暂不可用'))
  await failing
  assert.deepEqual([load.value, load.error, load.loading], ['changed', '网络暂不可用', false])
})

test('a repeated load waits for its own end, rests in the background and ends with its page', async () => {
  vi.useFakeTimers()
  const page = new AbortController()
  const load = vi.fn(() => new Promise(resolve => setTimeout(resolve, 400)))
  const loadsAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms)
    return load.mock.calls.length
  }
  const push = repeatLoad(page.signal, load, { every: 1_000 })
  // The first load ends at 400 ms and the wait of 1,000 starts there, so the second begins at
  // 1,400.
  assert.equal(await loadsAfter(1_399), 1)
  assert.equal(await loadsAfter(1), 2)

  push()
  push()
  assert.equal(await loadsAfter(900), 3, 'pushes during a load mean one more')

  setAppForeground(false)
  // The timer goes on in the background, but its runs skip `load`.
  assert.equal(await loadsAfter(10_000), 3)
  setAppForeground(true)
  assert.equal(await loadsAfter(0), 4)

  // The fourth load is still under way here; its end must set no new timer.
  page.abort()
  assert.equal(await loadsAfter(10_000), 4)
})
