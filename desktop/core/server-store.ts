import type { ProfileList, ServerProfile } from '../../src/shell/bridge'
import { Failure } from './failure'
import { type Kept, kept, rowsOf, withRow } from './kept'
import type { Credentials, Platform, PublicKey } from './platform'

type SecretName = 'password' | 'privateKey' | 'passphrase' | 'token'

/** A profile as the core keeps it. */
export interface Server
  extends Required<Omit<ServerProfile, 'paired' | 'hasPassword' | 'hasKey' | 'hasPassphrase'>> {
  /** Sealed, like the tokens of its shares. */
  secrets: Partial<Record<SecretName, string>>
  shareTokens: { id: string; token: string }[]
  /** It is fresh at each start: nothing of it is stored, and so nothing is sealed. */
  practice?: boolean
}

/** A key of this computer. Private key and passphrase are sealed. */
export interface StoredKey extends PublicKey {
  id: string
  name: string
  privateKey: string
  passphrase: string
}

export const blankServer: Server = {
  id: '',
  name: '',
  host: '',
  port: 22,
  username: 'root',
  auth: 'password',
  remoteSystem: 'linux',
  agentPort: 18_866,
  wslDistribution: 'Ubuntu',
  apiUrl: '',
  fingerprint: '',
  keyId: '',
  projectRoot: '',
  secrets: {},
  shareTokens: [],
}

export const isTunnel = ({ apiUrl }: Server) => apiUrl.startsWith('ssh://')
export const tunnelAddress = (port: number) => `ssh://127.0.0.1:${port}`
export const isPaired = ({ apiUrl, secrets }: Server) => Boolean(apiUrl && secrets.token)

/** Whether both log in at the same place as the same user. */
export function sameLogin(one: Server, other: Server): boolean {
  const names = ['host', 'port', 'username', 'remoteSystem', 'wslDistribution'] as const
  return names.every(name => one[name] === other[name])
}

export function sameConnector(one: Server, other: Server): boolean {
  const names = isTunnel(one)
    ? (['apiUrl', 'host', 'port', 'agentPort', 'remoteSystem', 'wslDistribution'] as const)
    : (['apiUrl'] as const)
  return names.every(name => one[name] === other[name])
}

/** Told after a server has changed. Without `after` it has been deleted. */
type Watcher = (before: Server, after?: Server) => void

/** The user's servers and keys. Secrets leave it only on their way to a server. */
export class ServerStore {
  readonly keys: Kept<StoredKey[]>
  #platform: Platform
  #changed: () => void
  #servers: Kept<Server[]>
  #activeId: Kept<string>
  #watchers: Watcher[] = []

  constructor(platform: Platform, practice: Server[], changed: () => void) {
    this.#platform = platform
    this.#changed = changed
    const sound = rowsOf({
      id: 'string',
      host: 'string',
      apiUrl: 'string',
      secrets: 'object',
      shareTokens: 'object',
    })
    this.#servers = kept<Server[]>(platform, 'servers', [], sound, rows => rows.filter(row => !row.practice))
    this.#servers.set([...practice.filter(({ id }) => !this.find(id)), ...this.all])
    this.#activeId = kept(platform, 'active-server', '', value => typeof value === 'string')
    this.keys = kept<StoredKey[]>(platform, 'keys', [], rowsOf({ id: 'string', privateKey: 'string' }))
  }

  get all(): Server[] {
    return this.#servers.value
  }

  get active(): Server | undefined {
    return this.find(this.#activeId.value) ?? this.all[0]
  }

  find(id: unknown): Server | undefined {
    return this.all.find(server => server.id === id)
  }

  get(id: unknown): Server {
    const server = this.find(id)
    if (!server) throw new Failure('服务器不存在，请刷新服务器列表', 'UnknownProfile')
    return server
  }

  /** The server as it is now, after a wait. What was learnt of another address does not count for it. */
  still(before: Server, same: (before: Server, now: Server) => boolean): Server {
    const now = this.get(before.id)
    if (!same(before, now)) throw new Failure('服务器设置已变化，请重试', 'ProfileChanged')
    return now
  }

  put(server: Server): void {
    const before = this.find(server.id)
    this.#servers.set(withRow(this.all, server))
    this.#tell(before, server)
  }

  remove(server: Server): void {
    this.#servers.set(this.all.filter(({ id }) => id !== server.id))
    this.#tell(server)
  }

  activate({ id }: Server): void {
    this.#activeId.set(id)
    this.#changed()
  }

  watch(watcher: Watcher): void {
    this.#watchers.push(watcher)
  }

  #tell(before?: Server, after?: Server): void {
    if (before) for (const watcher of this.#watchers) watcher(before, after)
    this.#changed()
  }

  /** Whether rows about this profile are worth storing. */
  lasts(id: string): boolean {
    return !this.find(id)?.practice
  }

  seal({ practice }: Server, secret: string): string {
    return practice ? secret : this.#platform.seal(secret)
  }

  unseal({ practice }: Server, sealed = ''): string {
    return practice || !sealed ? sealed : this.#platform.unseal(sealed)
  }

  /** An empty secret is forgotten. */
  withSecret(server: Server, name: SecretName, secret: string): Server {
    return {
      ...server,
      secrets: { ...server.secrets, [name]: secret ? this.seal(server, secret) : undefined },
    }
  }

  credentials(server: Server): Credentials {
    const secret = (name: SecretName) => this.unseal(server, server.secrets[name])
    const key = this.keys.value.find(({ id }) => id === server.keyId)
    if (server.auth === 'password' && server.secrets.password) return { password: secret('password') }
    if (server.auth === 'key' && key) return this.keyCredentials(key)
    if (server.auth === 'key' && server.secrets.privateKey) {
      return { privateKey: secret('privateKey'), passphrase: secret('passphrase') }
    }
    throw new Failure('尚未保存 SSH 密码或私钥，请编辑服务器后重试', 'credentials')
  }

  keyCredentials({ privateKey, passphrase }: StoredKey): Credentials {
    return { privateKey: this.#platform.unseal(privateKey), passphrase: this.#platform.unseal(passphrase) }
  }

  /** What a page may know. */
  list(): ProfileList {
    return { profiles: this.all.map(profileOf), activeId: this.active?.id ?? '' }
  }
}

/** Field by field, so that no secret can come along. */
function profileOf(server: Server): ServerProfile {
  const { id, name, host, port, username, auth, remoteSystem, agentPort, wslDistribution, apiUrl } = server
  const { fingerprint, keyId, projectRoot, secrets } = server
  return {
    ...{ id, name, host, port, username, auth, remoteSystem, agentPort, wslDistribution, apiUrl },
    ...{ fingerprint, keyId, projectRoot },
    paired: isPaired(server),
    hasPassword: Boolean(secrets.password),
    hasKey: Boolean(secrets.privateKey || keyId),
    hasPassphrase: Boolean(secrets.passphrase),
  }
}
