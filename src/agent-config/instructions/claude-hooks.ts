/*
 * Lists the hooks of a session's catalog and edits one at a time, with the list and the editor
 * sharing one page. The catalog is read first, and the buttons that change something stay disabled
 * until it is there. An edit fetches the full hook by its id, turns its config into JSON text, and
 * parses that text again only on saving. Saves and removals both go through one sender, which
 * takes the catalog from the reply and returns to the list. If the outcome of a change is in
 * doubt, a fresh catalog is compared with the one last shown.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import { disclosure } from '../../shell/frame/disclosure'
import { choiceField, optionsOf, textField } from '../../shell/frame/fields'
import { iconButton, inlineConfirm, note } from '../../shell/frame/parts'
import { keyed } from '../../shell/frame/repeat'
import { repeatableSave, unlessMade } from '../../shell/sync/repeatable'
import { dotted, labelOf } from '../../shell/text'
import { openConfigPage, type Toolbar } from '../config-page'
import { action, cards, codeField, fieldNote, inSteps, jsonText, parseJson, unread } from '../config-views'
import { scopeLabels } from '../scopes'
import { hookWarnings, locksHooks } from './hook-policy'
import type { HookDefinition, HookEditResult, NativeHook, NativeHookCatalog } from './records'

/**
 * The keys are the values sent to the host as a hook's source, and they are also the choices in
 * the editor. A catalog hook may have a source outside these three, so its card needs a fallback
 * label.
 */
const sources = {
  userSettings: scopeLabels.user,
  projectSettings: scopeLabels.project,
  localSettings: scopeLabels.local,
}

/** What can be changed of a hook. */
type HookFields = Pick<HookDefinition, 'source' | 'event' | 'matcher' | 'config'>

/** A hook in the editor: its JSON is the text as it is typed. */
interface HookForm extends Omit<HookDefinition, 'config'> {
  /**
   * Empty stands for no matcher, so that the text field has a string to show; sameHook treats a
   * missing one alike.
   */
  matcher: string
  /**
   * It may be invalid JSON while it is being typed; fieldsOf parses it when the form is sent.
   */
  text: string
  /**
   * Made once for each opening of the editor, so that a second try from the same form goes through
   * the same repeatable save.
   */
  save(fields: HookFields, id: string | undefined): Promise<HookEditResult>
}

