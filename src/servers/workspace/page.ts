/*
 * Draws the screen on which one server's host is looked after and ties its reads, timers and form
 * guard to the time it is shown. Opening it writes the chosen tab to the state that workspaceState
 * keeps for the server, and registers a draw function that builds heading and body from that
 * state. What the user presses changes the same state, and the next draw shows it. Hosts are asked
 * through runRemoteSetup, and the reads made on opening or switching a tab first wait for a run
 * under way. The signal from showScreen ends the timers.
 */
import '../servers.css'
import './workspace.css'
import { html, nothing, render } from 'lit-html'
import type { ServerProfile } from '../../shell/bridge'
import { $ } from '../../shell/frame/elements'
import { tabs } from '../../shell/frame/fields'
import { icon } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import { iconButton } from '../../shell/frame/parts'
import { keyed } from '../../shell/frame/repeat'
import { guardWriting } from '../../shell/frame/unsaved'
import { hooks } from '../../shell/hooks'
import { isAppForeground } from '../../shell/host'
import { openServerPage } from '../../shell/server-page'
import { store } from '../../shell/store'
import { showPortForwards } from '../access/pages'
import { serverProfile } from '../profiles'
import { refreshServerTaskBadges } from '../server-tasks'
import { renderServerView, showScreen } from '../server-view'
import { configPages, configureView } from './config/config-list'
import { followJobs } from './config/jobs'
import { closeComposeFile } from './docker/compose-editor'
import { dockerView } from './docker/docker-page'
import { feedbackView, trustView } from './feedback'
import { logView } from './log'
import { followOutage, isUnreachable, outageView } from './outage'
import { entryRow, isWindowsHost } from './parts'
import { fetchReceipts, receiptInterval, reconcileWorkspaceOperation } from './receipts'
import { readAfterRun, runRemoteSetup } from './remote-setup'
import { connectionView } from './setup/connection'
import { environmentView } from './setup/environment'
import { installView } from './setup/install'
import { performanceView } from './setup/performance'
import {
  type DockerTab,
  hasComposeChanges,
  type ServerWorkspace,
  type SetupTab,
  type WorkspaceTab,
  workspaceState,
} from './state'

const setupTabs: Record<SetupTab, string> = {
  performance: '性能',
  environment: '环境',
  install: '安装',
  configure: '配置',
  connection: '连接',
}

const dockerTabs: Record<DockerTab, unknown> = {
  'docker-containers': html`${icon('container')}容器`,
  'docker-projects': html`${icon('layers')}编排`,
  'docker-daemon': html`${icon('server-cog')}服务`,
}

/**
 * Has no entry for 'advanced' or the Docker tabs: bodyView branches those off before it looks a
 * tab up here.
 */
const tabViews: Record<SetupTab, (state: ServerWorkspace, profile: ServerProfile) => unknown> = {
  performance: performanceView,
  environment: environmentView,
  install: installView,
  configure: configureView,
  connection: connectionView,
}

const isDockerTab = (tab: WorkspaceTab): tab is DockerTab => tab in dockerTabs

/** The page on which a server's host is looked after. It shows what is known, and asks for what is not. */
export function showWorkspace(id: string, tab: WorkspaceTab = 'environment', backToAdvanced = false): void {
  const state = workspaceState(id)
  // An open Compose document wins over the Docker tab asked for: 'docker-containers' then opens
  // 'docker-projects', while 'environment' stays as it is.
  const editing = isDockerTab(tab) && state.composeDocument
  Object.assign(state, { tab: editing ? 'docker-projects' : tab, configPage: undefined, backToAdvanced })
  let wasUnreachable = false
  function draw(content: HTMLElement): void {
    // Compared before wasUnreachable is overwritten, so it is true for just the one draw after the
    // server has come back. With the two lines swapped it would never be true, and a failed read
    // would not be repeated.
    const returned = wasUnreachable && !isUnreachable(state)
    wasUnreachable = isUnreachable(state)
    drawWorkspace(id, content)
    // Only a read is tried again by itself: the failure of a change is for the user to see.
    if (returned && state.failedRead) void readTab(state)
  }
  const signal = showScreen({ workspaceId: id, draw })
  keepUp(state, signal)
  followJobs(state, signal)
  followOutage(state, signal)
  guardForms(signal)
  // The wait for a run may outlast the screen. Once the signal is aborted nothing is read for it.
  void readAfterRun(state, () => signal.aborted || readTab(state))
}

