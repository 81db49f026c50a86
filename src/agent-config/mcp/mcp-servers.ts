/*
 * Shows the MCP servers of the open Claude session, with switches, reconnection, authorization and
 * an editor. Replies that carry the whole list end in `take`, which replaces what is shown and
 * closes the editor; a failure never gets there, so list and draft stay as they were. `draft`
 * decides which view is drawn. No revision guards these configs: `save` itself compares the host's
 * text with what was read before it overwrites anything. The configuration scopes and the
 * authorization are pages of their own, opened from here.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import { disclosure } from '../../shell/frame/disclosure'
import { switchField } from '../../shell/frame/fields'
import { iconButton } from '../../shell/frame/parts'
import { keyed } from '../../shell/frame/repeat'
import { isClaude } from '../../shell/store'
import { unlessMade } from '../../shell/sync/repeatable'
import { labelOf } from '../../shell/text'
import { openConfigPage, type Toolbar } from '../config-page'
import { cards, jsonText, unread } from '../config-views'
import { claudeNativeMcpConfigurations } from './mcp-native'
import { claudeMcpAuthentication } from './mcp-oauth'
import type { McpServerList, McpServerStatus } from './records'
import {
  newServerDraft,
  type ServerDraft,
  serverDefinition,
  serverEditorView,
  storedServerDraft,
} from './server-editor'

const states = {
  connected: '已连接',
  pending: '连接中',
  failed: '连接失败',
  disabled: '已停用',
  'needs-auth': '需要认证',
}
/**
 * `disabled` has no mark, so `serverView` falls back to `muted` for it, as for a status it doesn't
 * know.
 */
const marks = new Map([
  ['connected', 'connected'],
  ['pending', 'running'],
  ['failed', 'error'],
  ['needs-auth', 'approval'],
])

