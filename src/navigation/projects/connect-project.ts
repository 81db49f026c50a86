/*
 * Starts a session from an entry of an agent's project list. An entry without a native id that has
 * a registered project in the store goes straight to the new-session hook; other entries open a
 * page where a folder is chosen, connected through the host and passed on as a project. The page
 * keeps the chosen folder and the state of consent between draws, so that a refusal by the host
 * can be answered with a second submit.
 */
import { html, nothing } from 'lit-html'
import { errorText } from '../../shell/errors'
import { openPage } from '../../shell/frame/dialog'
import { choiceField } from '../../shell/frame/fields'
import { commandButton } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { agentName, store } from '../../shell/store'
import type { AgentKind } from '../../shell/types'
import { consentTick } from '../consent'
import { type AgentProject, connectAgentProject } from './agent-projects'

/** Begins a session in one of the agent's projects. If the app doesn't know the project, it is connected first. */
export function newRemoteProjectSession(entry: AgentProject, agent: AgentKind): void {
  const registered = store.projects.find(({ id }) => entry.projectIds?.includes(id))
  // With a native id the page is used even for a registered project: the connect answer then
  // supplies the `nativeProjectId` handed to the new session.
  if (registered && !entry.nativeId) hooks.newSession?.(registered.id, '', agent)
  else connectPage(entry, agent)
}

function connectPage(entry: AgentProject, agent: AgentKind): void {
  const page = openPage('connect-project', '新建会话')
  const { roots = [] } = entry
  let root = roots[0] ?? ''
  /** Absent until the host has asked for it. */
  let allowed: boolean | undefined

  async function connect() {
    try {
      return await connectAgentProject(entry, agent, root, allowed === true)
    } catch (error) {
      // A request for consent is recognised by its wording. `allowed ?? false` brings up an empty
      // tick at first and keeps a given one on later refusals; the rethrow leaves the message to
      // `page.change`.
      if (errorText(error).includes('允许')) allow(allowed ?? false)
      throw error
    }
  }

  function allow(given: boolean): void {
    allowed = given
    draw()
  }

  function chooseRoot(value: string): void {
    root = value
    // While `allowed` is undefined, `&&=` leaves it so, and the tick stays hidden.
    allowed &&= false // it was given for another folder
    page.clearError()
    draw()
  }

  const submit = (event: Event) =>
    page.change(event, connect, project =>
      hooks.newSession?.(project.id, '', agent, '', project.nativeProjectId),
    )

  function draw(): void {
    const options = roots.map(path => ({ value: path, text: path }))
    page.draw(html`<form @submit=${submit}>
      <div class="facts"><b>${entry.name} · ${agentName({ agent })}</b></div>
      ${choiceField({ id: 'manager-session-root', label: '项目目录', value: root, options, change: chooseRoot })}
      ${
        allowed === undefined
          ? nothing
          : consentTick({
              id: 'manager-directory-allowed',
              text: '允许使用此项目目录',
              given: allowed,
              change: allow,
            })
      }
      <div class="dialog-actions">
        ${commandButton({ id: 'manager-connect', text: '下一步', icon: 'arrow-right', primary: true })}
      </div>
    </form>`)
  }

  draw()
}
