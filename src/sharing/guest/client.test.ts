/*
 * Drives the share client without a page or a server: `fetch` is stubbed to hand each request to
 * `answer`, and the clock moves only when a test calls `pass`. A test logs in through `started`,
 * swaps `answer` for the next failure or reply, and lets time run. What it then checks is the
 * client's state, its context and `sent`, the times at which requests left. `answer` and `sent`
 * are shared by the whole file and set anew before each test.
 */
import { afterEach, assert, beforeEach, test, vi } from 'vitest'
import { createShareClient } from './client'
import type { ShareError } from './request'

// The client by itself, on a clock that the test winds, against replies that the test writes.

type Reply = (body: { control?: boolean }, signal: AbortSignal) => Promise<unknown>

const reply = (status: number, text: string) => async () => ({ status, text: async () => text })
const json = (body: unknown, status = 200) => reply(status, JSON.stringify(body))
const rights = (control = false) => json({ control, controllers: [], maxControllers: 3, capabilities: {} })
const deadLine: Reply = () => Promise.reject(new TypeError('Failed to fetch'))
/**
 * Settles only when the request's own signal aborts, so a timeout or a dropped poll can end it. It
 * rejects with the bare event, which means that a name such as 'AbortError' comes from the request
 * code.
 */
const silence: Reply = (_body, signal) => new Promise((_, reject) => signal.addEventListener('abort', reject))

const key = 'vantle-share:abc'
let answer: Reply
/** When each request left, in seconds since the test began. */
let sent: number[]

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 })
  sent = []
  answer = rights()
  vi.stubGlobal('startSharedChat', async () => true)
  vi.stubGlobal('fetch', (_url: string, { body, signal }: RequestInit) => {
    // The clock starts at 1,000,000 ms, which is second 1,000. A request 20 seconds later leaves
    // at 1,020 − 1,000 = 20.
    sent.push(Date.now() / 1_000 - 1_000)
    return answer(JSON.parse(String(body ?? '{}')), signal!)
  })
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

async function started(kept: object = { token: 'guest', sessionId: 's1' }, loadApp = async () => {}) {
  // Stored before the client is made, because the client reads its kept login once, on creation.
  // The key ends in `abc`, the last part of the address below.
  localStorage.setItem(key, JSON.stringify(kept))
  const client = createShareClient({ address: 'https://host.example/share/abc', changed() {}, loadApp })
  await client.start()
  return client
}

/**
 * The async form also lets promises settle between timers, which a heartbeat needs before it can
 * set the next one.
 */
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1_000)

test('a failure names its cause and what follows from it, and logs nobody out', async () => {
  const unsure = '尚未确认操作结果，请恢复连接后核对，避免重复提交'
  const cases: [call: string, Reply, seconds: number, message: string][] = [
    ['GET /sessions?include_archived=true', silence, 5, '连接超时，正在重新连接'],
    ['GET /sessions/s1/events?after=3', deadLine, 0, '网络暂不可用，正在重新连接'],
    ['GET /sessions/s1/history', reply(502, '<html>'), 0, '连接服务暂不可用（HTTP 502），正在重新连接'],
    ['GET /sessions/s1/runtime', silence, 120, `连接超时，${unsure}`],
    ['POST /sessions/s1/events', silence, 120, `连接超时，${unsure}`],
    ['POST /sessions/s1/queue', json({ detail: '坏了' }, 500), 0, `连接服务暂不可用（HTTP 500），${unsure}`],
    ['POST /sessions/s1/queue', json({ detail: '不行' }, 403), 0, '不行'],
    ['POST /sessions/s1/queue', json({ detail: [1] }, 422), 0, '请求失败（HTTP 422），请稍后重试。'],
    ['GET /sessions', reply(200, '<html>'), 0, '连接服务响应异常（HTTP 200），请稍后重试'],
  ]
  for (const [call, failing, seconds, message] of cases) {
    // Otherwise the heartbeats of the client from the round before would go on beside the new one.
    vi.clearAllTimers()
    answer = rights()
    const { context, state } = await started()
    const [method, path = ''] = call.split(' ')
    const asked = Date.now()
    answer = failing
    // Both handlers are attached before the clock moves, so the rejection is never unhandled, and
    // the seconds are taken at the moment of failure and not after the whole wait.
    const failure = context.request(path, undefined, method).then(
      () => assert.fail(call),
      (error: ShareError) => [
        error.message,
        (Date.now() - asked) / 1_000,
        context.retryAt > performance.now(),
      ],
    )
    // The request above already has its failing reply. The heartbeats that fall into a wait of 120
    // seconds have to succeed, or they would bring failures of their own.
    answer = rights()
    await pass(seconds)
    // The third value tells whether polling is put off: `retryAt` lies ahead only for failures
    // that promise to reconnect by themselves.
    assert.deepEqual(await failure, [message, seconds, message.endsWith('正在重新连接')], call)
    assert.isTrue(state.ready)
  }
})

