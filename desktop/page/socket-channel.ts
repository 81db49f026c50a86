import { failureDetails, failureOf } from '../core/failure'
import type { Outcome } from '../core/wire'
import type { Channel } from './channel'
import { noCore } from './link'

const retryTime = 1_000

/** The way to the process that has served this page. */
export function socketChannel(key: string): Channel {
  const authorization = `Bearer ${key}`
  let socket: WebSocket | undefined
  /** What waits for the socket's first opening. */
  let early: string[] | null = []

  function post(path: string, async: boolean): XMLHttpRequest {
    const request = new XMLHttpRequest()
    request.open('POST', `/bridge/${path}`, async)
    request.setRequestHeader('Authorization', authorization)
    return request
  }

  function block<T>(path: string, body: object): T {
    try {
      const request = post(path, false)
      request.send(JSON.stringify(body))
      return JSON.parse(request.responseText)
    } catch {
      throw noCore()
    }
  }

  return {
    begin: () => block('begin', {}),
    block: (command, args) => block('block', { command, args }),

    open(receiver) {
      const connect = () => {
        socket = new WebSocket(`ws://${location.host}/bridge`, key)
        socket.addEventListener('open', () => {
          for (const message of early ?? []) socket?.send(message)
          early = null
          receiver.opened()
        })
        socket.addEventListener('message', ({ data }) => receiver.message(JSON.parse(data)))
        socket.addEventListener('close', () => {
          early = null
          receiver.lost()
          setTimeout(connect, retryTime)
        })
      }
      connect()
    },

    send(message) {
      if (early) early.push(JSON.stringify(message))
      else if (socket?.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message))
      else return false
      return true
    },

    upload: (target, form, progress) =>
      new Promise<Outcome>(resolve => {
        const request = post(`upload?${new URLSearchParams({ ...target })}`, true)
        const broken = { error: { message: '上传连接中断，接收状态未知，请检查目标目录' } }
        request.responseType = 'json'
        request.upload.addEventListener('progress', ({ loaded, total }) => progress(loaded, total))
        request.addEventListener('loadend', () => resolve(request.response ?? broken))
        request.send(form)
      }),

    async download(source) {
      const response = await fetch(`/bridge/download?${new URLSearchParams({ ...source })}`, {
        headers: { Authorization: authorization },
      }).catch(() => null)
      if (response?.ok && response.body) return response.body
      const outcome: Outcome | undefined = await response?.json().catch(() => undefined)
      throw failureOf(outcome?.error ?? failureDetails(noCore()))
    },
  }
}
