/*
 * Holds the form that creates a project, shared by two entrances that differ in what follows.
 * `projectForm` keeps its fields in local variables, and its handlers change them and redraw.
 * `create` sends the request and passes the result to `takeProject`, so the project is in the
 * store before `next` runs. The folder picker writes into the same path variable and also asks for
 * consent when the host refuses a folder.
 */
import './projects.css'
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { listOf } from '../../shell/border'
import { errorText } from '../../shell/errors'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { $ } from '../../shell/frame/elements'
import { choiceField, typed } from '../../shell/frame/fields'
import { hideKeyboard } from '../../shell/frame/focus/leave-field'
import { toast } from '../../shell/frame/notices'
import { commandButton, iconButton } from '../../shell/frame/parts'
import { setView, showSidebar } from '../../shell/frame/views'
import { hooks } from '../../shell/hooks'
import { activeServerProfile, writePreference } from '../../shell/host'
import { agentName, store } from '../../shell/store'
import { makeOnce } from '../../shell/sync/repeatable'
import { changeLists, created } from '../../shell/sync/sessions'
import { api } from '../../shell/transport'
import type { AgentKind, ProjectRecord } from '../../shell/types'
import { pairing } from '../pairing'
import { revealProject } from '../tree/tree-folder'
import { asksForConsent, directoryPicker } from './directory-picker'
import { normalizeProjectPath, projectDestination } from './project-paths'

interface HostAgent {
  id: string
  name?: string
  installed?: boolean
}

interface NewProject {
  name: string
  parent_path: string
  agent: AgentKind
  /** It also becomes one of the agent's own projects. */
  sync_native?: true
  confirmed_parent_path?: string
}

/** Adds a project and shows it in the tree. A prompt travels on, into the project's first session. */
export function addProject(prompt = '', agent?: AgentKind, createSessionAfter = false): void {
  // The dialog closes first, since `newSession` opens a page of its own.
  projectForm(agent || 'codex', false, project => {
    closeModal()
    hooks.setChatSidebarMode?.('sessions')
    setView('chat')
    showSidebar(true)
    // The id is escaped because it goes into a selector; if the tree has no such node, nothing
    // scrolls.
    $('projects')
      .querySelector(`[data-project="${CSS.escape(project.id)}"]`)
      ?.scrollIntoView({ block: 'center' })
    // Without a prompt or the flag, the project is only shown. The new session finds it because it
    // was put in the store earlier.
    if (prompt || createSessionAfter) hooks.newSession?.(project.id, prompt, project.agent ?? 'codex')
  })
}

/** Adds a project to those that an agent keeps by itself. `next` is the step on screen that follows. */
export function addAgentProject(agent: AgentKind, next: (project: ProjectRecord) => void): void {
  // The dialog stays open after the creation: `next` decides what takes its place.
  projectForm(agent, true, next)
}

/**
 * `native` locks the choice of agent and adds `sync_native` to the request. An unpaired app goes
 * to the pairing form, and `next` is then never called.
 */
