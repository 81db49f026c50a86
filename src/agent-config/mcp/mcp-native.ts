/*
 * Lists the MCP servers of one configuration scope at a time and edits, adds or deletes them
 * there. `entry` decides between the list and the editor, and `scope` goes along with the requests
 * made here. Reads for the page go through `read`, which drops replies for a scope that has been
 * left. A change names the revision under which its scope was read; when the host refuses an old
 * one, `refresh` fetches the current revision and keeps the typed text. After a successful change
 * the list is read anew, since its revision is out of date.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import { choiceField, optionsOf } from '../../shell/frame/fields'
import { icon } from '../../shell/frame/icons'
import { iconButton, note } from '../../shell/frame/parts'
import { repeatableSave } from '../../shell/sync/repeatable'
import { openConfigPage, type Toolbar } from '../config-page'
import { jsonText, sheetOf, unread } from '../config-views'
import { reconnectBlock } from '../reconnect'
import type { McpScope, NativeMcpEntry, NativeMcpList } from './records'
import {
  newServerDraft,
  type ServerDraft,
  serverDefinition,
  serverEditorView,
  storedServerDraft,
} from './server-editor'

const scopes: Record<McpScope, string> = { local: '本机此项目', project: '项目共享', user: '此服务器用户' }
const reach: Record<McpScope, string> = {
  local: '仅影响本机用户在当前项目中的会话。',
  project: '写入项目 .mcp.json，可随项目共享；服务仍受 Claude 项目审批控制。',
  user: '影响此服务器用户的所有项目与 Claude 会话。',
}

const keptNotice = '你的编辑仍保留，保存会替换服务器上现有的配置。'

/** Without a definition the server is deleted. */
interface Change {
  name: string
  config?: unknown
}

/** What a change names: the revision under which the scope was read, and whether it had the server then. */
type Base = Pick<Entry, 'revision' | 'stored'>

/**
 * The draft is also the `Base` that `send` hands to `change`, so a new `revision` set by `refresh`
 * counts for the next try.
 */
interface Entry extends ServerDraft {
  revision: string
  change(change: Change, base: Base): Promise<unknown>
}

