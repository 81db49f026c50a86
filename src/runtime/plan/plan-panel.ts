/*
 * Shows the plan of a session from up to four sources: the document on the host, the newest
 * proposal, the explanation and the steps of the turn. A single `draw` puts them together from the
 * store and the load; it runs on opening, for the load of the document, and on each 'header' news
 * until the page's signal aborts. Only the document has to be fetched, and only for Claude Code.
 */
import './plan.css'
import { html, nothing } from 'lit-html'
import { asMarkdown } from '../../conversation/markdown/markdown-text'
import { listOf } from '../../shell/border'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { icon } from '../../shell/frame/icons'
import { type Load, pageLoad } from '../../shell/frame/loads'
import { emptyState, failureBanner, iconButton } from '../../shell/frame/parts'
import { route } from '../../shell/route'
import { isClaude, store } from '../../shell/store'
import { orderedRecords } from '../../shell/sync/records'
import { api } from '../../shell/transport'
import type { TimelineItem, TurnPlan } from '../../shell/types'
import { listen } from '../news'
import { planAction } from './plan-action'

/** The plan that Claude Code keeps as a file on the host. */
interface PlanDocument {
  /**
   * Decides whether path and content are shown at all; without it the page gives a note instead.
   */
  exists?: boolean
  path?: string
  content?: string
}

/** What the agent proposes to do, and how far it has come. The page follows the turn. */
export function showPlan(sid: string): void {
  const page = openPage('plan', '任务计划', { session: sid })
  const claude = isClaude()
  const planFile = pageLoad(
    page.signal,
    () => api<PlanDocument>(route`/sessions/${sid}/native-plan`, {}),
    draw,
  )
  // `planAction` calls this after waiting for the change of mode. If the page has been closed by
  // then, `closeModal` could close a different dialog that was opened since.
  const leave = () => page.signal.aborted || closeModal()

  function draw(): void {
    // Earlier proposals are passed over, so the button carries out the latest one.
    const proposal = orderedRecords().findLast(({ type }) => type === 'plan')
    const explanation = store.plan?.explanation
    const steps = listOf(store.plan?.plan)
    page.draw(html`
      ${claude ? documentView(planFile) : nothing}
      ${proposal ? proposalView(proposal, leave) : nothing}
      ${explanation ? html`<p class="plan-explanation">${explanation}</p>` : nothing}
      ${steps.length ? html`<ol class="line steps">${steps.map(stepView)}</ol>` : nothing}
      ${steps.length || proposal || claude ? nothing : emptyState('list-checks', '暂无任务计划')}`)
  }

  // The news carries no data, so `draw` reads the store afresh and takes in whatever has changed.
  listen('header', page.signal, draw)
  draw()
  // Comes after the first drawing, so the steps and the proposal needn't wait for the host.
  if (claude) void planFile.reload()
}

function documentView({ value, loading, error, reload }: Load<PlanDocument>) {
  // Three cases without a document: it is being read, the host answered that there is none, or no
  // answer has been had, as after a failed first read.
  const absence = loading ? '正在读取计划文档…' : value ? '当前会话尚未写入计划文档' : '尚未读取计划文档'
  const path = value?.path ? html`<p class="plan-path mono" title=${value.path}>${value.path}</p>` : nothing
  return html`<section id="plan-document" class="section">
    <header>
      <h2>原生计划文档</h2>
      ${iconButton({ icon: 'refresh-cw', title: '刷新计划文档', spinning: loading, click: reload })}
    </header>
    ${value?.exists ? html`${path}${textView(value.content)}` : html`<p class="note">${absence}</p>`}
    ${failureBanner(error, reload)}
  </section>`
}

function proposalView(proposal: TimelineItem, leave: () => void) {
  // `planAction` gives an empty string for an unfinished or blank proposal, which leaves the text
  // without a button.
  return html`<div class="plan-proposal">${textView(proposal.text)}${planAction(proposal, leave)}</div>`
}

function textView(text = '') {
  return html`<div class="bubble" ${asMarkdown(text)}></div>`
}

/**
 * A status other than completed or in_progress looks like a step still to come; `data-status`
 * keeps the word as it came.
 */
function stepView({ step, status }: TurnPlan['plan'][number]) {
  const [look, mark] =
    status === 'completed'
      ? ['done', icon('circle-check')]
      : status === 'in_progress'
        ? ['now', icon('loader-circle', 'spin')]
        : ['later', icon('circle')]
  return html`<li class=${look} data-status=${status}>${mark}<b>${step}</b></li>`
}
