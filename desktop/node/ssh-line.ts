import { stripVTControlCharacters } from 'node:util'
import ssh2, { type AuthenticationType, type Client } from 'ssh2'
import { Failure, lineFailure, unanswered } from '../core/failure'
import type { Login } from '../core/platform'
import { lastLine } from './host-setup'
import { connectTo, networkFailure, reach } from './network'
import { fingerprintOf, unreadableKey } from './private-keys'

/** One SSH connection that has logged in. */
export interface Line {
  client: Client
  closed: Promise<void>
  close(): void
  /** Waits for a callback of ssh2, which may never come once the connection is gone. */
  ask<T = void>(work: (done: (error?: Error | null, value?: T) => void) => unknown): Promise<T>
}

export function openLine({ host, port, username, credentials, trusts }: Login): Promise<Line> {
  const client = new ssh2.Client()
  // Our own: ssh2 destroys no socket that it has ended.
  const sock = connectTo({ host, port, noDelay: true, timeout: 20_000 })
  const giveUp = () => void sock.destroy(lineFailure('timeout'))
  sock.on('timeout', giveUp)
  // From then on the server may look the user up, or ask for a tap on their phone. A dead line still shows, unless a
  // packet was under way: so another connection has to get through from the same address.
  client.once('handshake', () => {
    sock.setKeepAlive(true, 10_000).off('timeout', giveUp)
    sock.on('timeout', () => reach(sock.remoteAddress ?? host, port, sock.localAddress).catch(giveUp))
  })
  client.once('ready', () => sock.setTimeout(0))
  const waiting = new Set<(failure: Failure) => void>()
  let gone = false
  const closed = new Promise<void>(resolve =>
    client.once('close', () => {
      gone = true
      for (const fail of waiting) fail(lineFailure('connection'))
      resolve()
    }),
  )
  const line: Line = {
    client,
    closed,
    close() {
      client.end()
      setTimeout(() => sock.destroy(), 1_000).unref() // a dead connection never confirms the end
    },
    ask<T>(work: (done: (error?: Error | null, value?: T) => void) => unknown) {
      return new Promise<T>((resolve, reject) => {
        const done = (error?: Error | null, value?: T) => {
          waiting.delete(done)
          if (error) reject(error)
          else resolve(value as T)
        }
        waiting.add(done)
        try {
          if (gone) done(lineFailure('connection'))
          else work(done)
        } catch {
          done(lineFailure('connection')) // it is going
        }
      })
    },
  }

  /** What the server has asked for besides the one credential that there is. */
  let further = ''
  // Some servers take a password only this way. A second question is not for a password.
  let password = 'password' in credentials ? credentials.password : undefined
  client.on('keyboard-interactive', (_name, _instructions, _language, prompts, answer) => {
    answer(prompts.map(({ echo }, index) => (echo || index ? '' : (password ?? ''))))
    further = prompts.at(password === undefined ? 0 : 1)?.prompt.trim() || further
    if (prompts.length) password = undefined
  })

  // Only what the server offers: it counts every other try, too, and may allow just one.
  let untried: AuthenticationType[] = ['none', 'password', 'publickey', 'keyboard-interactive']
  /** A credential has gone out, and has got no answer yet. */
  let asking = false
  function nextMethod(offered: AuthenticationType[] | null, partly: boolean | null) {
    if (partly) further = offered?.join('、') ?? ''
    const method = untried.find(method => !offered || offered.includes(method))
    untried = untried.filter(other => other !== method)
    asking = method !== undefined && method !== 'none'
    return method ?? false
  }

  /** Before a server hangs up it may say why: it is just starting, or the account has expired. */
  let lastWords = ''
  client.on('banner', text => {
    if (asking) lastWords = lastLine(stripVTControlCharacters(text)).slice(0, 200)
  })

  return new Promise((resolve, reject) => {
    client.on('ready', () => resolve(line))
    const fail = (failure: Failure) => {
      const lost = failure.code === 'connection'
      if (lost && lastWords) reject(new Failure(`服务器拒绝登录：${lastWords}`, 'connection'))
      else if (lost && asking) reject(unanswered())
      else if (failure.code === 'ssh-auth' && further) reject(oneCredential(further))
      else if (failure.code === 'ssh-auth' && 'privateKey' in credentials) reject(refusedKey())
      else reject(failure)
    }
    client.on('error', error => {
      fail(loginFailure(error))
      sock.destroy()
    })
    void closed.then(() => fail(lineFailure('connection')))
    try {
      client.connect({
        ...{ sock, username, ...credentials },
        tryKeyboard: password !== undefined,
        authHandler: nextMethod,
        hostVerifier: (key: Buffer) => trusts(fingerprintOf(key)),
        readyTimeout: 120_000, // as long as sshd allows
        keepaliveInterval: 10_000,
        keepaliveCountMax: 3,
      })
    } catch {
      reject(unreadableKey('privateKey' in credentials ? credentials.privateKey : ''))
      sock.destroy()
    }
  })
}

const oneCredential = (further: string) =>
  new Failure(`SSH 登录失败：服务器还要求“${further.slice(0, 80)}”，而这里只能提供一种凭据`, 'ssh-auth')

/** A server that wants a certificate refuses a key as any other does. */
const refusedKey = () =>
  new Failure('SSH 登录失败，请核对用户名和密钥。只接受用户证书的服务器暂不支持', 'ssh-auth')

function loginFailure(error: Error & { level?: string }): Failure {
  if (error.level === 'client-authentication' || /authentication failures/.test(error.message)) {
    return lineFailure('ssh-auth')
  }
  // No other message of a login is that long, and ssh2 takes 35 KB at most.
  if (/^Bad packet length/.test(error.message)) {
    return new Failure('服务器的登录横幅过长，请在 SSH 配置中缩短 Banner', 'connection')
  }
  if (error.level === 'client-timeout') return lineFailure('timeout')
  if (error.level === 'handshake')
    return new Failure('SSH 握手失败，请核对端口和服务器的加密算法', 'connection')
  return networkFailure(error)
}
