/*
 * Drives the transport from both ends: `fetch` or `Native` is replaced, `api` and `nativeCall`
 * send, and `nativeReply` and `nativeReplyChunk` answer. The stub decides the path, since `api`
 * takes the bridge once `Native` exists. Stubs and fake timers last for one test, while the
 * failure log and the waiting calls belong to the modules.
 */
import { afterEach, assert, test, vi } from 'vitest'
import { diagnosticEntries } from './diagnostics'
import type { RequestError } from './errors'
import { api, nativeCall, nativeReply, nativeReplyChunk } from './transport'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

/**
 * The error handler is the second argument of `then`, not a later `catch`, which would swallow the
 * assertion for a promise that resolves.
 */
const failure = (promise: Promise<unknown>): Promise<RequestError> =>
  promise.then(
    () => assert.fail('it should have failed'),
    error => error,
  )

test('a browser asks the host that served the page, and words its failures', async () => {
  const ask = vi.fn<typeof fetch>()
  vi.stubGlobal('fetch', ask)
  const cases: [status: number, body: string, message: string, exception: string][] = [
    [409, '{"detail":"HTTP 409: 会话正在恢复"}', '会话正在恢复', 'HttpError'],
    [503, '{}', '连接服务返回错误（HTTP 503）', 'HttpError'],
    [500, '<h1>Oops</h1>', '连接服务返回错误（HTTP 500）', 'InvalidResponse'],
    [200, '', '连接服务返回无法解析的响应（HTTP 200）', 'InvalidResponse'],
  ]
  for (const [status, body, message, exception] of cases) {
    ask.mockResolvedValueOnce(new Response(body, { status }))
    const error = await failure(api('/projects'))
    assert.equal(error.message, message)
    assert.include(error.diagnostics, { status, exception })
    assert.include(diagnosticEntries().at(-1), { 请求: 'GET /projects', 错误: message })
  }

  // A body can be read only once, so each call needs a new `Response`.
  ask.mockImplementation(async () => new Response('{"ok":true}'))
  await api('/sessions/s1/config')
  assert.deepEqual(await api('/sessions/s1/config', { model: 'x' }), { ok: true })
  const sent = ask.mock.calls.slice(-2).map(([url, init]) => [init?.method, url, init?.body])
  assert.deepEqual(sent, [
    ['GET', '/vantle-api/sessions/s1/config', undefined],
    ['POST', '/vantle-api/sessions/s1/config?background=true', '{"model":"x"}'],
  ])
})

test('a request of a browser that gets no answer ends as one of the native part does', async () => {
  vi.useFakeTimers()
  // Settles only on abort. `unreachable` first wraps that rejection as a network failure, and
  // `signal.throwIfAborted` then brings back the timeout or the `AbortError`.
  const silence = (_url: unknown, { signal }: RequestInit = {}) =>
    new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))
  vi.stubGlobal('fetch', silence)
  const timedOut = failure(api('/projects'))
  vi.advanceTimersByTime(125_000)
  assert.deepInclude(await timedOut, {
    message: '请求超时，请重试',
    diagnostics: { exception: 'BridgeTimeout' },
  })

  const left = failure(api('/projects'))
  dispatchEvent(new Event('pagehide'))
  assert.equal((await left).name, 'AbortError')
})

test('the native part answers each call by its id: whole, in pieces, with an error, or too late', async () => {
  vi.useFakeTimers()
  const calls: string[][] = []
  const cancelRequest = vi.fn()
  const requestForProfile = (...call: string[]) => calls.push(call)
  vi.stubGlobal('Native', { requestForProfile, cancelRequest, pick: () => {} })
  // `api` reaches the stub before its first await, so `calls` already holds all five ids on the
  // next line.
  const [whole, pieces, torn, refused, late] = ['/a', '/b', '/c', '/d', '/e'].map(path => api(path))
  const [a, b, c, d, e] = calls.map(([id]) => id!)
  assert.deepEqual(calls[0]!.slice(2), ['GET', '/a', '{}'])

  // The pieces join to `{"text":"你好"}`, and only index 2 is marked as last, which starts the
  // parsing.
  for (const [index, piece] of ['{"text":"', '你好', '"}'].entries()) nativeReplyChunk(b!, piece, index === 2)
  nativeReplyChunk(c!, '{"text', true)
  nativeReply(
    d!,
    null,
    `VANTLE_REQUEST_ERROR:${JSON.stringify({ status: 404, message: 'HTTP 404: 没有此会话' })}`,
  )
  nativeReply(a!, [1])
  assert.deepEqual(await whole, [1])
  assert.deepEqual(await pieces, { text: '你好' })
  assert.equal((await failure(torn!)).message, '响应数据不完整，请重试')
  assert.deepInclude(await failure(refused!), { message: '没有此会话', requestId: d })

  const picked = nativeCall('pick', 's1', 'image')
  const timedOut = failure(late!)
  // Only `/e` still has a timer of 125,000 ms: the answered calls cleared theirs, and `pick` has
  // 1,200,000. The later step brings the total to 1,225,000, past that limit too.
  vi.advanceTimersByTime(125_000)
  assert.equal((await timedOut).diagnostics?.exception, 'BridgeTimeout')
  assert.deepEqual(cancelRequest.mock.calls, [[e]])
  nativeReply(e!, 'nobody waits for it')

  const slow = failure(picked) // a person may take their time
  vi.advanceTimersByTime(1_100_000)
  assert.equal((await slow).message, '请求超时，请重试')
})
