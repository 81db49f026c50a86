/*
 * Renders the installable tools with a tick box each, and the button that installs the ticked
 * ones. Whether a box is ticked is worked out from the user's own choice in `state.installTicks`
 * and, where there is none, from the report. `isTicked` both fills the boxes and filters the
 * installation, which keeps the two in step.
 */
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { ServerProfile, ToolId } from '../../../shell/bridge'
import { commandButton } from '../../../shell/frame/parts'
import { hooks } from '../../../shell/hooks'
import { desktopClient } from '../../../shell/host'
import { toolNames } from '../labels'
import { entryRow, isWindowsHost } from '../parts'
import { installServerTools } from '../remote-setup'
import type { ServerWorkspace } from '../state'
import { toolCaption } from './environment'

/**
 * The keys decide which tools are listed and in what order. `satisfies` checks that they are tool
 * ids and still keeps the exact set for `Installable`.
 */
const descriptions = {
  python: 'Python 3.10+ · 虚拟环境',
  tmux: '系统软件包',
  'cc-switch': desktopClient ? '需手动安装，之后重新检测' : '5.11.2 · SHA-256 校验',
  codex: '@openai/codex',
  claude: '@anthropic-ai/claude-code',
  docker: 'Docker Engine · 系统软件包',
} satisfies Partial<Record<ToolId, string>>

type Installable = keyof typeof descriptions

const tools = Object.keys(descriptions) as Installable[]

/** Never ticked at first. Only the phone app brings CC Switch: from the desktop its step would fail. */
const optional: ToolId[] = desktopClient ? ['docker', 'claude', 'cc-switch'] : ['docker', 'claude']

/** The tools that the app can install. What the agents need and the host lacks is ticked already. */
export function installView(state: ServerWorkspace, profile: ServerProfile) {
  const { id, environment: report, busy } = state
  const windows = isWindowsHost(state, profile)
  // Only an explicit `supported: false` rules a tool out; without a report it stays available.
  const isAvailable = (tool: ToolId) =>
    report?.tools[tool]?.supported !== false && !(windows && (tool === 'tmux' || tool === 'cc-switch'))
  const isProposed = (tool: ToolId) => !optional.includes(tool) && !report?.tools[tool]?.installed
  // Availability comes first, so an earlier tick can't install a tool that has become unavailable.
  // `??` respects a false: a missing codex is proposed, but stays off once the user has unticked
  // it.
  const isTicked = (tool: ToolId) => isAvailable(tool) && (state.installTicks?.[tool] ?? isProposed(tool))

  function toolRow(tool: Installable) {
    const available = isAvailable(tool)
    const description = windows && tool === 'docker' ? 'Docker Desktop' : descriptions[tool]
    const tick = (event: Event) => {
      // Only boxes that the user has touched are stored; the others go on following the report.
      state.installTicks = { ...state.installTicks, [tool]: (event.target as HTMLInputElement).checked }
    }
    // A click changes the box without lit knowing. `live` compares with the box's real state
    // instead of the value last rendered.
    return html`<label class="row ${available ? '' : 'unavailable'}">
      <input class="tick" type="checkbox" value=${tool} .checked=${live(isTicked(tool))}
        ?disabled=${busy || !available} @change=${tick}>
      <span class="words">
        <b>${toolNames[tool]}</b><small>${available ? description : '请在 WSL2 中使用'}</small>
      </span>
      <span class="note mono">${available ? toolCaption(tool, report) : '不适用'}</span>
    </label>`
  }

  // The filter runs at the click, because a changed tick is stored without a new drawing.
  const install = () => installServerTools(state, tools.filter(isTicked))
  return html`<div class="sheet">
      ${entryRow('plug-zap', '连接服务', '安装、更新或重新连接此服务器', () => hooks.openConnectorSetup?.(id))}
    </div>
    <div class="sheet setup-tools">${tools.map(toolRow)}</div>
    ${commandButton({ id: 'setup-install', text: '安装并检验', primary: true, disabled: busy, click: install })}`
}