/** What the agent runs on its own events: a list, and an editor in its place. */
export function showClaudeHooks(back: () => void): void {
  let data: NativeHookCatalog | undefined
  /** An event's name, or empty for all. */
  let filter = ''
  // Goes up with each choice of a filter, even of the same one, so that edit can tell whether the
  // person has moved on while a hook was being read.
  let filterChanges = 0
  let editor: HookForm | undefined
  /** The hook whose deletion waits for a yes. */
  let removing: string | undefined

  const page = openConfigPage('claude-hooks', 'Hook 配置', {
    toolbar,
    content() {
      const warnings = [...(data ? hookWarnings(data) : []), page.busy && '任务和审批结束后可编辑 Hook。']
      return html`
        <div class="hook-warnings">${warnings.filter(Boolean).map(note)}</div>
        ${editor ? editorView(editor) : listView()}`
    },
    place: () => (editor ? 'editor' : ''),
  })
  const steps = inSteps(page, 40, '加载更多 Hook')
  load()

  // Worked out anew at each drawing, because a task may start or a read may begin while the editor
  // or a question is open.
  function blocked(): boolean {
    return page.loading || page.busy || !data || locksHooks(data)
  }

  function events() {
    return listOf(data?.events)
  }

  // The question about a deletion is dropped with the old catalog: the id it refers to may not be
  // in the new one.
  function load(): void {
    void page.load(async () => {
      data = await page.ask<NativeHookCatalog>('native-hooks')
      removing = undefined
    })
  }

  /** Opens the editor, or the list for no hook. */
  function show(hook: HookDefinition | undefined): void {
    // The form is a copy, so typing changes neither the catalog nor the hook that was read.
    // Whether it has an id decides between 'replace' and 'add', and passing undefined closes the
    // editor along with its draft.
    editor = hook && {
      ...hook,
      matcher: hook.matcher ?? '',
      text: jsonText(hook.config),
      save: repeatableSave(
        (fields, id) => page.ask('hook-edit', { op: id ? 'replace' : 'add', id, ...fields }),
        readNewHooks,
      ),
    }
    removing = undefined
    page.clearError()
    page.redraw()
  }

  // Starts from the filtered event, or else from the first in the catalog. There must be at least
  // one, which the toolbar sees to by disabling the button when the list is empty.
  function add(): void {
    const event = filter || events()[0]!.name
    show({ source: 'projectSettings', event, config: { type: 'command', command: '' } })
  }

  // The list entry lacks the full config, so the hook is read before the editor opens. If the
  // filter changes from count 2 to 3 during the read, the reply is dropped and the list stays.
  function edit({ id }: NativeHook): void {
    const before = filterChanges
    void page.write(async () => {
      try {
        const hook = await page.ask<HookDefinition>('hook-read', { id })
        if (before === filterChanges) show({ id, ...hook })
      } catch (error) {
        if (before === filterChanges) throw error // else the person is looking for something else by now
      }
    })
  }

  // The drawn count goes back to 40, since it was reached in a list of other hooks, and an open
  // question would belong to a card that may now be filtered out.
  function setFilter(event: string): void {
    filter = event
    filterChanges++
    removing = undefined
    steps.reset()
  }

  /** What has come since the list was read: each version of a hook has an id of its own. */
  async function readNewHooks() {
    // Taken before the new read and from the catalog on display. With a and b known and a, b and c
    // returned, only c is read in full, provided it is editable.
    const known = listOf(data?.hooks).map(({ id }) => id)
    const catalog = await page.ask<NativeHookCatalog>('native-hooks')
    const added = listOf(catalog.hooks).filter(({ id, editable }) => editable && !known.includes(id))
    const read = async ({ id }: NativeHook) => {
      const hook = await page.ask<HookDefinition>('hook-read', { id })
      const is = (fields: HookFields) => sameHook(fields, hook)
      // The reply has the shape of an ordinary edit result, so send needs no separate path for a
      // save that is recognised afterwards.
      return { is, base: id, reply: { catalog, catalogConfirmed: true } }
    }
    return Promise.all(added.map(read))
  }

  // The second function settles from a fresh catalog whether the removal took place, and answers
  // undefined where that can't be shown.
  function remove(id: string | undefined): Promise<HookEditResult> {
    return unlessMade(page.ask('hook-edit', { op: 'remove', id }), async () => {
      const catalog = await page.ask<NativeHookCatalog>('native-hooks')
      const left = listOf(catalog.hooks)
      // One that was changed elsewhere has another id, and is still there.
      const gone = left.length < listOf(data?.hooks).length && left.every(hook => hook.id !== id)
      // Both conditions are needed. Of three hooks, two left without this id means it is gone;
      // three left without it means that it lives on under a new id.
      return gone ? { catalog, catalogConfirmed: true } : undefined
    })
  }

  // The order matters: if the change throws, be it on bad JSON or at the host, nothing after it
  // runs, so the catalog, the editor and its draft stay as they were.
  function send(change: () => Promise<HookEditResult>): void {
    page.notice = ''
    void page.write(async () => {
      const reply = await change()
      data = reply.catalog
      page.notice = reply.catalogConfirmed
        ? '已保存，原生目录已确认。'
        : '已保存；当前会话的目录尚未确认更新，请刷新或重连后核对。'
      show(undefined)
    })
  }

  // In the editor, back leads to the list and gives up the draft; only from the list does it leave
  // for the session settings.
  function toolbar(): Toolbar {
    if (editor) {
      const back = { title: '返回 Hook 列表', disabled: page.loading, click: () => show(undefined) }
      return { back, caption: editor.id ? '编辑 Hook' : '新建 Hook' }
    }
    return {
      back: { title: '返回会话设置', click: back },
      caption: `${data ? listOf(data.hooks).length : '…'} 个 Hook`,
      refresh: { title: '刷新 Hook 目录', click: load },
      actions: [{ icon: 'plus', title: '添加 Hook', disabled: blocked() || !events().length, click: add }],
    }
  }

  function eventOptions() {
    return events().map(({ name }) => ({ value: name, text: name }))
  }

  function listView() {
    if (!data) return unread(page.loading, '正在读取原生 Hook…', '尚未读取 Hook 目录')
    // Filtering comes before the steps, so that the 40 drawn at first are 40 matches, and the
    // button for more counts matches too.
    const hooks = listOf(data.hooks).filter(({ event }) => !filter || event === filter)
    const options = [{ value: '', text: '全部事件' }, ...eventOptions()]
    return html`
      ${choiceField({ id: 'hook-filter', label: '事件', value: filter, options, change: page.act(setFilter) })}
      ${cards(steps.shown(hooks), hook => keyed(hook, hookView(hook)), 'webhook', '当前没有匹配的 Hook')}
      ${steps.more(hooks)}
      ${note(data.truncated && 'Hook 目录过长，仅展示部分条目。')}`
  }

  function hookView(hook: NativeHook) {
    const source = hook.sourceLabel || labelOf(sources, hook.source, '未知来源')
    const disabled = blocked()
    // This only opens the question in the card; nothing is sent before the confirmation. The card
    // also checks that the hook has an id, as a missing one would equal an empty removing.
    const ask = page.act(() => (removing = hook.id))
    const buttons = html`
      ${iconButton({ icon: 'pencil', title: '编辑 Hook', disabled, click: () => edit(hook) })}
      ${iconButton({ icon: 'trash-2', title: '删除 Hook', danger: true, disabled, click: ask })}`
    return html`<article class="sheet card hook ${hook.disabled ? 'inactive' : ''}">
      <header>
        <div class="words">
          <b class="mono cut">${hook.displayText || hook.type || 'Hook'}</b>
          <small>${dotted(hook.event, source, hook.pluginName, hook.disabled && '原生已禁用')}</small>
        </div>
        ${hook.editable ? buttons : nothing}
      </header>
      ${disclosure({
        summary: dotted('配置详情', hook.runsOnce && '仅一次', hook.runsInBackground && '后台'),
        content: () => detailsView(hook),
      })}
      ${hook.id && hook.id === removing ? questionView(hook) : nothing}
    </article>`
  }

  // The confirming button tests for a block again, because one may have arisen after the question
  // was opened.
  function questionView({ id, source }: NativeHook) {
    return inlineConfirm(
      `从 ${labelOf(sources, source)} 删除此 Hook？`,
      { title: '取消', label: '取消删除 Hook', click: page.act(() => (removing = undefined)) },
      { title: '确认删除 Hook', disabled: blocked(), click: () => send(() => remove(id)) },
      { worded: true },
    )
  }

  function editorView(form: HookForm) {
    const disabled = blocked()
    const eventNamed = (event: string) => events().find(({ name }) => name === event)
    // A matcher is cleared when the new event takes none, as it would otherwise be sent along with
    // the hook.
    const chooseEvent = (event: string) => {
      form.event = event
      if (!eventNamed(event)?.supportsMatcher) form.matcher = ''
    }
    // Also drawn for an event without matcher support if the hook came with a matcher, so that
    // what will be saved is visible.
    const matcher = textField({
      id: 'hook-matcher',
      label: '匹配条件',
      value: form.matcher,
      maxLength: 10_000,
      disabled,
      change: matcher => (form.matcher = matcher),
    })
    // The source can be chosen for a new hook alone. While editing is blocked the JSON is
    // read-only rather than disabled, so its text can still be selected and copied.
    return html`
      <section class="sheet settings-fields">
        ${choiceField({
          id: 'hook-source',
          label: '来源',
          value: form.source,
          options: optionsOf(sources),
          disabled: disabled || Boolean(form.id),
          change: page.act(source => (form.source = source)),
        })}
        ${choiceField(
          {
            id: 'hook-event',
            label: '事件',
            value: form.event,
            options: eventOptions(),
            disabled,
            change: page.act(chooseEvent),
          },
          fieldNote(eventNamed(form.event)?.summary),
        )}
        ${eventNamed(form.event)?.supportsMatcher || form.matcher ? matcher : nothing}
        ${note(form.headersRedacted && '请求头已隐藏；留空的值或省略 headers 会保留服务器现有值。')}
        ${codeField({
          id: 'hook-json',
          label: 'Hook · JSON',
          rows: 10,
          value: form.text,
          readonly: disabled,
          change: text => (form.text = text),
        })}
        ${note('保存后由原生事件触发执行。用户级配置影响该用户的所有项目。')}
      </section>
      <div class="dialog-actions settings-save">
        ${action('保存 Hook', {
          icon: 'check',
          primary: true,
          disabled,
          spinning: page.loading,
          click: () => send(async () => form.save(fieldsOf(form), form.id)),
        })}
      </div>`
  }
}

