/*
 * Each builder reads the state of the moment and returns a description of one quick tool, with its
 * badge, wording and click. Nothing is drawn or kept here, so a result is as old as the call that
 * made it.
 */
import { listOf } from '../shell/border'
import { hooks } from '../shell/hooks'
import { isClaude, store } from '../shell/store'
import { showClaudeTasks, showCodexTasks, showContext, showPlan } from './pages'
import type { Tool } from './quick-tool'
import { workingAgents } from './tasks/task-fold'
import { taskActivityState } from './tasks/task-tracker'
import { contextInfo } from './usage/context-info'

// The quick tools that say in a word what the agent is at, and open the page on it.

function opening(show: (sid: string) => unknown): Pick<Tool, 'disabled' | 'click'> {
  // `disabled` is settled when the tool is built, but the click looks at the store again: the
  // session may have changed or closed since, and the page must open on the one that is current
  // now.
  return { disabled: !store.current, click: () => store.current && show(store.current.id) }
}

export function contextTool(): Tool {
  const { percent } = contextInfo(store.usage)
  return {
    id: 'quick-context',
    title: '上下文窗口',
    icon: 'gauge',
    count: {
      id: 'context-summary',
      value: percent === null ? '上下文' : `${percent}%`,
      isWord: percent === null,
    },
    ...opening(showContext),
  }
}

export function mcpTool(): Tool {
  return {
    id: 'quick-mcp',
    title: 'MCP 服务',
    icon: 'plug',
    label: 'MCP',
    hidden: !isClaude(),
    click: () => hooks.showClaudeMcpServers?.(),
  }
}

export function planTool(): Tool {
  // Two completed steps out of five read "2/5"; with no steps the badge falls back to a word.
  const steps = listOf(store.plan?.plan)
  const done = steps.filter(({ status }) => status === 'completed').length
  return {
    id: 'quick-plan',
    title: '任务计划',
    icon: 'list-checks',
    count: {
      id: 'plan-progress',
      value: steps.length ? `${done}/${steps.length}` : '任务计划', // the mode beside it reads "计划"
      isWord: !steps.length,
    },
    ...opening(showPlan),
  }
}

export function tasksTool(): Tool {
  const tracker = taskActivityState()
  const working = workingAgents(tracker).length
  // With three agents at work and one source unavailable, the badge still says 3, but the title
  // admits that it can't be updated and the working look is left out.
  const uncertain = tracker.unavailable.size > 0
  const [label, name, show] = isClaude()
    ? ['任务', '原生任务', showClaudeTasks]
    : ['子智能体', '子智能体管理', showCodexTasks]
  const title = working ? `${name} · ${uncertain ? '暂时无法更新' : `${working} 个子智能体正在工作`}` : name
  return {
    id: 'quick-tasks',
    title,
    spoken: title,
    icon: 'network',
    label,
    count: { id: 'task-active-count', value: working, hidden: !working },
    name: working && !uncertain ? 'is-working' : undefined,
    ...opening(show),
  }
}