/** The MCP servers in Claude Code's own configuration files, which it reads when it starts. */
export function claudeNativeMcpConfigurations(back: () => void): void {
  let scope: McpScope = 'local'
  // Counts choices instead of comparing scopes: going from local to project and back to local also
  // makes the first read stale.
  let scopeChanges = 0
  let list: NativeMcpList | undefined
  let entry: Entry | undefined

  const page = openConfigPage('claude-mcp-native', '原生 MCP 配置', {
    toolbar,
    content: () => (entry ? editorView(entry) : listView()),
    place: () => (entry ? 'editor' : ''),
  })
  const reconnect = reconnectBlock(page, '重连会话', '正在重连会话，原生配置将在启动时加载')
  load()

  /** Reads in the chosen scope. When another is chosen meanwhile, the outcome is dropped and that one is listed. */
  async function read<T>(operation: string, body: object, take: (reply: T) => unknown): Promise<unknown> {
    const before = scopeChanges
    try {
      const reply = await page.ask<T>(operation, { scope, ...body })
      if (before === scopeChanges) return take(reply)
    } catch (error) {
      // A failure in a scope that has been left concerns nobody; it falls through to the list of
      // the present one.
      if (before === scopeChanges) throw error
    }
    // Goes through `read` again with the new count, so a further choice during this read is caught
    // as well.
    return readList()
  }

  function readList(): Promise<unknown> {
    return read<NativeMcpList>('mcp-native-list', {}, reply => (list = reply))
  }

  function load(notice = ''): void {
    // Closes the editor at once but keeps the old list, whose rows stay until the reply replaces
    // them.
    entry = undefined
    page.notice = notice
    void page.load(readList)
  }

  function chooseScope(chosen: string): void {
    scope = chosen as McpScope
    scopeChanges++
    // Rows and revision belong to the scope just left; kept, they could be opened or added to
    // under the wrong one.
    list = undefined
    load()
  }

  function open(draft: ServerDraft, revision: string): void {
    // `own` is named in its own initializer, which works because `readOwn` is called only after
    // the assignment.
    const own: Entry = {
      ...draft,
      revision,
      change: repeatableSave(post, () => readOwn(own)),
    }
    entry = own
    page.notice = ''
    page.clearError()
  }

  function post({ name, config }: Change, { revision, stored }: Base) {
    const named = { scope, name, revision }
    if (config === undefined) return page.ask('mcp-native-delete', named)
    // `create` follows from whether the scope had the server when it was read: a new `notes` goes
    // out with true, an edited one with false.
    return page.ask('mcp-native-save', { ...named, config, create: !stored })
  }

  // Tells `repeatableSave` what the host holds now: `is` recognizes a change that has already been
  // made, and `base` has the revision and presence for another try.
  async function readOwn(own: Entry) {
    const name = own.name.trim()
    const { revision, entries } = await page.ask<NativeMcpList>('mcp-native-list', { scope })
    const stored = listOf(entries).includes(name)
    const held = stored && (await page.ask<NativeMcpEntry>('mcp-native-config', { scope, name }))
    // A save counts as made when both configs give the same JSON text, a deletion when the name is
    // gone from the scope. With `held` false, a change that has a config never matches.
    const is = ({ name: sent, config }: Change) =>
      sent === name && (held ? config !== undefined && jsonText(config) === jsonText(held.config) : !config)
    return [{ is, base: { revision, stored }, reply: undefined }]
  }

  function edit(name: string): void {
    // The revision comes with the config, not from the list, which may be older.
    const take = ({ config, revision }: NativeMcpEntry) => open(storedServerDraft(name, config), revision)
    void page.perform(() => read('mcp-native-config', { name }, take))
  }

  /** The host asks for this when it refuses an old revision, so it must not cost what has been typed. */
  function refresh(own: Entry): void {
    const take = ({ config, revision }: NativeMcpEntry) => {
      const held = jsonText(config)
      // Has to be worked out before `held` is replaced. If "A" was read, "B" typed and the host
      // now has "C", the text stays "B" and `held` becomes "C"; an untouched "A" becomes "C".
      const kept = own.text !== own.held // also what was typed after a first try
      Object.assign(own, { revision, held, kept, text: kept ? own.text : held })
      if (kept) page.notice = keptNotice
    }
    page.notice = ''
    void page.load(async () => {
      if (own.stored) return read('mcp-native-config', { name: own.name }, take)
      // A server not yet stored has no config to read, so only the revision of its scope is
      // renewed.
      await readList()
      own.revision = list!.revision
    })
  }

  async function send(operation: 'save' | 'delete', sent: Entry): Promise<void> {
    await page.perform(async () => {
      if (page.busy) throw new Error('请等待当前任务结束后修改配置')
      await sent.change(operation === 'save' ? serverDefinition(sent) : { name: sent.name }, sent)
      // Reached only when the change succeeded; after a failure the draft stays for another try.
      entry = list = undefined
    })
    // An entry that is still there means that the change failed, and loading would close its
    // editor.
    if (!entry) load('已保存，重连会话后生效')
  }

  function toolbar(): Toolbar {
    const own = entry
    if (own) {
      const back = {
        title: '配置列表',
        label: '返回原生配置列表',
        disabled: page.loading,
        // The arrow keeps whatever a click passes along from being taken for the `notice`.
        click: () => load(),
      }
      return { back, caption: scopes[scope], refresh: { title: '重新读取配置', click: () => refresh(own) } }
    }
    // Without a list there is no revision that a new server could be saved under.
    const add = page.act(() => list && open(newServerDraft(), list.revision))
    return {
      back: { title: '运行状态', label: '返回 MCP 运行状态', click: back },
      refresh: { title: '重新读取配置', click: () => load() },
      actions: [
        { icon: 'plus', title: '添加原生服务', disabled: page.loading || page.busy || !list, click: add },
      ],
    }
  }

  function listView() {
    const rows = sheetOf(listOf(list?.entries), rowView, '此范围暂无 MCP 服务')
    const field = { id: 'mcp-scope', label: '配置范围', value: scope, options: optionsOf(scopes) }
    return html`
      ${choiceField({ ...field, disabled: reconnect.underWay(), change: page.act(chooseScope) })}
      ${note(`${reach[scope]} 修改后需重连会话加载；其他已运行会话需分别重连。`)}
      ${list ? rows : unread(page.loading, '正在读取配置…')}
      ${list ? reconnect.view() : nothing}`
  }

  function rowView(name: string) {
    const button = {
      title: '编辑原生配置',
      label: `编辑 ${name}`,
      disabled: page.loading,
      click: () => edit(name),
    }
    return html`<div class="row">
      ${icon('plug')}<b class="cut">${name}</b>${iconButton({ icon: 'pencil', ...button })}
    </div>`
  }

  // The parameter hides the page's `entry`, so the buttons act on the draft they were drawn for.
  function editorView(entry: Entry) {
    return html`
      ${note(`${reach[scope]} 保存后重连会话生效。`)}
      ${serverEditorView(page, entry, {
        maxLength: 65_536,
        save: { title: '保存原生配置', click: () => send('save', entry) },
        remove: {
          title: '删除原生服务配置',
          question: `从${scopes[scope]}删除此服务？`,
          cancel: { title: '取消', label: '取消删除' },
          confirm: { title: '确认删除', label: '确认删除原生服务配置' },
          click: () => send('delete', entry),
        },
      })}`
  }
}
