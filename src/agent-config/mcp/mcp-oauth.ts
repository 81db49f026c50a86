import { html } from 'lit-html'
import { textField } from '../../shell/frame/fields'
import { toast } from '../../shell/frame/notices'
import { inlineConfirm, note } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { outwardLink, webAddress } from '../../shell/links'
import { askSession, openConfigPage } from '../config-page'
import { action, unread } from '../config-views'
import { type HeldAttempt, hasOAuthBridge, heldAttempt, oauthBridge } from './oauth-bridge'
import type { McpAuthAttempt, McpAuthResult, McpAuthState } from './records'

/** Where the browser sends the person back to the phone app. */
const appRedirect = 'app.vantleagent.android://oauth/mcp'

const backToServers = () => void hooks.showClaudeMcpServers?.()

/**
 * Authorizes one MCP server in a browser; the credentials stay on the host. Where the native part can take the
 * browser's return, all goes through it, and `held` is the attempt that it keeps. Else the person brings the
 * browser's last address back by hand.
 */
export async function claudeMcpAuthentication(name: string, held?: HeldAttempt): Promise<void> {
  const native = hasOAuthBridge()
  let state: McpAuthState | undefined
  let callback = ''
  let clearing = false

  const page = openConfigPage('claude-mcp-auth', 'MCP 认证', {
    toolbar: () => ({
      back: { title: '返回服务列表', click: backToServers },
      caption: html`<b>${name}</b>`,
      refresh: { title: '刷新认证状态', click: () => page.load(() => readState('mcp-auth-state')) },
    }),
    content: () => (state ? stateView(state) : unread(page.loading, '正在读取认证状态…')),
  })
  await page.load(async () => {
    if (native && !held) {
      const any = await page.reply(heldAttempt().catch(() => undefined))
      if (any?.session === page.sid && any.name === name) held = any
    }
    await readState('mcp-auth-state')
    if (held && state) await complete(held, state).catch(page.fail)
  })

  async function request(operation: string, fields: object = {}): Promise<McpAuthState & McpAuthResult> {
    const body = { name, ...fields }
    const session = page.sid
    const asked = native
      ? oauthBridge('request', { session, action: operation, body })
      : askSession(session, operation, body)
    const reply = ((await asked) ?? {}) as McpAuthState & McpAuthResult
    // An attempt that is over is forgotten, whether or not the page is still open.
    if (operation === 'mcp-auth-callback' || reply.status === 'connected') await finish()
    page.signal.throwIfAborted()
    return reply
  }

  async function finish(): Promise<void> {
    const attempt = held?.attempt
    held = undefined
    // Were this failure shown, an accepted callback would look refused, and its used code be sent again.
    if (attempt) await oauthBridge('finish', { attempt }).catch(() => {})
  }

  async function readState(operation: string, fields?: object): Promise<void> {
    state = await request(operation, fields)
    clearing = false
    const unusable = state.auth?.phase === 'waiting' && !webAddress(state.auth.authUrl)
    if (unusable) page.fail(new Error('授权地址无效，请重新开始认证。'))
  }

  /** Has the native part hand over the callback that it has caught, unless that would be the second time. */
  async function complete({ attempt, delivery }: HeldAttempt, { auth }: McpAuthState): Promise<void> {
    if (auth?.attemptId !== attempt) {
      await finish()
      throw new Error('此次授权已结束或已更换，请重新开始认证。')
    }
    if (delivery === 'submitted') throw new Error('授权结果待确认，请刷新服务状态；不会重复提交授权码。')
    page.notice = '正在提交授权结果…'
    page.redraw()
    try {
      leave((await page.reply(oauthBridge('submit', { attempt }))) as McpAuthResult | undefined)
    } catch {
      throw new Error('授权结果待处理，请刷新服务状态。')
    } finally {
      page.notice = ''
    }
  }

  function leave(result: McpAuthResult | undefined): void {
    if (result?.reconnectRequired) toast('认证已保存，请重新连接 MCP 服务')
    backToServers()
  }

  function conclude(operation: string, fields?: object): void {
    void page.perform(async () => leave(await request(operation, fields)))
  }

  function openInBrowser(event: Event, auth: McpAuthAttempt): void {
    event.preventDefault()
    const { attemptId: attempt, callbackState: state, redirectUri } = auth
    const url = webAddress(auth.authUrl)!.href
    page.clearError()
    oauthBridge('open', { session: page.sid, name, attempt, url, state, redirectUri }).then(() => {
      held = { attempt }
    }, page.fail)
  }

  function stateView({ status, auth }: McpAuthState) {
    const waiting = auth?.phase === 'waiting'
    const progress = waiting
      ? '在浏览器中完成服务授权。'
      : '原生认证结果暂未确认。请刷新服务状态；仍未连接时，重新连接 Claude 会话后再试。'
    const text =
      status === 'connected' ? '服务已连接。' : auth ? progress : '认证凭据由服务器上的 Claude Code 保存。'
    if (auth && !waiting) return html`<p>${text}</p>`
    // An attempt whose address can't be opened leads nowhere: the way on is a new one.
    return html`<p>${text}</p>${auth && webAddress(auth.authUrl) ? attemptView(auth) : beginView()}`
  }

  function attemptView(auth: McpAuthAttempt) {
    const click = native ? (event: Event) => openInBrowser(event, auth) : undefined
    const link = outwardLink(auth.authUrl, '打开授权页面', { click })
    if (!auth.callbackExpected) return html`${link}${note('完成浏览器授权后，返回刷新服务状态。')}`
    const disabled = page.loading
    const submit = () =>
      conclude('mcp-auth-callback', { attempt_id: auth.attemptId, callback_url: callback.trim() })
    return html`
      ${link}
      ${note('若浏览器无法打开最后的回调页面，请复制地址栏的完整地址并提交。')}
      ${textField({
        id: 'mcp-callback',
        type: 'url',
        label: '授权回调地址',
        value: callback,
        disabled,
        change: address => (callback = address),
      })}
      ${action('提交授权回调', { icon: 'check', primary: true, disabled, click: submit })}`
  }

  function beginView() {
    const disabled = page.loading
    const ask = (open: boolean) => page.act(() => (clearing = open))
    const begin = () =>
      page.perform(() => readState('mcp-authenticate', native ? { redirect_uri: appRedirect } : {}))
    if (clearing) {
      return inlineConfirm(
        '清除此服务器用户保存的服务认证？其他使用相同认证的会话也可能需要重新授权。',
        { title: '取消', disabled, click: ask(false) },
        { title: '确认清除认证', disabled, icon: 'log-out', click: () => conclude('mcp-auth-clear') },
        { worded: true },
      )
    }
    return html`<div class="config-buttons">
      ${action('清除服务认证', { icon: 'log-out', danger: true, disabled, click: ask(true) })}
      ${action('开始服务认证', { icon: 'key-round', primary: true, disabled, click: begin })}
    </div>`
  }
}