/** A form is saved by its submit. A Compose draft outlives this screen, and has a guard of its own. */
function guardForms(signal: AbortSignal): void {
  const content = $('server-content')
  const { beginSave } = guardWriting(content, signal, 'form *')
  // Submit events bubble, so one listener on the container serves whichever form is drawn later.
  // The signal removes it, or each opening of the screen would add another.
  content.addEventListener('submit', () => beginSave()(), { signal })
}

async function readTab(state: ServerWorkspace): Promise<void> {
  const { tab } = state
  // The advanced tab has nothing to read, and a Docker tab with an open Compose document is left
  // unread.
  if (tab === 'advanced' || (isDockerTab(tab) && state.composeDocument)) return
  // Performance and Docker are asked for afresh each time. The remaining tabs share one
  // environment report, which is read only if it is missing or the last read has failed.
  if (tab === 'performance') await runRemoteSetup(state, 'performance', {})
  else if (isDockerTab(tab)) await runRemoteSetup(state, 'docker', {})
  else if (!state.environment || state.failedRead) await runRemoteSetup(state, 'detect', {})
}

/** The clock of the install steps, and the receipts of work in the background. */
function keepUp(state: ServerWorkspace, signal: AbortSignal): void {
  // An abort listener added to a signal that is already aborted never fires, so timers started now
  // could not be stopped.
  if (signal.aborted) return
  let syncing = false
  async function syncReceipts(): Promise<void> {
    const inView = store.appView === 'server' && isAppForeground()
    // The interval doesn't wait for an earlier round, hence the flag. The host is asked only while
    // its work is still open by the task rows, and not during a run.
    if (syncing || !inView || state.busy || !reconcileWorkspaceOperation(state)) return
    syncing = true
    await fetchReceipts(state.id)
    syncing = false
    // The fetch itself leaves the state alone. It is drawWorkspace that reconciles it with the new
    // rows.
    renderServerView()
    refreshServerTaskBadges()
  }
  // The second timer draws each second so that the steps' clock moves. Steps stay in the state
  // after an install, so their presence alone is not enough: a run must be busy too.
  const timers = [
    setInterval(syncReceipts, receiptInterval),
    setInterval(() => state.busy && state.steps.length && renderServerView(), 1_000),
  ]
  signal.addEventListener('abort', () => timers.forEach(clearInterval))
}

/** The gateway fills its element itself, once for each time that its page is opened. */
const handedOver = new WeakSet<Element>()

function drawWorkspace(id: string, content: HTMLElement): void {
  const profile = serverProfile(id)
  if (!profile) {
    openServerPage()
    return
  }
  const state = workspaceState(id)
  // Comes before the views are built, so that they show the outcome the task rows give by now.
  reconcileWorkspaceOperation(state)
  // That a host runs Windows may become known only from a later environment report, so the open
  // page is checked at each draw.
  if (state.configPage === 'tmux' && isWindowsHost(state, profile)) state.configPage = undefined
  // Keyed, or what is typed for one server would stand in the fields of the next.
  render(keyed(state, html`${headingView(state, profile)}${bodyView(state, profile)}`), content)

  const gateway = content.querySelector('#gateway-config-root')
  if (!gateway) return
  // Behind an untrusted key it can read nothing: it begins anew once the key is trusted.
  if (state.trust) handedOver.delete(gateway)
  else if (!handedOver.has(gateway)) {
    // Marked before the call, which is not awaited: a draw in the meantime must not start a second
    // load.
    handedOver.add(gateway)
    void hooks.loadGatewayConfiguration?.(id)
  }
}

