/*
 * Lists the jobs a host keeps, follows the open ones and shows the result of one. Refreshing,
 * loading more and cancelling are remote runs that take the workspace's busy state, while
 * following and reading a result ask the host directly and leave it free. The runs and the
 * follower share state.managementJobs, so the follower checks that the list it started from is
 * still the current one before writing. Views are redrawn from that state.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../../shell/border'
import type { ManagementJob } from '../../../shell/bridge'
import { dateAndTime } from '../../../shell/dates'
import { errorText } from '../../../shell/errors'
import { whileBusy } from '../../../shell/frame/busy'
import { openPage } from '../../../shell/frame/dialog'
import { repeatLoad } from '../../../shell/frame/loads'
import { toast } from '../../../shell/frame/notices'
import {
  commandButton,
  errorLine,
  iconButton,
  loadingSheets,
  loadMoreButton,
} from '../../../shell/frame/parts'
import { repeat } from '../../../shell/frame/repeat'
import { copyText, dotted, labelOf } from '../../../shell/text'
import { amount } from '../../host-values'
import { renderServerView } from '../../server-view'
import { setupErrorMessage } from '../labels'
import { commandView } from '../log'
import { isShown, quietNote, refreshButton, section } from '../parts'
import { runRemoteSetup } from '../remote-setup'
import { askHost } from '../setup-call'
import type { ServerWorkspace } from '../state'
import { jobMarks, jobStatusLabels, managementJobLabel } from './job-labels'

/** The work that the host keeps and runs by itself. */
export function jobsView(state: ServerWorkspace) {
  const { managementJobs: jobs = [], managementNext: before, managementError = '', busy } = state
  const rows = repeat(
    jobs,
    job => job.id,
    job => jobRow(state, job),
  )
  const none = busy ? loadingSheets(2) : quietNote('暂无任务，请刷新读取')
  // The mark from the last page asks for the jobs older than it. Without a mark there is no
  // button, and a refresh sends none, which begins again at the newest.
  const more = () => runRemoteSetup(state, 'management-jobs', { before })
  return section(
    '服务端任务',
    html`<p class="field-note">任务由当前主机保存和执行。关闭 App 不会取消；执行中断后不会自动重复配置操作。记录保留七天。</p>
      ${errorLine(managementError)}
      ${jobs.length ? html`<div id="management-jobs" class="sheet">${rows}</div>` : none}
      ${before ? loadMoreButton({ disabled: busy, click: more }) : nothing}`,
    refreshButton('刷新', busy, () => runRemoteSetup(state, 'management-jobs', {})),
  )
}

function jobRow(state: ServerWorkspace, job: ManagementJob) {
  const { id, status, progress, created } = job
  // Label '等待空闲' with 5 percent gives '等待空闲 5%'. Without a label the trim leaves '5%', and without
  // progress the part is missing altogether.
  const reached = progress && `${progress.label ?? ''} ${amount(progress.percent)}%`.trim()
  const cancel = {
    title: '取消排队任务',
    danger: true,
    disabled: state.busy,
    click: () => cancelJob(state, id),
  }
  const result = (event: Event) => whileBusy(event.currentTarget, () => readResult(state, id))
  return html`<div class="row" data-id=${id}>
    <i class="dot ${jobMarks[status] ?? 'muted'}"></i>
    <span class="words">
      <b>${managementJobLabel(job)}</b>
      <small>${dotted(labelOf(jobStatusLabels, status), reached, dateAndTime(created * 1_000, '—'))}</small>
    </span>
    <span class="workspace-controls">
      ${status === 'queued' ? iconButton({ icon: 'x', ...cancel }) : nothing}
      ${iconButton({ icon: 'file-text', title: '查看结果', click: result })}
    </span>
  </div>`
}

/** The list is read again either way: a job that could not be cancelled has begun or ended. */
async function cancelJob(state: ServerWorkspace, id: string): Promise<void> {
  const cancelled = await runRemoteSetup(state, 'management-cancel', { id })
  // The refusal is kept aside because reading the list is a run of its own and would replace it.
  // It is put back afterwards, so the message stays above the fresh list.
  const refusal = cancelled ? '' : state.error
  if (refusal) toast(refusal)
  if (isShown(state, 'management')) await runRemoteSetup(state, 'management-jobs', {})
  if (!refusal) return
  Object.assign(state, { error: refusal, message: '' })
  renderServerView()
}

/**
 * Follows open jobs while their page is shown.
 * This is no run: it disables nothing, and keeps the older pages.
 */
export function followJobs(state: ServerWorkspace, signal: AbortSignal): void {
  async function look(): Promise<void> {
    const held = state.managementJobs
    const open = held?.some(({ status }) => status === 'queued' || status === 'running')
    // The look does nothing when no list was read, no job is queued or running, a run or a
    // question of trust is pending, or the page is closed. The repetition goes on, so it resumes
    // once these are over.
    if (!held || !open || state.busy || state.trust || !isShown(state, 'management')) return
    // A failed call is turned into a reply without jobs, so it ends in the error line like a
    // failure the host reports, and the rows stay.
    const reply = await askHost(state.id, 'management-jobs', {}).catch(error => ({
      error: errorText(error),
      managementJobs: undefined,
    }))
    if (state.managementJobs !== held) return // a run has brought a newer list
    const newest = reply.managementJobs
    state.managementError = newest ? '' : setupErrorMessage(reply.error || '读取任务失败')
    // The newest page goes first and takes the place of rows with the same id; the rest follow.
    // With 27 rows held and 20 of them in the reply, 7 are kept and the total is still 27. The
    // mark for older pages is not touched.
    if (newest)
      state.managementJobs = [...newest, ...held.filter(job => !newest.some(({ id }) => id === job.id))]
    renderServerView()
  }
  repeatLoad(signal, look, { every: 4_000 })
}

async function readResult(state: ServerWorkspace, id: string): Promise<void> {
  try {
    const { managementJob: job, error } = await askHost(state.id, 'management-job', { id })
    // An answer without a job is thrown here so that it takes the same way as a failed call.
    if (!job) throw new Error(error || '读取任务失败')
    // The page may have been left during the wait, and then neither the dialog nor an error should
    // appear over another one.
    if (isShown(state, 'management')) showResult(job)
  } catch (error) {
    if (!isShown(state, 'management')) return
    state.error = errorText(error)
    renderServerView()
  }
}

function showResult({ result, status }: ManagementJob): void {
  const outcome = result?.error || result?.message
  const logs = listOf(result?.logs)
  // Copies the outcome and then each log's command and output on lines of their own. A job without
  // an outcome is copied with its bare status, such as 'queued', not the sentence shown in the
  // dialog.
  const copy = () =>
    copyText([outcome || status, ...logs.flatMap(log => [log.command, log.output])].join('\n'))
  openPage('management-job', '服务端执行结果').draw(html`
    <p class="job-outcome ${result?.error ? 'bad' : ''}">${outcome || '任务尚未返回结果'}</p>
    ${logs.map(log => commandView(log))}
    <div class="dialog-actions">${commandButton({ text: '复制结果', icon: 'copy', click: copy })}</div>`)
}
