/*
 * Renders the progress entries of a workflow task as a foldable list. An entry is either the
 * heading of a phase or a step with a mark, a text and, for some sub-agents, a button to their
 * messages. Nothing is kept here between draws: the folding state lives in the caller's set.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import { disclosure } from '../../shell/frame/disclosure'
import { icon } from '../../shell/frame/icons'
import { iconButton } from '../../shell/frame/parts'
import { keyed } from '../../shell/frame/repeat'
import type { AgentTask, WorkflowProgressEntry } from '../../shell/types'
import { showClaudeTaskMessages } from './claude-child'
import { stepText } from './claude-task-rules'
import { isFinished } from './task-status'

/**
 * Entries after the first 100 are not shown, which bounds the size of the list.
 */
const shownEntries = 100

/** The phases and steps of a workflow. `unfolded` holds the runs that the reader has opened. */
export function workflowProgress(sid: string, task: AgentTask, unfolded: Set<string>): unknown {
  const entries = listOf(task.workflowProgress).slice(0, shownEntries)
  if (!entries.length) return nothing
  // With the run in the key, a new run of the same task starts folded, even if the reader had
  // opened the earlier one.
  const key = `${task.id}:${task.runId ?? ''}`
  return keyed(
    key,
    disclosure({
      name: 'workflow-progress',
      summary: isFinished(task) ? '工作流最后进度' : '工作流进度',
      open: unfolded.has(key),
      // Writes into the caller's set, so the next draw finds the choice again under the same key.
      toggled: open => (open ? unfolded.add(key) : unfolded.delete(key)),
      content: () => html`<ol class="line steps">${entries.map(entry => entryView(sid, task, entry))}</ol>`,
    }),
  )
}

function entryView(sid: string, task: AgentTask, entry: WorkflowProgressEntry) {
  const { type, title, index = '', label, agentId } = entry
  if (type === 'workflow_phase') {
    return html`<li class="workflow-phase"><i class="dot"></i><b>${title || `阶段 ${index}`}</b></li>`
  }
  // The copy of the task carries the step's label as its description, or the agent's id if there
  // is none; the task itself stays as it is.
  const showMessages = () => showClaudeTaskMessages(sid, { ...task, description: label || agentId }, agentId)
  const button =
    type === 'workflow_agent' && agentId && task.workflowRunId
      ? iconButton({
          icon: 'message-square',
          title: '查看工作流子代理对话',
          small: true,
          click: showMessages,
        })
      : nothing
  return html`<li>${stepMark(task, entry)}<span>${stepText(task, entry)}</span>${button}</li>`
}

function stepMark(task: AgentTask, { state }: WorkflowProgressEntry) {
  if (state === 'done') return icon('circle-check', 'ok')
  if (state === 'error') return icon('circle-x', 'bad')
  // A step can still stand at "start" when its workflow has ended. It then gets the plain circle,
  // as a spinner would never stop.
  return state === 'start' && !isFinished(task) ? icon('loader-circle', 'spin') : icon('circle')
}