/**
 * The back button's title is chosen in the same order in which goBack decides, so the two must
 * change together.
 */
function headingView(state: ServerWorkspace, { name, username, host }: ServerProfile) {
  const { tab, configPage, backToAdvanced, busy } = state
  const [title, line] = configPage
    ? [`${configPages[configPage].label} 配置`, name]
    : tab === 'advanced'
      ? ['高级', `${name} · ${host}`]
      : [name, html`<span class="mono">${username}@${host}</span>`]
  return html`<header class="page-head">
    ${iconButton({
      id: 'setup-back',
      icon: 'arrow-left',
      title: configPage ? '返回配置列表' : backToAdvanced ? '返回高级' : '返回服务器列表',
      disabled: busy && isDockerTab(tab),
      click: () => goBack(state),
    })}
    <h1 class="cut">${title}<small class="cut">${line}</small></h1>
    ${busy ? html`<span class="icon setup-busy">${icon('loader-circle', 'spin')}</span>` : nothing}
  </header>`
}

function bodyView(state: ServerWorkspace, profile: ServerProfile) {
  const { tab, configPage } = state
  // Leaving here for 'advanced' narrows the tab's type, so that the lookups below can only meet a
  // Docker or a setup tab.
  if (tab === 'advanced') return html`<div class="workspace">${outageView(state)}${advancedView(state)}</div>`
  const gateway = configPage === 'vantleProviders'
  const show = (next: WorkspaceTab) => switchTab(state, next)
  const tabBar = isDockerTab(tab) ? tabs(dockerTabs, tab, show, state.busy) : tabs(setupTabs, tab, show)
  return html`<div class="workspace ${gateway ? 'gateway-workspace' : ''}">
    ${configPage ? nothing : tabBar}
    ${outageView(state)}
    ${trustView(state)}
    ${gateway ? nothing : feedbackView(state)}
    ${isDockerTab(tab) ? dockerView(state) : tabViews[tab](state, profile)}
    ${gateway ? nothing : logView(state)}
  </div>`
}

function advancedView({ id }: ServerWorkspace) {
  // The entries that pass true make the back button of the next page lead here again.
  return html`<div class="sheet">
    ${entryRow('container', 'Docker 管理', '', () => showWorkspace(id, 'docker-containers', true))}
    ${entryRow('waypoints', '端口转发', '', () => showPortForwards(id))}
    ${entryRow('scan', '环境检测', '', () => showWorkspace(id, 'environment', true))}
  </div>`
}

function switchTab(state: ServerWorkspace, tab: WorkspaceTab): void {
  // Checked before anything is changed, so a refused switch leaves tab and draft as they were.
  if (hasComposeChanges(state)) {
    toast('请先保存或关闭 Compose 草稿')
    return
  }
  Object.assign(state, { tab, configPage: undefined, composeDetail: undefined })
  closeComposeFile(state)
  void readMissingReport(state)
}

/** A page of the configuration reads for itself. */
async function readMissingReport(state: ServerWorkspace): Promise<void> {
  const { tab } = state
  if (isDockerTab(tab) || tab === 'configure') return
  // Both conditions are looked at after the wait, when the user may be on another tab or the run
  // may have brought the report. Going to performance and on to install during a detection thus
  // reads no performance figures.
  await readAfterRun(state, () => {
    const report = tab === 'performance' ? state.performance : state.environment
    return state.tab === tab && !report && readTab(state)
  })
}

function goBack(state: ServerWorkspace): void {
  // Goes up one level at a time. From a page opened through 'advanced', the first press returns
  // there, and since showWorkspace then resets backToAdvanced, the next one opens the server page.
  if (state.configPage) {
    state.configPage = undefined
    renderServerView()
  } else if (state.backToAdvanced) showWorkspace(state.id, 'advanced')
  else openServerPage()
}