/**
 * Throws on invalid JSON. The caller wraps it in an async function, which turns the throw into a
 * rejection that send awaits.
 */
function fieldsOf({ source, event, matcher, text }: HookForm): HookFields {
  return { source, event, matcher, config: parseJson(text, 'Hook JSON 格式无效，草稿已保留。') }
}

/** Whether the host has just these fields. The request headers that it hides don't count. */
function sameHook(fields: HookFields, held: HookDefinition): boolean {
  // Setting headers to undefined on both sides makes JSON leave the key out, so redacted values
  // can't make equal hooks look different.
  const hidden = held.headersRedacted && { headers: undefined }
  // Compares serialised text, so the order of keys within config counts, while a missing matcher
  // equals an empty one.
  const text = ({ source, event, matcher = '', config }: HookFields) =>
    jsonText([source, event, matcher, { ...(config as object), ...hidden }])
  return text(fields) === text(held)
}

/**
 * The timeout is tested against undefined, so 0 is still shown, as 0s.
 */
function detailsView({ matcher, contentLabel, type, timeout, commandText, condition }: NativeHook) {
  return html`
    ${note(matcher && `匹配条件：${matcher}`)}
    ${note(dotted(contentLabel || type || '配置', timeout !== undefined && `超时 ${timeout}s`))}
    <pre class="hook-command" tabindex="0">${commandText}</pre>
    ${note(condition && `条件：${condition}`)}`
}
