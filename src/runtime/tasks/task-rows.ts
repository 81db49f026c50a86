import './tasks.css'
import { html, nothing } from 'lit-html'
import { dotted } from '../../shell/text'
import type { AgentTask } from '../../shell/types'
import { isWorking } from './task-status'
import { taskActivityState } from './task-tracker'

interface TaskRow {
  name: string
  /** Joined by dots; the empty ones are left out. */
  facts: (string | false | undefined)[]
  buttons: unknown
  /** Further lines. */
  more: unknown
}

/** A task in a list: its state, its name with its buttons, and what else is known. */
export function taskRow(task: AgentTask, { name, facts, buttons, more }: TaskRow) {
  return html`<section class="task-row" data-task=${task.id}>
    ${taskDot(task)}
    <span class="words"><b>${name}</b><small>${dotted(...facts)}</small></span>
    <span class="task-buttons">${buttons}</span>
    <div class="task-more">${more}</div>
  </section>`
}

/** A line in the machine's voice: a path, a tool. */
export function codeLine(text: string | false | undefined) {
  return text ? html`<p class="note mono">${text}</p>` : nothing
}

export function summaryLine({ summary }: AgentTask) {
  return summary ? html`<p class="task-summary">${summary}</p>` : nothing
}

const dots: Record<string, string> = { completed: 'online', failed: 'error', errored: 'error' }

export function taskDot(task: AgentTask) {
  const isSeen = !taskActivityState().unavailable.has(task.id)
  const state = isWorking(task) ? 'running' : dots[task.status ?? '']
  return html`<i class="dot ${(isSeen && state) || 'unknown'}"></i>`
}
