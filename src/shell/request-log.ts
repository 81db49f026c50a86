/*
 * Shows the failed requests that the diagnostics keep, as a page of their own and as a single
 * block to put below an error. Both go through the same folding block, whose text is the one that
 * the copy buttons put on the clipboard. The page holds no state: each drawing reads the entries
 * afresh.
 */
import { html, nothing } from 'lit-html'
import { clearDiagnostics, diagnosticEntries, diagnosticReport } from './diagnostics'
import { openPage } from './frame/dialog'
import { icon } from './frame/icons'
import { emptyState, iconButton } from './frame/parts'
import { showSidebar } from './frame/views'
import { copyText } from './text'
import type { DiagnosticEntry } from './types'

/** The page with all failed requests, newest first. */
export function requestDiagnostics(): void {
  showSidebar(false)
  const page = openPage('request-diagnostics', '诊断日志')
  const draw = () => {
    const entries = diagnosticEntries().reverse()
    // Copies the entries of this drawing, in the order shown, with an empty line between two
    // reports.
    const copy = () => copyText(entries.map(diagnosticReport).join('\n\n'))
    const clear = () => {
      clearDiagnostics()
      // Reads the entries again, so that the emptied list shows its placeholder and both buttons
      // are disabled.
      draw()
    }
    page.draw(html`
      <div class="toolbar"><span class="note">最近 50 条失败请求，密钥已隐藏</span>
        ${iconButton({ id: 'copy-request-logs', icon: 'copy', title: '复制日志报告', click: copy, disabled: !entries.length })}
        ${iconButton({ id: 'clear-request-logs', icon: 'trash-2', title: '清理日志', click: clear, disabled: !entries.length, danger: true })}
      </div>
      <div id="request-log-list">${
        entries.length
          ? entries.map(entry => reportBlock(`${entry.请求} · ${entry.状态}`, entry))
          : emptyState('file-text', '暂无失败请求记录')
      }</div>`)
  }
  draw()
}

function reportBlock(summary: string, entry: DiagnosticEntry, tools: unknown = nothing) {
  return html`<details class="request-report"><summary><span>${summary}</span>${icon('chevron-down')}</summary>
    <pre>${diagnosticReport(entry)}</pre>${tools}</details>`
}

/** What a page shows below an error, so that it can be passed on to whoever keeps the server. */
export function requestReport(error: unknown) {
  // Anything can be thrown: null and undefined become an empty object, since destructuring them
  // would throw, and an error without a report shows nothing.
  const { report } = (error ?? {}) as { report?: DiagnosticEntry }
  if (!report) return nothing
  const copy = () => copyText(diagnosticReport(report))
  return reportBlock(
    '查看请求日志',
    report,
    iconButton({ icon: 'copy', title: '复制日志报告', click: copy, small: true }),
  )
}
