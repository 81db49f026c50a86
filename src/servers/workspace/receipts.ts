import type { ServerTask, ToolResult } from '../../shell/bridge'
import { awaitsReceipt, serverTasks } from '../server-tasks'
import { pendingMessage } from './labels'
import { askHost } from './setup-call'
import type { InstallStep, ServerWorkspace } from './state'

// Work that a host finishes in the background ends for the page when its task row has the host's receipt.

/** A host is asked for receipts no more often than this, in ms. */
export const receiptInterval = 10_000

const notCompleted = { message: '', error: '远端任务未完成，请查看执行日志' }
const endings: Partial<Record<ServerTask['status'], { message: string; error: string }>> = {
  completed: { message: '远端任务已完成，请检验最新状态', error: '' },
  cancelled: { message: '', error: '远端任务已取消' },
  failed: notCompleted,
  interrupted: notCompleted,
}

/** Lets the native part bring a server's task rows up to date. After a failure the next round does. */
export async function fetchReceipts(id: string): Promise<void> {
  await askHost(id, 'management-sync', {}).catch(() => {})
}

/**
 * Brings a workspace in line with the task rows, whoever has begun the work.
 * Says whether the host is still at it.
 */
export function reconcileWorkspaceOperation(state: ServerWorkspace, tasks = serverTasks()): boolean {
  const rows = tasks.filter(row => row.profile === state.id && row.managementCommandId)
  const open = rows.find(row => row.status === 'running' || awaitsReceipt(row))
  if (open) {
    const { managementCommandId, action, status } = open
    const message = status === 'unknown' ? '结果待确认，请检查任务进度' : pendingMessage(action)
    // An error from before is outdated by it. One of the jobs' page, which works on meanwhile, is not.
    if (!state.remotePending) state.error = ''
    Object.assign(state, { remotePending: true, managementCommandId, pendingAction: action, message })
    return true
  }
  const receipt = rows.find(row => row.managementCommandId === state.managementCommandId)
  if (state.remotePending && receipt && endings[receipt.status]) {
    Object.assign(state, { remotePending: false }, endings[receipt.status])
    if (state.pendingAction === 'install') {
      applyInstallResults(state, receipt.toolResults, receipt.status === 'completed')
    }
  }
  return state.remotePending === true
}

/** Without `results` nobody knows how far a failed install has come. */
export function applyInstallResults(
  state: ServerWorkspace,
  results: ToolResult[] | undefined,
  ok: boolean,
): void {
  function statusOf({ tool }: InstallStep): InstallStep['status'] {
    if (state.remotePending) return 'remotePending'
    const result = results?.find(result => result.tool === tool)
    if (result) return result.ok === true ? 'done' : result.ok === false ? 'error' : 'unknown'
    return ok ? 'done' : results ? 'skipped' : 'unknown'
  }
  state.steps = state.steps.map(step => ({ ...step, status: statusOf(step) }))
}
