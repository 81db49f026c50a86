/*
 * A page that lists the marketplaces and, while a task is set, shows an editor in place of the
 * list. The editor fills one shared form, which `request` turns into a body, or into nothing while
 * something is missing. `run` sends it by way of carryOut and takes the catalogue in the reply as
 * the new list. An add carries the revision of the whole catalogue and the other tasks that of
 * their market, so nothing can begin before the list has been read.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import { choiceField, optionsOf, switchField, textField } from '../../shell/frame/fields'
import { iconButton, note } from '../../shell/frame/parts'
import { patiently, repeatableSave, unlessMade } from '../../shell/sync/repeatable'
import { hadNoEffect } from '../../shell/transport'
import { openConfigPage } from '../config-page'
import { action, cards, codeField, inSteps, unread } from '../config-views'
import { scopeLabels } from '../scopes'
import type { MarketResult, NativeMarket, NativeMarketCatalog } from './records'

/**
 * An add has no market yet. The others keep the row as it was when its button was tapped, and
 * carryOut later compares against that row's revision.
 */
type Task = { operation: 'add' } | { operation: 'update' | 'remove'; market: NativeMarket }

/**
 * The key may be undefined so that a market without a source can be looked up too; it misses, as
 * an unknown kind does, and marketView falls back to a general label.
 */
const sourceKinds = new Map<string | undefined, string>([
  ['directory', '本地目录'],
  ['github', 'GitHub'],
  ['git', 'Git'],
  ['url', 'URL'],
  ['claudeai', 'Claude 托管'],
])

