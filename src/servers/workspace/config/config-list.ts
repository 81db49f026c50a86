/*
 * Offers the settings pages of a host as a list and draws the one that is open. The table of
 * entries drives both: its order is the order of the rows, and each entry brings its view and,
 * where needed, a read. A tap on a row sets the open page in the workspace state, starts the read
 * without waiting for it and redraws, so a page is first drawn with whatever the state already
 * holds.
 */
import { html } from 'lit-html'
import type { ServerProfile } from '../../../shell/bridge'
import { $ } from '../../../shell/frame/elements'
import type { IconName } from '../../../shell/frame/icons'
import { renderServerView } from '../../server-view'
import { entryRow, isShown, isWindowsHost } from '../parts'
import { readAfterRun, runRemoteSetup } from '../remote-setup'
import type { ConfigPage, ServerWorkspace } from '../state'
import { githubView, readGithub } from './github'
import { hostSharingView, loadHostSharingConfig } from './host-sharing'
import { jobsView } from './jobs'
import { codexView, tmuxView } from './tool-settings'

interface Entry {
  label: string
  description: string
  icon: IconName
  view(state: ServerWorkspace): unknown
  /** Reads what the page lacks, once it is open. */
  read?(state: ServerWorkspace): unknown
}

export const configPages: Record<ConfigPage, Entry> = {
  management: {
    label: '服务端任务',
    description: '远端执行状态、结果和排队任务',
    icon: 'list-checks',
    view: jobsView,
    read: state => runRemoteSetup(state, 'management-jobs', {}),
  },
  vantleProviders: {
    label: 'Vantle 模型聚合',
    description: '迁移 / 添加供应商 · 备份使用 / 还原配置',
    icon: 'network',
    // The element has no bindings, so lit leaves alone what other code puts inside it on a redraw.
    // Closing the page discards it, and the next opening begins with an empty one.
    view: () => html`<div id="gateway-config-root"></div>`,
  },
  codex: {
    label: 'Codex',
    description: '默认模型、推理强度与权限',
    icon: 'agent-codex',
    view: codexView,
    read: readEnvironment,
  },
  tmux: {
    label: 'tmux',
    description: '滚动、状态栏与快捷键前缀',
    icon: 'panels-top-left',
    view: tmuxView,
    read: readEnvironment,
  },
  github: {
    label: 'GitHub',
    description: 'Git 身份、SSH 密钥与连接检测',
    icon: 'git-branch',
    view: githubView,
    read: readGithub,
  },
  sharing: {
    label: '会话共享',
    description: '公网入口、本地访问与共享端口',
    icon: 'share-2',
    view: hostSharingView,
    read: state => loadHostSharingConfig(state),
  },
}

/**
 * Codex and tmux share one reading, so opening the second page costs no run. An older reading will
 * do for display, because their saves read the host again before sending.
 */
function readEnvironment(state: ServerWorkspace): unknown {
  return state.environment ?? runRemoteSetup(state, 'detect', {})
}

/** The list of what can be configured on the host, or the page that has been opened from it. */
export function configureView(state: ServerWorkspace, profile: ServerProfile) {
  if (state.configPage) return configPages[state.configPage].view(state)
  const offered = (Object.keys(configPages) as ConfigPage[]).filter(
    name => name !== 'tmux' || !isWindowsHost(state, profile),
  )
  const row = (name: ConfigPage) => {
    const { icon, label, description } = configPages[name]
    return entryRow(icon, label, description, () => openConfigPage(state, name))
  }
  return html`<div id="setup-config-list" class="sheet">${offered.map(row)}</div>`
}

function openConfigPage(state: ServerWorkspace, name: ConfigPage): void {
  state.configPage = name
  // Above a form, the outcome of something else would read as that of the form.
  if (!state.busy && !state.trust) state.message = state.error = ''
  // The read is not awaited, so the page appears at once. The open page must be set before this
  // point, as configureView picks its view by it.
  void readConfigPage(state, name)
  renderServerView()
  $('server-page').scrollTop = 0
}

async function readConfigPage(state: ServerWorkspace, name: ConfigPage): Promise<void> {
  // Whether the page is still open is asked when the read's turn comes, not when it is requested,
  // so a page left during a long run causes no call.
  const read = () => isShown(state, name) && configPages[name].read?.(state)
  await (name === 'sharing' ? read() : readAfterRun(state, read)) // that one is read beside the runs
}
