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

/** A login that serves all who want something of its server. */
interface SharedLogin {
  profile: string
  machine: Promise<Machine>
  /** It has got through. */
  ready: boolean
  /** What the user asks for next takes a newer one. */
  outdated: boolean
  /** What runs on it. */
  uses: number
  terminals: number
}

/**
 * All that is asked of a server shares the last login that got through. Beside one that stands, only the user takes
 * another: with what they ask for after their last terminal, when they connect again, or when they save new credentials.
 *
 * What a server has changed about a user, be it groups or a password, counts from the next login on. But a login may want
 * a tap on the user's phone, or the password that they have just changed: nobody is asked for that out of the blue.
 */
export class Logins {
  #platform: Platform
  #servers: ServerStore
  /** Oldest first. */
  #shared: SharedLogin[] = []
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
      const renewed = after && credentialsOf(before) !== credentialsOf(after)
      for (const login of this.#shared.filter(({ profile }) => profile === before.id)) {
        if (moved || (hasCredentials(before) && !hasCredentials(after))) this.#end(login)
        // The old password may be under way, and about to be refused.
        else if (renewed) login.outdated = true
      }
      if (renewed && this.standing(after)) this.asked(after, async () => {}).catch(() => {})
    })
  }

  /**
   * Does `work` on the server's login, which stays open for as long. After a refusal it tries no more, until the server
   * is saved or the user asks.
   */
  async shared<T>(server: Server, work: (machine: Machine) => Promise<T>, isAsked = false): Promise<T> {
    const login = this.#current(server, isAsked)
    const release = this.#use(login)
    try {
      return await work(await login.machine)
    } catch (error) {
      // An expired password forbids it, also when it has been changed: only a new login is free of that.
      if (!login.outdated || failureDetails(error).exception !== 'forwarding') throw error
    } finally {
      release()
    }
    return this.shared(server, work, true)
  }

  /** As `shared`, for what the user has just asked for. */
  asked<T>(server: Server, work: (machine: Machine) => Promise<T>): Promise<T> {
    this.wake(server)
    return this.shared(server, work, true)
  }

  /** The login that the next operation takes, if there is one. */
  standing({ id }: Server, isAsked = false): Promise<Machine> | undefined {
    return this.#standing(id, isAsked)?.machine
  }

  /** What the user asks for next takes a new login. Several who want one at once share it. */
  renew({ id }: Pick<Server, 'id'>): void {
    for (const login of this.#shared) if (login.profile === id && login.ready) login.outdated = true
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
    for (const login of this.#shared) this.#end(login)
  }

  #standing(id: string, isAsked: boolean): SharedLogin | undefined {
    const own = this.#shared.filter(({ profile }) => profile === id)
    const through = isAsked ? undefined : own.findLast(({ ready }) => ready)
    return through ?? own.findLast(({ outdated }) => !outdated)
  }

  #current(server: Server, isAsked: boolean): SharedLogin {
    const standing = this.#standing(server.id, isAsked)
    if (standing) return standing
    if (this.#refused.has(server.id)) throw resting()
    const login: SharedLogin = {
      profile: server.id,
      machine: this.fresh(server).then(machine => {
        login.ready = true
        for (const former of this.#shared) this.#endUnused(former)
        return this.#counting(login, machine)
      }),
      ...{ ready: false, outdated: false, uses: 0, terminals: 0 },
    }
    const forget = () => void (this.#shared = this.#shared.filter(other => other !== login))
    login.machine.then(machine => machine.closed.then(forget), forget)
    this.#shared = [...this.#shared, login]
    return login
  }

  /** The returned function ends the use, once. */
  #use(login: SharedLogin, terminals = 0): () => void {
    const { profile } = login
    login.uses++
    login.terminals += terminals
    let runs = true
    return () => {
      if (!runs) return
      runs = false
      login.uses--
      login.terminals -= terminals
      const hasTerminal = (other: SharedLogin) => other.profile === profile && other.terminals
      if (terminals && !this.#shared.some(hasTerminal)) this.renew({ id: profile })
      this.#endUnused(login)
    }
  }

  /** Forwards and terminals outlive the call that opens them. */
  #counting(login: SharedLogin, machine: Machine): Machine {
    const lasting = <T>(terminals: number, open: (end: () => void) => Promise<T>): Promise<T> => {
      const end = this.#use(login, terminals)
      return open(end).catch(error => {
        end()
        throw error
      })
    }
    return {
      ...machine,
      forward: (...place) => lasting(0, async end => closedWith(end, await machine.forward(...place))),
      shell: options =>
        lasting(1, async end => {
          const ended = (exited: boolean) => {
            end()
            options.ended(exited)
          }
          return closedWith(end, await machine.shell({ ...options, ended }))
        }),
    }
  }

  /** The last one stays, for whatever comes next. */
  #endUnused(login: SharedLogin): void {
    if (login.ready && !login.uses && login !== this.#standing(login.profile, false)) this.#end(login)
  }

  #end(login: SharedLogin): void {
    this.#shared = this.#shared.filter(other => other !== login)
    login.machine.then(
      machine => machine.close(),
      () => {}, // whoever has asked for it hears of that
    )
  }
}

const closedWith = <T extends { close(): void }>(end: () => void, opened: T): T => ({
  ...opened,
  close() {
    opened.close()
    end()
  },
})

const hasCredentials = ({ secrets, keyId }: Server) =>
  Boolean(secrets.password || secrets.privateKey || keyId)

const credentialsOf = ({ auth, keyId, secrets: { password, privateKey, passphrase } }: Server) =>
  JSON.stringify([auth, keyId, password, privateKey, passphrase])
