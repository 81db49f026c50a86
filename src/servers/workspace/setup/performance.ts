/*
 * Turns a host's performance report into three sections of labelled figures: system, disks and
 * network. Without a report, one section says that it is being collected or that there is none.
 * The figures all end in `metric`; `usageMetric` first works out the share for pairs of used and
 * total bytes.
 */
import { html, nothing } from 'lit-html'
import type { PerformanceReport, Usage } from '../../../shell/bridge'
import { clockTime } from '../../../shell/dates'
import { amount, binarySize } from '../../host-values'
import { missingReport, quietNote, refreshButton, section } from '../parts'
import { runRemoteSetup } from '../remote-setup'
import type { ServerWorkspace } from '../state'

/** How much of the host is in use. */
export function performanceView(state: ServerWorkspace) {
  const { performance: report, busy } = state
  // The report counts in seconds, and `clockTime` is handed milliseconds.
  const end = html`<time class="note mono">${report && clockTime(report.sampledAt * 1_000, '—')}</time>
    ${refreshButton('刷新性能统计', busy, () => runRemoteSetup(state, 'performance', {}))}`
  if (!report)
    return html`${section('性能统计', missingReport(busy, '正在采集性能数据…', '暂无性能数据'), end)}`
  const disks = report.disks.map(disk => usageMetric(html`<span class="mono">${disk.path}</span>`, disk))
  return html`${section('性能统计', metricsView(systemMetrics(report)), end)}
    ${section('磁盘', metricsView(disks, '暂无磁盘数据'))}
    ${section('网络', metricsView(report.network.map(networkMetrics), '暂无网卡数据'))}`
}

/**
 * `none` can be left out where the list is never empty, as with the system metrics.
 */
function metricsView(metrics: unknown[], none = '') {
  return metrics.length ? html`<div class="sheet setup-metrics">${metrics}</div>` : quietNote(none)
}

function systemMetrics({ cores, cpuPercent, loadAverage, uptimeSeconds, memory, swap }: PerformanceReport) {
  const cpu = `CPU · ${amount(cores) || '—'} 核`
  // For 93,784 seconds this gives 26 whole hours, shown as 1 day and 2 hours.
  const hours = Math.floor(amount(uptimeSeconds) / 3_600)
  // A measured load of 0% still gets its bar; a missing one gets a dash and no bar.
  return [
    typeof cpuPercent === 'number' ? metric(cpu, `${cpuPercent}%`, cpuPercent) : metric(cpu, '—'),
    metric('负载 · 1 / 5 / 15 分钟', loadAverage.map(load => amount(load).toFixed(2)).join(' / ')),
    metric('系统运行', uptimeSeconds === undefined ? '—' : `${Math.floor(hours / 24)} 天 ${hours % 24} 小时`),
    usageMetric('内存', memory),
    usageMetric('Swap', swap),
  ]
}

/**
 * Returns a pair for each port, so the view receives a list of lists, which lit renders in order.
 */
function networkMetrics(port: PerformanceReport['network'][number]) {
  const rates = `↓ ${binarySize(port.receiveBytesPerSecond)}/s · ↑ ${binarySize(port.sendBytesPerSecond)}/s`
  return [
    metric(html`<span class="mono">${port.name}</span>`, rates),
    metric('累计收 / 发', `${binarySize(port.receivedBytes)} / ${binarySize(port.sentBytes)}`),
  ]
}

function usageMetric(label: unknown, { usedBytes, totalBytes }: Partial<Usage> = {}) {
  // If the total comes out as 0, `&&` stops there: nothing is divided by zero, and the bar is
  // drawn empty. With 2 of 8 bytes used the share is 100 * 2 / 8 = 25.
  const share = amount(totalBytes) && (100 * amount(usedBytes)) / amount(totalBytes)
  return metric(label, `${binarySize(usedBytes)} / ${binarySize(totalBytes)}`, share)
}

function metric(label: unknown, value: string, share?: number) {
  return html`<label class="setup-metric">
    <span>${label}</span><span class="mono">${value}</span>
    ${share === undefined ? nothing : html`<progress max="100" value=${amount(share)}></progress>`}
  </label>`
}
