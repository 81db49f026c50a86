/*
 * Runs the dialog that creates a session. `newSession` first makes sure of a server and a project,
 * handing over to `pairing` or `addProject` if one is missing, and then draws a form whose state
 * lives in its closure. Submitting sends the body through `make`, puts the result in the lists,
 * closes the dialog and opens the session. For Claude the roles load beside the form and never
 * hold it up.
 */
import { html, nothing } from 'lit-html'
import { untitled } from '../conversation/composer/send'
import { listOf } from '../shell/border'
import { errorText, isAbort } from '../shell/errors'
import { closeModal, openPage } from '../shell/frame/dialog'
import { toast } from '../shell/frame/notices'
import { choice } from '../shell/frame/option-picker'
import { commandButton } from '../shell/frame/parts'
import { route } from '../shell/route'
import { store } from '../shell/store'
import { makeOnce } from '../shell/sync/repeatable'
import { catchUpLists, changeLists, created, selectSession } from '../shell/sync/sessions'
import { api } from '../shell/transport'
import type { AgentKind, SessionState } from '../shell/types'
import { insertPrompt } from './insert-prompt'
import { addProject } from './pages'
import { pairing } from './pairing'

/**
 * An absent `claude_agent` means that the agent has no roles here, while an empty one means Claude
 * with its default role.
 */
interface NewSession {
  project_id: string
  title: string
  agent: AgentKind
  native_project_id?: string
  claude_agent?: string
}

/** Asks for a name and begins a conversation. `prompt` then waits in the composer. */
export function newSession(
  projectId = likelyProject(),
  prompt = '',
  initialAgent: AgentKind = 'codex',
  initialRole = '',
  nativeProjectId = '',
): void {
  if (!store.paired) {
    pairing()
    return
  }
  // The last argument makes `addProject` come back to this function once the project exists, with
  // the same prompt.
  if (!store.projects.length) {
    void addProject(prompt, initialAgent, true)
    return
  }
  // With projects present, `likelyProject` finds one of them, so this refusal concerns an id that
  // a caller passed in.
  const project = store.projects.find(({ id }) => id === projectId)
  if (!project) {
    toast('请先选择项目')
    return
  }
  // The project's own agent outranks the one asked for; `initialAgent` counts only where the
  // project names none.
  const agent = project.agent ?? initialAgent
  const page = openPage('new-session', '新建会话')
  // A preset role is an option from the start, so the field can show it before the host has listed
  // any.
  let roles = initialRole ? [initialRole] : []
  let role = initialRole
  let roleError = ''

  // The title input has no bound value, so a redraw after a role change leaves the typed text
  // alone. `create` therefore reads it from the page.
  const draw = () =>
    page.draw(html`<form @submit=${submit}>
      <div class="facts"><b>${project.name}</b><span class="mono">${project.path}</span></div>
      <label class="field">会话名称<input id="new-title" maxlength="100" placeholder="新对话" autocomplete="off"></label>
      ${agent === 'claude' ? roleField() : nothing}
      <div class="dialog-actions">
        ${commandButton({ id: 'create-session', text: '创建会话', icon: 'plus', primary: true })}
      </div>
    </form>`)

  const roleField = () =>
    html`<div id="new-role-field" class="field"><span>会话角色</span>${choice({
      id: 'new-claude-role',
      label: '会话角色',
      value: role,
      options: [{ value: '', text: '原生默认角色' }, ...roles.map(name => ({ value: name, text: name }))],
      change(value) {
        role = value
        roleError = ''
        draw()
      },
    })}${roleError ? html`<p id="new-role-error" class="form-error" role="alert">${roleError}</p>` : nothing}</div>`

  // Reads `role` after the wait, so a choice made meanwhile is the one checked. A role that the
  // host no longer lists stays among the options with a message beside it.
  const loadRoles = async () => {
    const path = route`/projects/${project.id}/claude-agents`
    try {
      const { agents } = await page.reply(api<{ agents?: { name: string }[] }>(path))
      roles = listOf(agents).map(({ name }) => name)
      if (role && !roles.includes(role)) {
        roles.push(role)
        roleError = '角色已不存在，请重新选择'
      }
    } catch (error) {
      if (isAbort(error)) return
      roleError = errorText(error) // the role is optional: a session can be created all the same
    }
    draw()
  }

  // The last function tells whether a listed session is the wanted one. Missing fields count as
  // defaults: a record without agent or role equals a wanted `codex` session without a role.
  const make = makeOnce<NewSession, SessionState>(
    () => store.sessions,
    async wanted => created(await api('/sessions', wanted)),
    () => api('/sessions'),
    (made, wanted) =>
      made.project_id === wanted.project_id &&
      made.title === wanted.title &&
      (made.agent ?? 'codex') === wanted.agent &&
      (made.claude_agent ?? '') === (wanted.claude_agent ?? ''),
  )
  const create = async () => {
    // Spaces alone count as no title: ' 导入 ' is sent as '导入', and '  ' as the `untitled` text.
    const title = page.part('new-title').value.trim() || untitled
    const body: NewSession = {
      project_id: project.id,
      title,
      agent,
      ...(nativeProjectId && { native_project_id: nativeProjectId }),
      ...(agent === 'claude' && { claude_agent: role }),
    }
    // If this fails, `create` ends here and the lists stay as they were.
    const session = await make(body)
    // It is listed on the host's word, so that it opens even if the lists can't be read now.
    changeLists({ sessions: [Object.assign({ project_id: project.id, title, agent }, session)] })
    // Not awaited, so slow or failing lists don't delay the opening.
    void catchUpLists()
    return session.id
  }
  // The dialog closes before the session opens, because `insertPrompt` can't focus the composer
  // behind it.
  const submit = (event: Event) =>
    page.change(event, create, id => {
      closeModal()
      return openNew(id, prompt)
    })

  draw()
  if (agent === 'claude') void loadRoles()
}

/** The project that was used last, else the one with the newest session, else the first one. */
function likelyProject(): string {
  // The copy keeps the sort from reordering the store. Ids of vanished projects are passed over:
  // with 'p9' selected but gone, the project of the newest session is tried next.
  const { projects, sessions, selectedProject } = store
  const newest = [...sessions].sort((one, other) => (other.updated ?? 0) - (one.updated ?? 0))
  const candidates = [selectedProject, ...newest.map(session => session.project_id)]
  return candidates.find(id => projects.some(project => project.id === id)) ?? projects[0]?.id ?? ''
}

/** The prompt is there at once: after the history it would come between the words that somebody is typing. */
async function openNew(sid: string, prompt: string): Promise<void> {
  // The selection is started but not yet awaited. The prompt goes in only if this session is
  // already the current one, so it can't land in another conversation's composer.
  const opened = selectSession(sid)
  if (prompt && store.current?.id === sid) insertPrompt(prompt)
  await opened
}