test('a dead line is tried ever more slowly and quietly, and one answer restores the pace', async () => {
  const { state } = await started()
  answer = deadLine
  await pass(55)
  // While the guest is logged in, a network failure leaves `error` empty, since the app's banner
  // tells of it.
  assert.deepInclude(state, { ready: true, error: '' })
  answer = rights()
  await pass(10)
  answer = deadLine
  await pass(21)
  // The beat at 20 fails, and the pauses grow 1, 2, 4, 8, then stay at 10 until 65. That one is
  // answered, so the next comes 20 seconds later, at 85; it fails, and the retry is back at 1
  // second.
  assert.deepEqual(sent, [0, 20, 21, 23, 27, 35, 45, 55, 65, 85, 86])
})

test('a hidden page rests, and beats as soon as it is back', async () => {
  const { context } = await started()
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  answer = silence
  const poll = context.request('/sessions').catch(error => error.name)
  await context.resume()
  assert.equal(await poll, 'AbortError')
  await pass(100)

  answer = rights()
  hidden.mockReturnValue(false)
  await context.resume()
  await context.resume() // "online" and the page cache tell of the same return
  await pass(20)
  // The login and the poll leave at 0, and nothing while hidden. The first return beats at 100,
  // the second falls within the 300 ms pause and sends nothing, and the usual beat follows at 120.
  assert.deepEqual(sent, [0, 0, 100, 120])
})

test('a wish for a seat overtakes a heartbeat, and the heartbeats go on whatever came of it', async () => {
  for (const granted of [true, false]) {
    vi.clearAllTimers()
    answer = rights()
    const { context, state, changeSeat } = await started()
    let arrive = () => {}
    // The regular heartbeat at 20 seconds hangs until `arrive` is called, after the wish for a
    // seat has been answered. Its late reply says `control: false` and must not undo the seat or
    // wipe the refusal.
    answer = () => new Promise<void>(resolve => (arrive = resolve)).then(rights())
    await pass(20)
    answer = granted ? rights(true) : json({ detail: '名额已满' }, 409)
    await changeSeat(true)
    arrive()
    await pass(1)
    assert.deepEqual([context.control, state.error], [granted, granted ? '' : '名额已满'])
    sent = []
    await pass(19)
    // One beat, 20 seconds after the wish. With none, the refusal would have ended the heartbeats;
    // with two, the overtaken one would have set its own timer.
    assert.lengthOf(sent, 1)
  }
})

test('a login that the browser cannot keep is tried again all the same', async () => {
  const { state, change, joinShare } = await started({ token: 'without a session' })
  assert.isFalse(state.resuming)
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => assert.fail('full'))
  // Answers the join, and leaves a dead line for the heartbeat that follows it, so the login is
  // obtained but not completed.
  answer = () => {
    answer = deadLine
    return json({ token: 'guest', sessionId: 's1' })()
  }
  change({ token: 'typed' })
  await joinShare(true)
  assert.deepInclude(state, { ready: false, token: 'typed', error: '网络暂不可用，正在重新连接' })
  answer = rights()
  // The first retry comes after one second and completes the login from memory, as storage has
  // refused to keep it. The typed token is cleared only now that the client is ready.
  await pass(1)
  assert.deepInclude(state, { ready: true, token: '', error: '' })
})

test('the form says so when the app cannot be fetched, and the login stays kept', async () => {
  // The app is awaited before the login is used, so the client has no token yet, and this failure
  // neither logs out nor sets a retry.
  const { state } = await started(undefined, () => Promise.reject(new TypeError('Failed to fetch')))
  assert.deepInclude(state, { resuming: false, error: '页面加载失败，请检查网络后刷新页面' })
  assert.isNotNull(localStorage.getItem(key))
})
