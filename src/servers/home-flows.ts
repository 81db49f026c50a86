/*
 * Leads from the home page to a new session or to project management by asking for a server and an
 * agent. On the active server the next page opens directly. For another server the choice travels
 * with `activateServer` as an action, to be resumed after the switch. `homeSessionProject` then
 * asks for the project.
 */
import { html, nothing } from 'lit-html'
import { newSession } from '../navigation/new-session'
import { addProject, remoteProjectManager } from '../navigation/pages'
import { pairing } from '../navigation/pairing'
import { openPage } from '../shell/frame/dialog'
import { choiceField, optionsOf } from '../shell/frame/fields'
import type { ChoiceOption } from '../shell/frame/option-picker'
import { commandButton } from '../shell/frame/parts'
import { activeServerProfile } from '../shell/host'
import { agentName, serverName, store } from '../shell/store'
import type { AgentKind } from '../shell/types'
import { isConnected } from './profiles'
import { activateServer } from './switching'

const agents = optionsOf({ codex: 'Codex', claude: 'Claude Code' })

/** The home page's way to a new session or to the projects: on which server, and with which agent. */
export function homeNewSession(purpose: 'session' | 'projects' = 'session'): void {
  // With no server listed and none paired there is nothing to choose from, so pairing comes first.
  if (!store.serverProfiles.length && !store.paired) {
    pairing()
    return
  }
  const page = openPage('home-new-session', purpose === 'projects' ? '项目管理' : '新建会话')
  const servers = serverOptions()
  const usable = servers.filter(({ disabled }) => !disabled)
  // Chosen in advance only if there is no real choice: with three servers of which one is
  // connected, that one is set; with two connected, the user must pick.
  let serverId = usable.length === 1 ? usable[0]!.value : ''
  let agent: AgentKind | '' = ''

  function next(event: Event): unknown {
    if (!serverId || !agent) return
    if (serverId === activeServerProfile) {
      return purpose === 'projects' ? remoteProjectManager(agent) : homeSessionProject(agent)
    }
    // The kind becomes "home-session" or "home-projects", the two names that `resumeSidebarAction`
    // looks for after the switch.
    const action = { serverId, kind: `home-${purpose}` as const, agent }
    return page.change(event, () => activateServer(serverId, 'home', '', action))
  }

  function draw(): void {
    page.draw(html`
      ${choiceField({
        id: 'home-session-server',
        label: '服务器',
        prompt: '选择服务器',
        value: serverId,
        options: servers,
        change(value) {
          serverId = value
          draw()
        },
      })}
      ${choiceField({
        id: 'home-session-agent',
        label: 'Agent',
        prompt: '选择 Agent',
        value: agent,
        options: agents,
        change(value) {
          agent = value as AgentKind
          draw()
        },
      })}
      <div class="dialog-actions">${nextButton('home-session-next', Boolean(serverId && agent), next)}</div>`)
  }

  draw()
}

function serverOptions(): ChoiceOption[] {
  // A paired server without a profile still gets an option. Its value is the active id, so `next`
  // goes on without a switch, and the absent `disabled` counts as usable.
  if (!store.serverProfiles.length) return [{ value: activeServerProfile, text: '当前服务器' }]
  return store.serverProfiles.map(profile => {
    // A server that is not connected stays in the list with the reason beside its name, but cannot
    // be picked.
    const disabled = !isConnected(profile)
    const text = `${profile.name || profile.host}${disabled ? ' · 未连接 Agent 服务' : ''}`
    return { value: profile.id, text, disabled }
  })
}

/** In which project of the active server the new session begins. */
export function homeSessionProject(agent: AgentKind): void {
  const page = openPage('home-session-project', '选择项目')
  // Read from the store at each call, since the projects can change while the page is open. A
  // project that names no agent counts as a Codex one.
  const eligible = () =>
    store.projects.filter(project => !project.archived && (project.agent ?? 'codex') === agent)
  let chosen = ''
  const isEligible = () => eligible().some(({ id }) => id === chosen)
  // Checked again on the click: if the chosen project has been archived or removed since the last
  // draw, the page is redrawn with the button disabled instead of starting a session there.
  const next = () => (isEligible() ? newSession(chosen, '', agent) : draw())
  // The agent chosen earlier goes along, so the new project need not ask for it again.
  const add = () => addProject('', agent, true)

  function draw(): void {
    const options = eligible().map(({ id, name, path }) => ({ value: id, text: name, path }))
    page.draw(html`<p class="note">${serverName(activeServerProfile)} · ${agentName({ agent })}</p>
      ${choiceField(
        {
          id: 'home-session-project',
          label: '项目',
          prompt: '选择项目',
          value: chosen,
          options,
          change(value) {
            chosen = value
            draw()
          },
        },
        options.length ? nothing : html`<p class="field-note">暂无此 Agent 的项目</p>`,
      )}
      <div class="dialog-actions">
        ${commandButton({ id: 'home-project-new', text: '新建项目', icon: 'folder-plus', click: add })}
        ${nextButton('home-project-next', isEligible(), next)}
      </div>`)
  }

  draw()
}

/**
 * Both steps share this button, which stays disabled until their choice is complete.
 */
function nextButton(id: string, ready: boolean, click: (event: Event) => unknown) {
  return commandButton({ id, text: '下一步', icon: 'arrow-right', primary: true, disabled: !ready, click })
}
