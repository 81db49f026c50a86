/** A failure with words for the guest. */
export interface ShareError extends Error {
  status?: number
  /** The connection or the host is at fault, and nobody knows what became of the request. */
  network?: boolean
}

/** What the requests need of the client. */
export interface RequestOwner {
  /** The page's path, without a final "/". */
  pagePath: string
  /** The guest's token at this moment; empty while logged out. */
  token(): string
  /** The host has ended the login. */
  putOut(reason: string): void
  pollingFailed(): void
}

const pollingTime = 5_000
const actionTime = 120_000

/** Nobody waits for the answer any more, and nobody is told. */
export const cancelled = () => Object.assign(new Error('请求已取消'), { name: 'AbortError' })

export function createRequests({ pagePath, token, putOut, pollingFailed }: RequestOwner) {
  const pollingRequests = new Set<AbortController>()

  /** Asks an endpoint below the page: "join", "heartbeat", "leave", or "api" and a path of the app. */
  async function shareRequest<T>(name: string, body?: unknown, method = 'POST'): Promise<T> {
    const sentWith = token()
    const polling = isPolling(name, method)
    const abort = new AbortController()
    let timedOut = false
    const giveUp = () => {
      timedOut = true
      abort.abort()
    }
    const timer = setTimeout(giveUp, polling ? pollingTime : actionTime)
    if (polling) pollingRequests.add(abort)
    const reply = await exchange(`${pagePath}/${name}`, method, body, sentWith, abort.signal)
    clearTimeout(timer)
    pollingRequests.delete(abort)

    if (token() !== sentWith || (abort.signal.aborted && !timedOut)) throw cancelled()
    if (timedOut || !reply || reply.status >= 500) {
      if (polling) pollingFailed()
      throw lineFailure(timedOut, reply?.status, consequence(name, polling))
    }
    const { status, json } = reply
    // Without a status: what is no JSON comes from a network that asks for consent, and refuses nothing.
    if (json === undefined) throw failure(`连接服务响应异常（HTTP ${status}），请稍后重试`, {})
    if (status < 300) return json as T
    const reason = refusalText(name, status, json)
    if (status === 401 && name !== 'join') putOut(reason)
    throw failure(reason, { status })
  }

  function abortPolling(): void {
    for (const request of pollingRequests) request.abort()
    pollingRequests.clear()
  }

  return { shareRequest, abortPolling }
}

/** What is asked again and again needn't be waited for long. */
function isPolling(name: string, method: string): boolean {
  const repeatedRead = /^api\/sessions(\/[^/?]+\/(events|history))?(\?|$)/
  return name === 'heartbeat' || (method === 'GET' && repeatedRead.test(name))
}

/** Gives nothing where no whole reply has come, and no `json` for a reply that is something else. */
async function exchange(path: string, method: string, body: unknown, token: string, signal: AbortSignal) {
  try {
    const response = await fetch(path, {
      method,
      headers: { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }) },
      body: JSON.stringify(body),
      cache: 'no-store',
      credentials: 'omit',
      signal,
    })
    return { status: response.status, json: parsed(await response.text()) }
  } catch {
    return undefined
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

function failure(message: string, fields: Pick<ShareError, 'status' | 'network'>): ShareError {
  return Object.assign(new Error(message), fields)
}

function lineFailure(timedOut: boolean, status: number | undefined, consequence: string): ShareError {
  const cause = timedOut ? '连接超时' : status ? `连接服务暂不可用（HTTP ${status}）` : '网络暂不可用'
  return failure(`${cause}，${consequence}`, { status, network: true })
}

function consequence(name: string, polling: boolean): string {
  if (polling) return '正在重新连接'
  if (name === 'join') return '请检查网络与公网转发后重试登录'
  return '尚未确认操作结果，请恢复连接后核对，避免重复提交'
}

function refusalText(name: string, status: number, json: unknown): string {
  const detail = (json as { detail?: unknown } | null)?.detail
  if (typeof detail === 'string' && detail.trim()) return detail
  if (name === 'join' && status === 422) return '共享令牌格式不正确，请完整复制令牌后重新登录。'
  return `请求失败（HTTP ${status}），请稍后重试。`
}
