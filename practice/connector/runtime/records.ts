import type { TaskMessage } from '../../../src/runtime/tasks/child-messages'
import type { AgentTask, SideQuestion, TimelineEvent, TimelineItem } from '../../../src/shell/types'

/** What the host keeps of an agent beside its conversation. */
export interface RuntimeRecords {
  tasks: Map<string, AgentTask>
  /** Sub-agents that the host can't see at the moment. */
  unobserved: Set<string>
  /** The conversations of Codex's sub-agents, oldest first, by thread. */
  threads: Map<string, TimelineItem[]>
  /** Those of Claude Code's, by task; in a workflow by "<task>/<sub-agent>". */
  taskMessages: Map<string, TaskMessage[]>
  /** What a command has written, or a workflow has come to, by task. */
  outputs: Map<string, string>
  sideQuestions: Map<string, SideQuestion>
  /** By the token of their preview. */
  rewinds: Map<string, Rewind>
  /** Since when the goal's time runs, in Unix seconds. */
  goalSince?: number
  settings: { autoCompact: boolean; window?: number; fast: boolean }
  /** The sub-agents and plugins have been read again. */
  reloaded: boolean

  // Trouble that a test can make.
  /** A rewind is refused, stays in doubt, or does so until the agent is connected again. */
  rewindTrouble?: 'rejected' | 'pending' | 'reconnect'
  /** An older page of a sub-agent's thread names itself as the next one. */
  stuckCursor?: boolean
}

export interface Rewind {
  messageId: string
  removedMessages: number
  prefillText: string
  status: 'preview' | 'verifying' | 'finalized' | 'rejected'
  operationId?: string
}

export function emptyRuntime(): RuntimeRecords {
  return {
    tasks: new Map(),
    unobserved: new Set(),
    threads: new Map(),
    taskMessages: new Map(),
    outputs: new Map(),
    sideQuestions: new Map(),
    rewinds: new Map(),
    settings: { autoCompact: true, fast: false },
    reloaded: false,
  }
}

/** The lists are made of the events, so that both tell the same story. */
export function noteRuntimeEvent(runtime: RuntimeRecords, { method, payload, created }: TimelineEvent): void {
  const { tasks } = runtime
  switch (method) {
    case 'task/updated':
      if (payload.task) tasks.set(payload.task.id, payload.task)
      break
    case 'codex/childStatus': {
      const { childId: id, status, observedAt = created } = payload
      tasks.set(id, { type: 'codex_agent', ...tasks.get(id), id, status, observedAt })
      runtime.unobserved.delete(id)
      break
    }
    case 'claude/sideQuestion':
      if (payload.item) runtime.sideQuestions.set(payload.item.id, payload.item)
      break
    case 'session/ready':
      if (runtime.rewindTrouble === 'reconnect') runtime.rewindTrouble = undefined
  }
}
