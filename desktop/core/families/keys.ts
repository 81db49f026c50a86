/*
 * Manages stored SSH keys: making, importing, renaming and deleting them, and moving a server's
 * login over to one. Generated and imported keys both pass through `add`, which refuses
 * duplicates. `install` writes the public key to the server with a password login and then hands
 * over to `use`, which proves the key before it changes the profile. Each answer carries the key
 * list as it is after the action, without the private parts.
 */
import type { SshKeyAction, SshKeyReply } from '../../../src/shell/bridge'
import { actionOf, type Fields, fields, filled, text } from '../arguments'
import { Failure } from '../failure'
import type { Family, Ground } from '../family'
import { newId, withRow } from '../kept'
import { type Server, type StoredKey, sameLogin } from '../server-store'

type Extra = Omit<SshKeyReply, 'keys'>

export function keys({ servers, logins, platform }: Ground): Family {
  const stored = servers.keys
  const nameOf = (name: unknown) => filled(name, '密钥名称', 80)

  function keyOf(id: unknown): StoredKey {
    const key = stored.value.find(key => key.id === id)
    if (!key) throw new Failure('密钥不存在，请刷新密钥列表')
    return key
  }

  function add(name: string, privateKey: string, passphrase: string): Extra {
    const publicHalf = platform.readKey(privateKey, passphrase)
    // Compared by fingerprint, so the same key under another name is still a duplicate.
    const twin = stored.value.find(({ fingerprint }) => fingerprint === publicHalf.fingerprint)
    if (twin) throw new Failure(`此密钥已经导入，名称为“${twin.name}”`)
    const id = newId()
    // Only the sealed forms go into the row.
    const secrets = { privateKey: platform.seal(privateKey), passphrase: platform.seal(passphrase) }
    stored.set([...stored.value, { id, name, ...publicHalf, ...secrets }])
    return { createdId: id }
  }

  /** The profile switches only once a login with the key has worked. */
  async function use(server: Server, key: StoredKey): Promise<Extra> {
    const machine = await logins.withCredentials(server, servers.keyCredentials(key))
    // The login was just the proof. If it fails, the line above throws and the profile stays as it
    // was.
    machine.close()
    // The login took time, so server and key are both looked up again. If the key was deleted
    // meanwhile, `keyOf` throws before `put` is reached.
    servers.put({ ...servers.still(server, sameLogin), auth: 'key', keyId: keyOf(key.id).id })
    return { profiles: servers.list() }
  }

  const actions: Record<SshKeyAction, (body: Fields) => Extra | Promise<Extra>> = {
    list: () => ({}),

    async generate(body) {
      // Name and passphrase are checked first, so bad input costs no key generation.
      const name = nameOf(body.name)
      const passphrase = text(body.passphrase ?? '', '密钥口令')
      return add(name, await platform.makeKey(passphrase), passphrase)
    },

    async install({ profileId, id, password }) {
      const [server, key] = [servers.get(profileId), keyOf(id)]
      if (!password) throw new Failure('请填写服务器密码')
      // The password serves this one login and is not stored here.
      const machine = await logins.withCredentials(server, { password: text(password, '服务器密码') })
      // Closes the login when writing the key fails, too.
      await machine.authorize(key.publicKey).finally(() => machine.close())
      // By now the public key is on the server, so a refused key login needs its own words. Other
      // errors pass unchanged, and in either case `use` has not switched the profile.
      return use(server, key).catch(error => {
        if (!(error instanceof Failure) || error.code !== 'ssh-auth') throw error
        throw new Failure('公钥已写入，但服务器未接受密钥登录，仍使用原认证方式。请检查 SSH 配置', error.code)
      })
    },

    use: ({ profileId, id }) => use(servers.get(profileId), keyOf(id)),

    rename({ id, name }) {
      stored.set(withRow(stored.value, { ...keyOf(id), name: nameOf(name) }))
      return {}
    },

    delete({ id }) {
      const key = keyOf(id)
      // Only servers that log in by key count. One that is back on a password may still carry the
      // `keyId` and does not block the deletion.
      const user = servers.all.find(({ auth, keyId }) => auth === 'key' && keyId === key.id)
      if (user) throw new Failure(`“${user.name}”正在使用此密钥，请先更换它的认证方式`)
      stored.set(stored.value.filter(other => other !== key))
      return {}
    },
  }

  // The fields are picked by name because the rows also hold the sealed private key and
  // passphrase, which must not reach a page.
  const reply = (extra: Extra): SshKeyReply => ({
    keys: stored.value.map(({ id, name, type, fingerprint, publicKey }) => ({
      id,
      name,
      type,
      fingerprint,
      publicKey,
    })),
    ...extra,
  })

  return {
    calls: {
      sshKeys: async (_caller, action, body) => reply(await actionOf(actions, action)(fields(body))),
      // Here the passphrase comes before the private key; `add` takes them the other way round.
      importKey: (_caller, name, passphrase, privateKey) =>
        reply(add(nameOf(name), text(privateKey, '私钥', 65_536), text(passphrase, '密钥口令'))),
    },
  }
}
