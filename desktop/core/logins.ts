import type { HostKeyPrompt } from '../../src/shell/bridge'
import { Failure, failureDetails, lineFailure } from './failure'
import type { Credentials, Machine, Platform } from './platform'
import { type Server, type ServerStore, sameLogin } from './server-store'

/** The server has shown a key that the user has not trusted. */
export class UntrustedHost extends Failure {
  prompt: HostKeyPrompt

  constructor({ host, port, fingerprint: trusted }: Server, fingerprint: string) {
    super('请先连接 SSH 并确认服务器指纹', 'host-key')
    this.prompt = { needsTrust: true, changed: trusted !== '', host, port, fingerprint }
  }
}

/** For the operations whose reply can carry the question. */
export function promptOf(error: unknown): HostKeyPrompt {
  if (error instanceof UntrustedHost) return error.prompt
  throw error
}

/** Trying again would not help, and a server bans who does. */
export function needsUser(error: unknown): boolean {
  return ['ssh-auth', 'host-key', 'credentials', 'UnknownProfile'].includes(failureDetails(error).exception)
}

const resting = () =>
  new Failure('SSH 登录失败，已暂停自动重试。请核对用户名、密码或密钥后保存，或运行“诊断”', 'ssh-auth')

/** From 1 s up to 30 s. */
export const retryDelay = (tries: number) => Math.min(30_000, 1_000 * 2 ** tries)

/** One SSH login for each server, shared, and made again when it is needed. */
export class Logins {
  #platform: Platform
  #servers: ServerStore
  #shared = new Map<string, Promise<Machine>>()
  /** The host key that each server has shown last. */
  #shown = new Map<string, string>()
  /** The servers that have refused the stored credentials. Each probe and poll would be one more wrong password. */
  #refused = new Set<string>()
  /** As they were stored when their last login got no answer. */
  #unanswered = new WeakSet<Server>()

  constructor(platform: Platform, servers: ServerStore) {
    this.#platform = platform
    this.#servers = servers
    servers.watch((before, after) => {
      const moved = !after || !sameLogin(before, after)
      this.wake(before)
      if (moved) this.#shown.delete(before.id)
      if (moved || (hasCredentials(before) && !hasCredentials(after))) this.#end(before.id)
    })
  }

  /** After a refusal it tries no more, until the server is saved or the user asks. */
  shared(server: Server): Promise<Machine> {
    const standing = this.#shared.get(server.id)
    if (standing) return standing
    if (this.#refused.has(server.id)) return Promise.reject(resting())
    const login = this.fresh(server)
    const forget = () => this.#shared.get(server.id) === login && this.#shared.delete(server.id)
    this.#shared.set(server.id, login)
    login.then(machine => machine.closed.then(forget), forget)
    return login
  }

  /** The login that there is, if any. */
  standing({ id }: Server): Promise<Machine> | undefined {
    return this.#shared.get(id)
  }

  /** As `shared`, for what the user has just asked for. */
  asked(server: Server): Promise<Machine> {
    this.wake(server)
    return this.shared(server)
  }

  /** Allows one more try. */
  wake({ id }: Server): void {
    this.#refused.delete(id)
  }

  /** A login of its own, to learn whether one can be made. The caller closes it. */
  async fresh(server: Server): Promise<Machine> {
    const stored = this.#servers.get(server.id)
    try {
      const machine = await this.withCredentials(server, this.#servers.credentials(server))
      this.wake(server)
      this.#unanswered.delete(stored)
      return machine
    } catch (error) {
      // A server takes its time over a wrong password: the right one may have been saved meanwhile.
      if (this.#servers.find(server.id) !== stored) throw error
      const { exception } = failureDetails(error)
      // Once may be the network's fault.
      const again = exception === 'Unanswered' && this.#unanswered.has(stored)
      if (exception === 'Unanswered') this.#unanswered.add(stored)
      if (again || exception === 'ssh-auth') this.#refused.add(server.id)
      throw again ? lineFailure('ssh-auth') : error
    }
  }

  /** The same with other credentials. It says nothing of the stored ones. */
  async withCredentials(server: Server, credentials: Credentials): Promise<Machine> {
    const { host, port, username, remoteSystem: system, wslDistribution } = server
    let shown = ''
    const trusts = (fingerprint: string) => {
      shown = fingerprint
      return fingerprint === server.fingerprint
    }
    const machine = await this.#platform
      .login({ host, port, username, system, wslDistribution, credentials, trusts })
      .catch(error => {
        if (!shown || shown === server.fingerprint) throw error
        this.#shown.set(this.#servers.still(server, sameLogin).id, shown)
        throw new UntrustedHost(server, shown)
      })
    try {
      this.#shown.set(this.#servers.still(server, sameLogin).id, shown)
      return machine
    } catch (error) {
      machine.close()
      throw error
    }
  }

  trust(server: Server, fingerprint: unknown): void {
    const shown = this.#shown.get(server.id)
    if (!shown || shown !== fingerprint) throw new Failure('服务器指纹已过期，请重新连接后再确认', 'host-key')
    this.#servers.put({ ...server, fingerprint: shown })
  }

  close(): void {
    for (const id of this.#shared.keys()) this.#end(id)
  }

  #end(id: string): void {
    this.#shared.get(id)?.then(
      machine => machine.close(),
      () => {}, // whoever has asked for it hears of that
    )
    this.#shared.delete(id)
  }
}

const hasCredentials = ({ secrets, keyId }: Server) =>
  Boolean(secrets.password || secrets.privateKey || keyId)
