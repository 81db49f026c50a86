/*
 * Manages the user's server profiles and pairs them with a connector, the service that answers at
 * a profile's apiUrl. Form values go through settingsOf first, so a bad field throws before
 * anything is stored. Changes are made on copies of a Server, and take effect only when
 * servers.put gets the finished one. Pairing waits on the network between reading and storing, so
 * it goes through servers.still before it puts the token.
 */
import type { BridgeSettings, ProfileAction } from '../../../src/shell/bridge'
import {
  actionOf,
  type Fields,
  fields,
  filled,
  hostName,
  matching,
  oneOf,
  portNumber,
  text,
} from '../arguments'
import { Failure } from '../failure'
import type { Family, Ground } from '../family'
import { newId } from '../kept'
import { blankServer, isPaired, type Server, sameConnector } from '../server-store'

export function profiles({ servers, connectors, logins, platform }: Ground): Family {
  function save(form: Fields): void {
    // With an id, whatever the form doesn't cover, such as secrets and share tokens, carries over
    // from the stored profile.
    const before = form.id ? servers.get(form.id) : { ...blankServer, id: newId() }
    let server: Server = { ...before, ...settingsOf(form) }
    // A practice server that is pointed elsewhere is a server of the user's own, and keeps nothing made up.
    if (before.practice && server.host !== before.host) {
      server = { ...server, practice: undefined, secrets: {}, shareTokens: [] }
    }
    // The fingerprint holds for one host and port: going from port 22 to 2222 empties it, while a
    // new username alone keeps it.
    if (server.host !== before.host || server.port !== before.port) server.fingerprint = ''
    // The token and project root belong to the former connector, so they must not follow the
    // profile to another one.
    if (!sameConnector(before, server))
      server = { ...servers.withSecret(server, 'token', ''), projectRoot: '' }
    // withCredentials may still throw here, and then the stored profile stays as it was.
    servers.put(withCredentials(server, form))
  }

  // An empty credential field keeps the stored secret; only clearCredentials drops all three, and
  // what is typed along with it is stored afterwards. The connector's token survives the clearing.
  function withCredentials(before: Server, form: Fields): Server {
    const cleared = { ...before, keyId: '', secrets: { token: before.secrets.token } }
    let server: Server = form.clearCredentials === true ? cleared : before
    if (form.privateKey) server = { ...server, keyId: '' }
    for (const name of ['password', 'privateKey', 'passphrase'] as const) {
      const typed = text(form[name] ?? '', '凭据', 65_536)
      if (typed) server = servers.withSecret(server, name, typed)
    }
    // The result of readKey is not used: the call is here so that it can throw before save stores
    // the pair. A new passphrase alone also counts, since it has to fit the stored key.
    if (server.auth === 'key' && server.secrets.privateKey && (form.privateKey || form.passphrase)) {
      const { privateKey, passphrase } = server.secrets
      platform.readKey(servers.unseal(server, privateKey), servers.unseal(server, passphrase))
    }
    return server
  }

  /** The former token stays where the connector refuses the code, and is not shown to another address. */
  async function tokenFor(server: Server, code: unknown): Promise<string> {
    const body = JSON.stringify({ code: filled(code, '配对码', 200) })
    const unpaired = servers.withSecret(server, 'token', '')
    logins.wake(server)
    const reply = await connectors
      .ask<{ token?: unknown } | null>(unpaired, 'POST', '/pair', body)
      .catch(notConnector)
    // Only visible ASCII without spaces passes, at least one character. A null reply or a token
    // with a line break ends in the Failure below.
    if (typeof reply?.token === 'string' && /^[!-~]+$/.test(reply.token)) return reply.token
    throw new Failure('连接服务没有返回配对凭据，请核对 Agent 地址', 'response')
  }

  const unpair = (server: Server) => servers.put(servers.withSecret(server, 'token', ''))

  const actions: Record<ProfileAction, (body: Fields) => unknown> = {
    list() {},
    save,
    delete: ({ id }) => servers.remove(servers.get(id)),
    activate: ({ id }) => servers.activate(servers.get(id)),
    async pair({ id, code }) {
      const server = servers.get(id)
      const token = await tokenFor(server, code)
      // The token goes into what still returns, not into the copy read before the request, which
      // may be out of date by now.
      servers.put(servers.withSecret(servers.still(server, sameConnector), 'token', token))
    },
    unpair: ({ id }) => unpair(servers.get(id)),
  }

  return {
    calls: {
      async profiles(_caller, action, body) {
        // Every action is answered with the list as it stands afterwards, which is why list itself
        // has nothing to do.
        await actionOf(actions, action)(fields(body))
        return servers.list()
      },

      async pair(_caller, address, code) {
        const apiUrl = connectorAddress(filled(address, 'Agent 服务地址'))
        const { active } = servers
        const { hostname } = new URL(apiUrl)
        // A new name: what the browser keeps of a deleted server must not go to this one.
        const server = active ?? { ...blankServer, id: newId(), name: hostname, host: hostname }
        // Nothing is stored until the token is here, so a failed pairing neither changes the
        // active server's address nor leaves a new profile behind.
        const token = await tokenFor({ ...server, apiUrl }, code)
        const now = active ? servers.still(active, sameConnector) : server
        servers.put(servers.withSecret({ ...now, apiUrl }, 'token', token))
      },

      sshTrust: (_caller, profile, fingerprint) => logins.trust(servers.get(profile), fingerprint),
    },

    blocking: {
      logout() {
        if (servers.active) unpair(servers.active)
      },
    },

    getters: {
      settings(): BridgeSettings {
        const server = servers.active ?? blankServer
        return { profileId: server.id, paired: isPaired(server), server: server.apiUrl }
      },
    },
  }
}

/** Whoever leaves the path out asks the website at that address. */
function notConnector(error: Failure): never {
  // Something did answer, but not as a connector would. Other errors, such as a lost connection,
  // pass unchanged.
  if (error.status !== 404 && error.code !== 'InvalidResponse') throw error
  const text = '这个地址上没有连接服务，请核对：Agent 服务地址通常以 /vantle-api 结尾'
  throw new Failure(text, 'response', error)
}

function settingsOf(form: Fields) {
  return {
    name: filled(form.name, '名称', 80),
    host: hostName(form.host, 'SSH 主机'),
    port: portNumber(form.port, '端口'),
    username: matching(filled(form.username, '用户名', 256), '用户名', /^\P{C}+$/u),
    auth: oneOf(form.auth, '认证方式', ['password', 'key']),
    remoteSystem: oneOf(form.remoteSystem ?? 'linux', '远程系统', ['linux', 'windows', 'wsl']),
    agentPort: portNumber(form.agentPort ?? blankServer.agentPort, 'Agent 本机端口'),
    // It becomes part of a command line.
    wslDistribution: matching(form.wslDistribution || 'Ubuntu', 'WSL 发行版名称', /^\w[\w.-]{0,79}$/),
    apiUrl: connectorAddress(text(form.apiUrl ?? '', 'Agent 服务地址', 2_048).trim()),
  }
}

/**
 * An empty address means that none is set. Queries, fragments, spaces and accounts are refused,
 * and trailing slashes are cut, so that a path like /api// is kept as /api and request paths can
 * be appended.
 */
function connectorAddress(address: string): string {
  if (!address) return ''
  const url = URL.canParse(address) ? new URL(address) : null
  if (!url || !/^(https?|ssh):\/\/[^\s?#\\]+$/.test(address) || url.username || url.password) {
    throw new Failure('Agent 服务地址请以 https:// 或 http:// 开头，不带账号和参数', 'configuration')
  }
  return address.replace(/\/+$/, '')
}