function projectForm(firstAgent: AgentKind, native: boolean, next: (project: ProjectRecord) => void): void {
  if (!store.paired) {
    pairing()
    return
  }
  const page = openPage('add-project', '添加项目')
  // The server's project root serves three times: as first value, as placeholder, and as the
  // folder to browse when the field is empty.
  const root = normalizeProjectPath(
    store.serverProfiles.find(({ id }) => id === activeServerProfile)?.projectRoot,
  )
  // The callback assigns `path`, which is declared below, so it must not be called before that
  // declaration has run.
  const picker = directoryPicker(chosen => (path = chosen), draw)
  let name = ''
  let path = root
  let agent = firstAgent
  let hostAgents: HostAgent[] = []
  let creating = false

  function typeName(event: Event): void {
    name = typed(event)
    draw()
  }

  // Keeps the raw text, so nothing is rewritten while somebody types. An open picker closes, as
  // its folder no longer matches the field.
  function typePath(event: Event): void {
    path = typed(event)
    picker.close()
  }

  // Runs on the field's change event, when the typing is done: 'd:/Data' becomes 'd:\\Data'.
  function commitPath(): void {
    path = normalizeProjectPath(path)
    draw()
  }

  function browse(): void {
    hideKeyboard()
    void picker.open(path.trim() || root)
  }

  function agentChoice() {
    const options = (['codex', 'claude'] as const).map(value => {
      const known = hostAgents.find(({ id }) => id === value)
      const text = known?.name || agentName({ agent: value })
      // Only an explicit `false` adds the remark, so an agent the host said nothing about isn't
      // called missing.
      return { value, text: known?.installed === false ? `${text} · 未安装` : text }
    })
    const change = (value: string) => {
      agent = value as AgentKind
      draw()
    }
    return choiceField({
      id: 'project-agent',
      label: 'Agent',
      value: agent,
      options,
      disabled: native,
      change,
    })
  }

  function draw(): void {
    const button = { id: 'create-project', text: creating ? '正在创建' : '添加项目', spinning: creating }
    const primary = !picker.isOpen() // the picker has the next step then
    // `live` compares with what the input holds now, not with the last drawn value, so a
    // normalized or picked path replaces typed text even if it was drawn before.
    page.draw(html`<form @submit=${submit}>
      <label class="field">项目名称<input id="project-name" maxlength="80" placeholder="我的项目"
        autocomplete="off" @input=${typeName}></label>
      <div class="field-with-button">
        <label class="field">项目父目录<input id="project-path" class="mono"
          placeholder=${root || '/appdata/projects'} autocomplete="off" autocapitalize="off" spellcheck="false"
          .value=${live(path)} @input=${typePath} @change=${commitPath}></label>
        ${iconButton({ id: 'browse-project-path', icon: 'folder-search', title: '浏览服务器目录', click: browse })}
        <p id="project-destination" class="field-note mono">${projectDestination(path, name)}</p>
      </div>
      ${picker.view()}
      ${agentChoice()}
      <div class="dialog-actions">${commandButton({ ...button, icon: 'folder-plus', primary })}</div>
    </form>`)
  }

  function askFor(field: string, message: string): void {
    page.fail(message)
    page.part(field).focus()
  }

  // The default is stopped first, because a refused field returns without reaching `page.change`.
  // The name is checked before the path, so one message shows at a time.
  function submit(event: Event): void {
    event.preventDefault()
    if (!name.trim()) askFor('project-name', '请输入项目名称')
    else if (!path.trim()) askFor('project-path', '请选择项目父目录')
    else void page.change(null, create, next)
  }

  // A listed project is the wanted one if it has the expected path: parent '/home/deploy/uploads'
  // and name 'demo' give '/home/deploy/uploads/demo'. A record without an agent passes as a match.
  const make = makeOnce<NewProject, ProjectRecord>(
    () => store.projects,
    async wanted => created(await api('/projects', wanted)),
    () => api('/projects'),
    (made, wanted) =>
      made.path === projectDestination(wanted.parent_path, wanted.name) &&
      (made.agent ?? wanted.agent) === wanted.agent,
  )

  async function create(): Promise<ProjectRecord> {
    // Normalized once more, so the request doesn't depend on `commitPath` having run. The same
    // string is tested for consent and sent as the confirmed path.
    const parent_path = normalizeProjectPath(path)
    creating = true
    draw()
    try {
      const project = await make({
        name: name.trim(),
        parent_path,
        agent,
        ...(native && { sync_native: true }),
        ...(picker.allows(parent_path) && { confirmed_parent_path: parent_path }),
      })
      takeProject(project)
      return project
    } catch (error) {
      // The listing is refused as well, and its refusal has the button that allows the folder.
      if (asksForConsent(errorText(error)) && !page.signal.aborted) void picker.open(parent_path)
      // Thrown on, so that `page.change` learns of the failure and `next` doesn't run.
      throw error
    } finally {
      // Reset after success and failure alike, else the button would go on spinning after an
      // error.
      creating = false
      draw()
    }
  }

  async function nameAgents(): Promise<void> {
    hostAgents = listOf(await api<HostAgent[]>('/agents').catch(() => undefined)) // their usual names will do
    draw()
  }

  // The form is drawn before the agents are asked for, so a slow host delays only their names.
  draw()
  void nameAgents()
}

/**
 * The choice goes into the store and into the preferences. `likelyProject` looks at
 * `selectedProject` first, so the next new session starts in this project.
 */
function takeProject(project: ProjectRecord): void {
  store.selectedProject = project.id
  writePreference('project', project.id)
  revealProject(project.id, project.agent ?? 'codex')
  $<HTMLInputElement>('session-search').value = ''
  changeLists({ removedProjects: [project.id], projects: [project] })
  toast(`已创建项目「${project.name}」`)
}
