/*
 * Checks how a workspace settles an install of python and tmux once the host reports on it. Each
 * case in the two tables starts from a fresh state. The first test hands tool results straight to
 * applyInstallResults, the second lets reconcileWorkspaceOperation find them in a task row.
 */
import { assert, test } from 'vitest'
import type { ServerTask, ToolResult } from '../../shell/bridge'
import { applyInstallResults, reconcileWorkspaceOperation } from './receipts'
import { newWorkspace, type ServerWorkspace } from './state'

const installing = (): ServerWorkspace => ({
  ...newWorkspace('a'),
  steps: (['python', 'tmux'] as const).map(tool => ({ tool, status: 'running' })),
})
const steps = (state: ServerWorkspace) => state.steps.map(({ status }) => status).join(' ')

/**
 * The defaults fit workspace 'a' and command 'job'. Fields are spread last, so a case can make the
 * row belong to another server or command.
 */
const row = (status: ServerTask['status'], fields: Partial<ServerTask> = {}): ServerTask => ({
  ...{ profile: 'a', server: '', action: 'install', time: 1, detail: '', managementCommandId: 'job' },
  status,
  ...fields,
})

test('a step is done only if the host has said so', () => {
  // In the third case tmux has a result without ok, which counts as unknown, while python has none
  // and follows the overall success.
  const cases: [results: ToolResult[] | undefined, ok: boolean, steps: string][] = [
    [[{ tool: 'python', ok: true }], false, 'done skipped'],
    [[{ tool: 'tmux', ok: false }], false, 'skipped error'],
    [[{ tool: 'tmux' } as ToolResult], true, 'done unknown'],
    [undefined, false, 'unknown unknown'],
    [undefined, true, 'done done'],
  ]
  for (const [results, ok, expected] of cases) {
    const state = installing()
    applyInstallResults(state, results, ok)
    assert.equal(steps(state), expected)
  }
})

test('work in the background ends by its own receipt and by no other', () => {
  const failed = '远端任务未完成，请查看执行日志'
  const cases: [receipt: ServerTask, pending: boolean, told: string, steps: string][] = [
    [row('completed'), false, '远端任务已完成，请检验最新状态', 'done done'],
    [row('failed', { toolResults: [{ tool: 'python', ok: true }] }), false, failed, 'done skipped'],
    [row('interrupted'), false, failed, 'unknown unknown'],
    [row('cancelled'), false, '远端任务已取消', 'unknown unknown'],
    [row('unknown'), true, '结果待确认，请检查任务进度', 'running running'],
    [row('completed', { managementCommandId: 'older' }), true, '远端任务进行中，等待结果', 'running running'],
    [row('completed', { profile: 'b' }), true, '远端任务进行中，等待结果', 'running running'],
  ]
  for (const [receipt, pending, told, expected] of cases) {
    const state = installing()
    // The pending row comes first because it puts 'job' into the state, and a receipt ends only
    // the command noted there.
    assert.isTrue(reconcileWorkspaceOperation(state, [row('remotePending')]))
    assert.equal(reconcileWorkspaceOperation(state, [receipt]), pending)
    // An ending fills either error or message and blanks the other, so joining them also reveals
    // text left over.
    assert.deepEqual([state.error + state.message, steps(state)], [told, expected])
  }
})
