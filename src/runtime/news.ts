import { provide } from '../shell/hooks'
import type { AgentTask, SideQuestion } from '../shell/types'

/** What the open page may want to hear of the open session. */
interface News {
  /** The header has been drawn: anything may have changed. */
  header: undefined
  codexTasks: undefined
  task: AgentTask
  taskOutput: AgentTask
  /** The id of the task. */
  taskMessages: string
  sideQuestion: SideQuestion
}

const listeners = new EventTarget()

/** A page ends with its session, so the doors needn't pass on which one the news is of. */
export function initNews(): void {
  provide({
    updateCodexTaskPanel: () => tell('codexTasks'),
    updateClaudeTaskPanel: (_sid, task) => tell('task', task),
    updateClaudeTaskOutput: (_sid, task) => tell('taskOutput', task),
    updateClaudeTaskMessages: (_sid, taskId) => tell('taskMessages', taskId),
    updateClaudeSideQuestions: (_sid, item) => tell('sideQuestion', item),
  })
}

export function tell<N extends keyof News>(name: N, detail?: News[N]): void {
  listeners.dispatchEvent(new CustomEvent(name, { detail }))
}

export function listen<N extends keyof News>(
  name: N,
  signal: AbortSignal,
  hear: (news: News[N]) => void,
): void {
  listeners.addEventListener(name, event => hear((event as CustomEvent).detail), { signal })
}

/** News comes in bursts: the function that this gives loads once, a moment after the last of them. */
export function afterBurst(load: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  return () => {
    clearTimeout(timer)
    timer = setTimeout(load, 200)
  }
}
