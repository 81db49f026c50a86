/*
 * Puts the states of tasks and goals into the words and badges that the group's pages show. Both
 * kinds of badge find their label in a table and share `badge`, which adds the mark for attention.
 * Progress is written as completed tasks out of the total.
 */
import { html } from 'lit-html'
import { stateLabel, timeWriter } from '../labels'
import type { GroupGoal, GroupTask } from '../types'

export const dateAndTime = timeWriter({ dateStyle: 'medium', timeStyle: 'short' })

const taskStates = {
  unreported: '未报告状态',
  working: '正在处理',
  waiting_dependency: '等待依赖',
  waiting_user: '等待用户',
  blocked: '需要处理',
  ready: '依赖就绪 · 待继续',
  completed: '任务完成 · 成员确认',
  failed: '任务失败',
  cancelled: '已取消',
}

const goalPhases = {
  active: '进行中',
  paused: '已暂停本轮派发',
  completed: '已验收完成',
  cancelled: '已取消',
  awaiting_review: '等待你验收',
  blocked: '任务需要处理',
  waiting_user: '等待用户回答或授权',
  working: '成员正在工作',
  needs_check: '需要核对成员进度',
  awaiting_report: '等待成员报告进度',
  waiting_dependency: '等待依赖任务',
}

/**
 * A task carries its own `attention`, but a goal's is derived from this list: `blocked` is marked,
 * `working` is not.
 */
const needsUser = ['awaiting_review', 'blocked', 'waiting_user', 'needs_check']

function badge(label: string, attention?: boolean) {
  return html`<span class="badge ${attention ? 'group-attention' : ''}">${label}</span>`
}

export const taskBadge = ({ state, attention }: GroupTask) => badge(stateLabel(taskStates, state), attention)

/**
 * A goal without a phase counts as an empty one, which is never marked.
 */
export const goalBadge = ({ phase = '' }: GroupGoal) =>
  badge(stateLabel(goalPhases, phase), needsUser.includes(phase))

export function groupGoalProgress({ counts, total }: GroupGoal): string {
  // Missing or non-numeric values count as 0: no `counts` and a total of 2 give "0 / 2".
  return `${Number(counts?.completed) || 0} / ${Number(total) || 0} 项任务已明确完成`
}
