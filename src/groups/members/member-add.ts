/*
 * Shows a dialog page that adds a member to a group, either from a session that exists or from a
 * new one in a project. Typed and chosen values go into one form object, and each change redraws
 * the page from it. The first load brings candidates and members together; searching and paging
 * then replace the candidates only. Drawing and submitting derive the selected session and project
 * through the same functions, so a default that the user sees but never touched is also what gets
 * sent.
 */
import { html, nothing } from 'lit-html'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { choiceField, optionsOf } from '../../shell/frame/fields'
import { mergeById, pageLoad } from '../../shell/frame/loads'
import { commandButton, loadMoreButton, note, searchField } from '../../shell/frame/parts'
import { makeOnce } from '../../shell/sync/repeatable'
import { catchUpLists } from '../../shell/sync/sessions'
import { readGroup } from '../group-host'
import { type Return, writingField } from '../page-parts'
import type { GroupMember } from '../types'
import { addMember, type GroupCandidatePage, type NewMember, readCandidates } from './member-host'

const searchDelay = 250

/** Makes a member of a session that exists, or of a new one that the host starts for the role. */
export function showGroupAdd(gid: string, back: Return): void {
  const page = openPage('group-add', '添加群成员', { back: back.unchanged, asks: true })
  const form = { mode: 'existing', search: '', session: '', project: '', agent: 'codex', name: '', role: '' }
  // Redraws after each change, since the open options and the save button depend on the form.
  const set = (field: keyof typeof form) => (value: string) => {
    form[field] = value
    draw()
  }
  /** What searching and paging have brought, in place of the first page. */
  let found: GroupCandidatePage | undefined
  // Number of the newest request for candidates. A reply that carries a lower number is dropped,
  // so a slow answer for "a" can't replace the one for "ab".
  let searches = 0
  let searching = false
  let timer: ReturnType<typeof setTimeout> | undefined

  // Either failing read fails the pair. Without this value the save button stays disabled, even
  // when a later search has brought candidates.
  const first = pageLoad(page.signal, () => Promise.all([readCandidates(gid), readGroup(gid)]), draw)
  const candidates = () => found ?? first.value?.[0]
  const members = () => first.value?.[1].members ?? []
  // The last function tells whether a listed member is the wanted one: name and trimmed role must
  // agree, then the session id, or the agent when no session was given. A listed member without an
  // agent counts as "codex".
  const make = makeOnce<NewMember, GroupMember>(
    members,
    async wanted => ({ ...(await addMember(gid, wanted)), name: wanted.name }),
    async () => (await readGroup(gid)).members,
    (made, { name, role, session_id, agent }) =>
      made.name === name &&
      (made.role ?? '').trim() === role.trim() &&
      (session_id ? made.session_id === session_id : (made.agent ?? 'codex') === agent),
  )

  async function find(offset = 0): Promise<void> {
    // The search timer isn't cleared when the page closes, so a late call has to end here.
    if (page.signal.aborted) return
    const number = ++searches
    searching = true
    page.clearError()
    draw()
    try {
      const next = await readCandidates(gid, form.search.trim(), offset)
      // Offset 0 starts from an empty list, so a new search drops the earlier results; a larger
      // offset adds to what is held.
      const held = offset ? (candidates()?.sessions ?? []) : []
      if (number === searches) found = { ...next, sessions: mergeById(held, next.sessions) }
    } catch (error) {
      if (number === searches) page.fail(error)
    }
    // An outdated request must not clear the flag while a newer one is still running.
    if (number === searches) searching = false
    draw()
  }

  // The redraw filters the held sessions at once; the host is asked only after 250 ms without
  // another change. The timer passes no offset, so `find` starts at 0.
  function search(text: string): void {
    set('search')(text)
    clearTimeout(timer)
    timer = setTimeout(find, searchDelay)
  }

  function sessionChoice() {
    const query = form.search.trim().toLowerCase()
    const taken = new Set(members().map(({ session_id }) => session_id))
    // Filtered here too, because the held sessions may still belong to an earlier search.
    const options = (candidates()?.sessions ?? [])
      .filter(({ title = '', agent = '' }) => `${title} ${agent}`.toLowerCase().includes(query))
      .map(({ id, title = '', agent = '', eligible, reason }) => ({
        value: id,
        text: `${title} · ${agent}`,
        description: taken.has(id) ? '已在群中' : reason,
        disabled: taken.has(id) || eligible === false,
      }))
    const open = options.filter(({ disabled }) => !disabled)
    // A choice that is filtered out gives way to the first open option, while `form.session` keeps
    // it for when it matches again. With no open option the value is empty, which disables saving.
    return { options, value: (open.find(({ value }) => value === form.session) ?? open[0])?.value ?? '' }
  }

  function projectChoice() {
    // Taken from the first load, not from `found`, so a search for sessions leaves the projects
    // alone.
    const projects = first.value?.[0].projects ?? []
    const project = projects.find(({ id }) => id === form.project) ?? projects[0]
    // The project's own agent wins: with "claude" there and "codex" in the form, the result is
    // "claude", and the form keeps "codex" for other projects.
    return { projects, project, agent: project?.agent || form.agent }
  }

  async function add(): Promise<void> {
    const name = form.name.trim()
    if (!name) throw new Error('请输入成员名称')
    const { project, agent } = projectChoice()
    const existing = form.mode === 'existing'
    const source = {
      session_id: existing ? sessionChoice().value : '',
      project_id: existing ? '' : (project?.id ?? ''),
    }
    // The agent goes along in both modes, though `make` compares it only when the session id is
    // empty.
    await make({ ...source, agent, name, role: form.role })
    if (!existing) void catchUpLists()
  }

  function existingView() {
    const { hasMore, nextOffset } = candidates() ?? {}
    const prompt = first.loading ? '正在加载…' : '暂无可添加会话'
    return html`${searchField({ id: 'group-candidate-search', label: '搜索会话名称或 Agent', input: search })}
      ${choiceField({
        id: 'group-candidate',
        label: '会话',
        ...sessionChoice(),
        prompt,
        change: set('session'),
      })}
      ${
        hasMore
          ? loadMoreButton({
              text: '加载更多会话',
              small: true,
              disabled: searching,
              click: () => find(nextOffset),
            })
          : nothing
      }`
  }

  function newView() {
    const { projects, project, agent } = projectChoice()
    const options = projects.map(({ id, name }) => ({ value: id, text: name }))
    const agents = optionsOf({ codex: 'Codex', claude: 'Claude Code' })
    return html`
      ${choiceField({
        id: 'group-project',
        label: '项目',
        value: project?.id ?? '',
        options,
        change: set('project'),
      })}
      ${choiceField({
        id: 'group-agent',
        label: 'Agent',
        value: agent,
        options: agents,
        disabled: Boolean(project?.agent),
        change: set('agent'),
      })}`
  }

  function draw(): void {
    const existing = form.mode === 'existing'
    const modes = optionsOf({ existing: '已有会话', new: '新建角色会话' })
    const ready = first.value && (!existing || sessionChoice().value)
    page.draw(html`<form novalidate @submit=${(event: Event) => page.change(event, add, back.changed)}>
      ${first.view(() => nothing, nothing)}
      ${choiceField(
        { id: 'group-add-mode', label: '加入方式', value: form.mode, options: modes, change: set('mode') },
        note('成员来自当前群所在服务器。'),
      )}
      <div class="group-fields" ?hidden=${!existing}>${existingView()}</div>
      <div class="field-pair" ?hidden=${existing}>${newView()}</div>
      ${writingField({
        id: 'group-member-name',
        label: '成员名称',
        value: form.name,
        maxLength: 100,
        change: set('name'),
      })}
      ${writingField({
        id: 'group-member-role',
        label: '角色职责',
        value: form.role,
        rows: 3,
        maxLength: 4_000,
        placeholder: '例如：审查实现，独立核对测试和边界条件',
        change: set('role'),
      })}
      ${note('已有会话加入后需在空闲时加载群工具；不会中断当前任务。提问与授权在群中提供处理入口。')}
      <div class="dialog-actions">
        ${commandButton({ text: '返回', click: closeModal })}
        ${commandButton({ id: 'group-add-save', text: '添加成员', primary: true, disabled: !ready })}
      </div>
    </form>`)
  }

  // Comes last, as drawing reads the constants above, which must be set by then.
  void first.reload()
}
