/*
 * Passes a page's requests on to the connector of a profile, and keeps the tokens of shares in the
 * profile itself. The calls for renaming, tmux and sharing only build a method, path and body; ask
 * then finds the server, checks the method and sends it all with the caller's signal. shareToken
 * works on the server store alone.
 */
import type { HostSharingConfig, Method } from '../../../src/shell/bridge'
import { filled, oneOf, segment, text } from '../arguments'
import type { Caller, Family, Ground } from '../family'
import { withRow } from '../kept'

const methods: Method[] = ['GET', 'POST', 'PUT', 'DELETE', 'PATCH']

export function requests({ servers, connectors }: Ground): Family {
  function ask<T>(
    { signal }: Caller,
    profile: string,
    method: Method,
    path: string,
    body = '{}',
  ): Promise<T> {
    const server = servers.get(profile)
    oneOf(method, '请求方法', methods)
    return connectors.ask(server, method, text(path, '请求路径'), text(body, '请求内容'), signal)
  }

  return {
    calls: {
      requestForProfile: ask,
      modelGateway: ask,

      renameRemote(caller, profile, kind, id, name) {
        // Kind projects with id 7 gives /projects/7/rename and a body with name; sessions take
        // title instead.
        const path = `/${oneOf(kind, '重命名对象', ['projects', 'sessions'])}/${segment(id, '编号')}/rename`
        const body = { [kind === 'projects' ? 'name' : 'title']: filled(name, '名称') }
        return ask(caller, profile, 'POST', path, JSON.stringify(body))
      },

      agentSessionRequest: (caller, profile, sid) =>
        sid === ''
          ? ask(caller, profile, 'GET', '/tmux')
          : ask(caller, profile, 'POST', `/sessions/${segment(sid, '会话编号')}/tmux-stop`),

      sharingConfig: (caller, profile, method, body) =>
        ask<HostSharingConfig>(
          caller,
          profile,
          oneOf(method, '请求方法', ['GET', 'PUT']),
          '/host/sharing',
          body,
        ),
    },

    blocking: {
      shareToken(profile, share, operation, value) {
        const server = servers.get(profile)
        const id = filled(share, '共享编号', 200)
        if (oneOf(operation, '操作', ['get', 'set']) === 'get') {
          return servers.unseal(server, server.shareTokens.find(row => row.id === id)?.token)
        }
        // An empty value removes the share's entry. Any other is sealed before it is stored, as
        // get unseals what it finds.
        const shareTokens = text(value, '令牌', 8_192)
          ? withRow(server.shareTokens, { id, token: servers.seal(server, value) })
          : server.shareTokens.filter(row => row.id !== id)
        servers.put({ ...server, shareTokens })
        return 'ok'
      },
    },
  }
}