/** The MCP servers that the open session has loaded, and an editor for those that are its own. */
export function showClaudeMcpServers(): void {
  if (!isClaude()) return
  // Undefined until a first reply has come, which is not the same as an empty list.
  let servers: McpServerStatus[] | undefined
  let draft: ServerDraft | undefined

  const page = openConfigPage('claude-mcp', 'MCP 服务', {
    toolbar,
    content() {
      if (draft) return editorView(draft)
      if (!servers) return unread(page.loading, '正在加载服务…')
      return cards(servers, server => keyed(server.name, serverView(server)), 'plug', '暂无 MCP 服务')
    },
    place: () => (draft ? 'editor' : ''),
  })
  load()

  // Holds back changes during a read as well as while the session is at work.
  function blocked(): boolean {
    return page.loading || page.busy
  }

  /** Every reply has the whole list, which then is what the page shows. */
  function take(list: McpServerList): void {
    servers = listOf(list.servers)
    draft = undefined
  }

  async function send(operation: string, body?: object): Promise<void> {
    take(await page.ask<McpServerList>(operation, body))
  }

  /** The host takes the text whatever it has by now: what another device has written there is shown first. */
  async function save(draft: ServerDraft): Promise<void> {
    // Comes before the first request: if the draft yields no definition, the host isn't asked at
    // all.
    const definition = serverDefinition(draft)
    if (draft.stored) {
      const held = jsonText((await page.ask<{ config?: unknown }>('mcp-config', { name: draft.name })).config)
      // Say "A" was read and another device wrote "B". "B" is neither `held` nor `sent`, so this
      // save stops. `held` is now "B", and the next save goes through unless the host has changed
      // yet again.
      if (held !== draft.held && held !== draft.sent) {
        Object.assign(draft, { held, kept: true })
        throw new Error('此服务的配置刚在别处被修改。你的编辑已保留，再次保存将覆盖对方的修改')
      }
      // Noted before the request goes out. If its reply is lost, the next save finds this very
      // text on the host and doesn't take it for someone else's.
      draft.sent = jsonText(definition.config)
    }
    await send('mcp-save', definition)
  }

  async function remove(name: string): Promise<void> {
    // When the deletion seems to fail, the list is asked for: without the name in it, that list
    // serves as the reply; with the name still there, undefined says that the deletion wasn't
    // made.
    const list = await unlessMade(page.ask<McpServerList>('mcp-delete', { name }), async () => {
      const now = await page.ask<McpServerList>('mcp-status')
      return listOf(now.servers).some(server => server.name === name) ? undefined : now
    })
    take(list)
  }

  function load(): void {
    void page.load(() => send('mcp-status'))
  }

  function leaveEditor(): void {
    // Cleared before the read, so the way back to the list doesn't depend on the host's answer.
    draft = undefined
    load()
  }

  function edit(name: string): void {
    void page.perform(async () => {
      const { config } = await page.ask<{ config?: unknown }>('mcp-config', { name })
      // Set only once the config has arrived; a failed read leaves the person in the list.
      draft = storedServerDraft(name, config)
    })
  }

  function toolbar(): Toolbar {
    const disabled = page.loading
    if (draft) return { back: { title: '返回服务列表', disabled, click: leaveEditor }, caption: '当前会话' }
    const add = () => page.perform(async () => (draft = newServerDraft()))
    // Stays open to use while the session works, unlike adding a server. The callback brings the
    // person back to a freshly opened page.
    const openScopes = () => claudeNativeMcpConfigurations(showClaudeMcpServers)
    return {
      caption: `${servers?.length ?? '…'} 个服务`,
      refresh: { title: '刷新服务', click: load },
      actions: [
        { icon: 'plus', title: '添加会话 MCP 服务', disabled: blocked(), click: add },
        { icon: 'settings-2', title: '原生配置范围', disabled, click: openScopes },
      ],
    }
  }

  function serverView(server: McpServerStatus) {
    const { name, status, serverInfo } = server
    const tools = listOf(server.tools)
    const version = serverInfo?.version ? html` · <span class="mono">${serverInfo.version}</span>` : nothing
    const toolsView = disclosure({
      summary: `${tools.length} 个工具`,
      content: () => html`<ul class="mcp-tools mono">${tools.map(tool => html`<li>${tool.name}</li>`)}</ul>`,
    })
    // A server counts as on unless its status is `disabled`, so one that failed to connect still
    // has its switch on. Toggling changes nothing here; the list in the reply does.
    return html`<article class="sheet card mcp-server" data-server=${name}>
      ${switchField({
        label: `启用 ${name}`,
        words: html`<b>${name}</b>`,
        value: status !== 'disabled',
        ends: status !== 'disabled',
        disabled: blocked(),
        change: enabled => page.perform(() => send('mcp-toggle', { name, enabled })),
      })}
      <div class="settings-line">
        <p><i class="dot ${marks.get(status) ?? 'muted'}"></i> ${labelOf(states, status)}${version}</p>
        ${buttonsView(server)}
      </div>
      ${tools.length ? toolsView : nothing}
    </article>`
  }

  function buttonsView({ name, status, authSupported, managed }: McpServerStatus) {
    // A disabled server can't be reconnected or authorized, but its config can still be edited,
    // which is why `editing` leaves the status out.
    const disabled = blocked() || status === 'disabled'
    const reconnect = () => page.perform(() => send('mcp-reconnect', { name }))
    const authorize = () => claudeMcpAuthentication(name)
    const editing = { disabled: blocked(), click: () => edit(name) }
    // Either sign is enough: a server that asks for authorization gets the button even without
    // `authSupported`.
    const takesOAuth = authSupported || status === 'needs-auth'
    return html`
      ${iconButton({ icon: 'refresh-cw', title: '重新连接', label: `重新连接 ${name}`, disabled, click: reconnect })}
      ${takesOAuth ? iconButton({ icon: 'key-round', title: '管理认证', disabled, click: authorize }) : nothing}
      ${managed ? iconButton({ icon: 'pencil', title: '编辑会话配置', ...editing }) : nothing}`
  }

  // Takes the draft as a parameter, so a button keeps to the one it was drawn for even if the
  // page's own is cleared.
  function editorView(draft: ServerDraft) {
    return serverEditorView(page, draft, {
      save: {
        title: '保存配置',
        click: () => page.perform(() => save(draft)),
      },
      remove: {
        title: '删除服务',
        question: '删除这个服务？',
        cancel: { title: '取消' },
        confirm: { title: '确认删除服务' },
        click: () => page.perform(() => remove(draft.name)),
      },
    })
  }
}