/** The marketplaces that Claude Code knows on the host: a list, and an editor in its place. */
export function showClaudeMarkets(back: () => void): void {
  let data: NativeMarketCatalog | undefined
  let task: Task | undefined
  /** The task has been carried out: only a missing catalogue keeps its editor on screen. */
  let done = false
  /** It lasts as long as the page: a cancel loses nothing that was typed. */
  const form = {
    source: '',
    hosted: false,
    limited: false,
    directories: '.claude-plugin\nplugins',
    scope: 'project',
    acknowledged: false,
  }

  const page = openConfigPage('claude-markets', '插件市场', {
    toolbar: () => ({
      back: { title: '返回安装插件', click: back },
      caption: `${data ? listOf(data.markets).length : '…'} 个市场`,
      refresh: { title: '重新读取市场列表', click: load },
      actions: [
        { icon: 'plus', title: '添加市场', disabled: blocked(), click: () => begin({ operation: 'add' }) },
      ],
    }),
    content: () => (task ? editorView(task) : listView()),
    place: () => task?.operation ?? '',
  })
  const steps = inSteps(page, 30, '加载更多市场')
  // Merges only the values it is given, so each control can report its own and leave the rest of
  // the form alone. Nothing is checked here: `request` judges the form as a whole.
  const edit = page.act((values: Partial<typeof form>) => Object.assign(form, values))
  const readMarkets = () => page.ask<NativeMarketCatalog>('native-markets')
  load()

  // Missing data blocks as well, because an add needs the catalogue's revision: carryOut reads
  // `data!.revision` and relies on this.
  function blocked(): boolean {
    return page.loading || page.busy || !data
  }

  function load(): void {
    void page.load(async () => {
      data = await readMarkets()
      // A task that was carried out without a catalogue in its reply leaves its editor open; this
      // read supplies the list and closes it. An editor whose task is still to be done survives a
      // refresh. A failed read never gets here.
      if (done) task = undefined
    })
  }

  /** Opens the editor for a task, or the list for none. */
  function begin(next: Task | undefined): void {
    task = next
    // Left at true, it would disable the editor of the next task.
    done = false
    page.clearError()
    // The list does not tell where a marketplace is declared: no scope is guessed for its removal.
    edit({ scope: next?.operation === 'remove' ? '' : form.scope || 'project', acknowledged: false })
  }

  /** The request's body, once the form holds all that it needs. */
  function request(task: Task): object | undefined {
    const { source, hosted, limited, scope, acknowledged } = form
    if (task.operation === 'add') {
      const lines = form.directories.split('\n').map(line => line.trim())
      // Blank lines and the spaces around a line do not count: ' .claude-plugin ', '' and
      // 'plugins' give two entries. A hosted market has no list, even if the limit was switched on
      // before the kind was changed.
      const sparse = limited && !hosted ? lines.filter(Boolean) : undefined
      // No list at all means no limit and passes, since undefined is not 0. An empty list means a
      // limit to nothing, and refuses the body.
      if (!source.trim() || sparse?.length === 0) return undefined
      return { source, scope, hosted: hosted || undefined, sparse }
    }
    const { key, revision } = task.market
    if (task.operation === 'update') return { key, revision }
    // A removal needs both the scope and the acknowledgement; until then there is no body, and the
    // button in editorView stays disabled.
    return scope && acknowledged ? { key, revision, scope, acknowledgeDataRemoval: true } : undefined
  }

  /** The list does not tell a market's address: what is new in it was added from here, if a reply was lost. */
  let lost = false
  // The first function sends; the second looks in a fresh catalogue for an add whose reply never
  // came.
  const add = repeatableSave(
    (body: object, revision: string) =>
      page.ask<MarketResult>('market-add', { ...body, revision }).catch(error => {
        // Sticky on purpose: once one attempt may have reached the host, a later failure that
        // surely had no effect does not erase that doubt. Only a success in `run` resets it.
        lost ||= !hadNoEffect(error)
        // Passed on, so that the failure still reaches repeatableSave and is not taken for a
        // reply.
        throw error
      }),
    async () => {
      const catalog = await readMarkets()
      // With A in the list on screen and A and B in the fresh one, B is taken for the market that
      // was added, but only if a reply was lost. Otherwise somebody else may have added it.
      const isNew = lost && listOf(catalog.markets).some(({ key }) => !marketOf(data, key))
      // The list holds nothing to compare the typed source with, so the record matches whatever
      // body is asked about. An empty array says that no trace was found.
      return isNew ? [{ is: () => true, base: catalog.revision, reply: { saved: true, catalog } }] : []
    },
    patiently,
  )

  function carryOut(task: Task): Promise<MarketResult> {
    // A body is certain here, because the button that leads to this is disabled while `request`
    // gives none.
    const body = request(task)!
    if (task.operation === 'add') return add(body, data!.revision)
    const { operation, market } = task
    const look = async () => {
      const catalog = await readMarkets()
      const now = marketOf(catalog, market.key)
      // A removal is done when the key is gone, an update when the market is still there under
      // another revision. A market that has vanished is no proof of an update.
      const isDone = operation === 'remove' ? !now : now && now.revision !== market.revision
      return isDone ? { saved: true, catalog } : undefined
    }
    return unlessMade(page.ask<MarketResult>(`market-${operation}`, body), look, patiently)
  }

  function run(chosen: Task): void {
    void page.write(async () => {
      const result = await carryOut(chosen)
      // All that follows waits for success: a failure leaves the task, the form and `lost` as they
      // were, ready for another attempt.
      done = true
      lost = false
      // The reply may lack the catalogue. Then `data` is empty, the page is blocked and the editor
      // stays with its notice until the list is read again.
      data = result.catalog
      page.notice = outcome(chosen, result)
      if (data) task = undefined
      if (result.saved) form.source = ''
    })
  }

  function listView() {
    if (!data) return unread(page.loading, '正在读取原生市场…', '尚未读取市场')
    const markets = listOf(data.markets)
    return html`
      ${cards(steps.shown(markets), marketView, 'store', '尚未配置插件市场')}
      ${steps.more(markets)}
      ${note(data.truncated && '市场列表过长，仅显示部分来源。')}`
  }

  function marketView(market: NativeMarket) {
    // A market that is not editable can be neither refreshed nor removed from here.
    const disabled = blocked() || !market.editable
    const opens = (operation: 'update' | 'remove') => ({
      disabled,
      click: () => begin({ operation, market }),
    })
    return html`<article class="sheet card plugin">
      <header>
        <div class="words">
          <b>${market.name}</b><small>${sourceKinds.get(market.source) ?? '原生市场来源'}</small>
        </div>
        ${iconButton({ icon: 'download-cloud', title: '刷新此市场目录', ...opens('update') })}
        ${iconButton({ icon: 'trash-2', title: '移除此市场', danger: true, ...opens('remove') })}
      </header>
    </article>`
  }

  function editorView(task: Task) {
    // The way back to the list does not heed this and waits only for loading, so that a finished
    // or blocked editor can still be left.
    const disabled = blocked() || done
    const removes = task.operation === 'remove'
    const text = { add: '确认添加市场', update: '确认刷新市场目录', remove: '确认移除市场' }[task.operation]
    // Functions, so that only the fields of the task at hand are built.
    const fields = {
      add: () => [
        sourceFields(disabled),
        scopeField(disabled),
        note('使用远程主机访问此来源。添加后不会自动安装插件。'),
      ],
      update: () => note('刷新此市场的共享目录，不会更新已安装插件。'),
      remove: () => [scopeField(disabled), removalFields(disabled)],
    }
    return html`
      <section class="sheet settings-fields">
        ${task.operation === 'add' ? nothing : html`<b class="config-subject">${task.market.name}</b>`}
        ${fields[task.operation]()}
      </section>
      <div class="dialog-actions settings-save">
        ${action('返回市场列表', { disabled: page.loading, click: () => begin(undefined) })}
        ${action(text, {
          icon: removes ? 'trash-2' : 'check',
          primary: true,
          danger: removes,
          disabled: disabled || !request(task),
          spinning: page.loading,
          click: () => run(task),
        })}
      </div>`
  }

  function sourceFields(disabled: boolean) {
    // A change of kind swaps the labels and hides the limits, but their values stay in the form
    // and are there again on changing back.
    const { hosted } = form
    return html`
      ${choiceField({
        id: 'market-kind',
        label: '来源类型',
        value: hosted ? 'hosted' : 'repository',
        options: optionsOf({ repository: '仓库、URL 或目录', hosted: 'Claude 托管市场' }),
        disabled,
        change: kind => edit({ hosted: kind === 'hosted' }),
      })}
      ${textField({
        id: 'market-source',
        label: hosted ? '托管市场名称' : '市场来源',
        placeholder: hosted ? '账户中的市场名称' : 'owner/repo、URL 或服务器目录',
        value: form.source,
        maxLength: 4_096,
        disabled,
        change: source => edit({ source }),
      })}
      ${hosted ? note('需要服务器上的 Claude CLI 已登录有权访问此市场的账户。') : limitFields(disabled)}`
  }

  function limitFields(disabled: boolean) {
    const directories = html`
      ${codeField({
        id: 'market-directories',
        label: '仓库内目录',
        rows: 3,
        value: form.directories,
        disabled,
        change: directories => edit({ directories }),
      })}
      ${note('每行一个相对目录，需包含 .claude-plugin 和插件所在目录，仅适用于 Git 来源。')}`
    return html`
      ${switchField({
        label: '限制 Git 检出目录',
        value: form.limited,
        disabled,
        change: limited => edit({ limited }),
      })}
      ${form.limited ? directories : nothing}`
  }

  function scopeField(disabled: boolean) {
    // For a removal the scope starts out empty and matches none of the three, so the person has to
    // choose one.
    const { project, local, user } = scopeLabels
    return choiceField({
      id: 'market-scope',
      label: '声明作用域',
      prompt: '选择实际声明位置',
      value: form.scope,
      options: optionsOf({ project, local, user }),
      disabled,
      // The acknowledgement was given for the scope shown at that time; another scope needs a new
      // one.
      change: scope => edit({ scope, acknowledged: false }),
    })
  }

  function removalFields(disabled: boolean) {
    const reach = form.scope === 'user' ? '用户级声明影响所有项目。' : ''
    return html`
      ${note(removalWarning + reach)}
      ${switchField({
        label: '确认卸载关联插件并删除数据',
        value: form.acknowledged,
        disabled,
        change: acknowledged => edit({ acknowledged }),
      })}`
  }
}

const marketOf = (catalog: NativeMarketCatalog | undefined, key: string) =>
  listOf(catalog?.markets).find(market => market.key === key)

const removalWarning =
  '原生列表不提供声明作用域，请选择实际声明位置。移除会卸载此市场的关联插件，并尝试删除其配置、密钥和持久数据，可能影响其他会话。'

/**
 * Only an explicit false means that nothing was removed; a reply without the field reads as a
 * removal. The warning about a failed refresh is added to whichever text was chosen.
 */
function outcome({ operation }: Task, { saved, refreshFailed }: MarketResult): string {
  const texts = {
    add: '市场已添加，可返回选择安装插件。',
    update: '市场目录已刷新，已安装插件需另行更新。',
    remove:
      saved === false
        ? '没有移除任何声明，请核对声明作用域。'
        : '市场声明已移除；其他作用域的声明可能仍保留。请返回插件列表，核对并重新加载会话。',
  }
  return texts[operation] + (refreshFailed ? '列表刷新失败，请重新读取核对，勿重复提交。' : '')
}
