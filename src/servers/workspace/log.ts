/*
 * Shows what has run on a host as a panel that opens and closes, with one entry for each run and
 * its commands inside. Opening remembers the page's scroll position in the state and moves the
 * panel into view; closing scrolls back there. An entry can also be copied, for which the same
 * data is put together as plain text.
 */
import { html, nothing } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { ref } from 'lit-html/directives/ref.js'
import type { SetupCommandLog } from '../../shell/bridge'
import { disclosure } from '../../shell/frame/disclosure'
import { $ } from '../../shell/frame/elements'
import { icon } from '../../shell/frame/icons'
import { iconButton } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { reducesMotion } from '../../shell/host'
import { copyText, dotted } from '../../shell/text'
import type { ServerWorkspace, SetupLogEntry } from './state'

const margin = 12
const outcomes = { done: '完成', failed: '失败', pending: '等待任务结果', unknown: '结果待确认' }
const tones = { done: 'ok', failed: 'bad', pending: 'wait', unknown: 'wait' }

/** What has run on the host, command by command. Closed, it holds none of the output. */
export function logView(state: ServerWorkspace): unknown {
  const { logs } = state
  return disclosure({
    id: 'setup-log',
    name: 'sheet',
    open: state.logsOpen,
    summary: html`${icon('scroll-text')}执行日志<span class="note mono">${logs.length}</span>`,
    // guard compares the array by identity, so a new entry must arrive in a new array. One pushed
    // into the old array would not be drawn.
    content: () => guard([logs], () => entriesView(logs)),
    toggled(open) {
      state.logsOpen = open
      if (open) {
        // Read before the page moves, or closing would lead back to the wrong place. The panel is
        // measured a frame later, when its content has been laid out.
        state.logsReturnScrollTop = $('server-page').scrollTop
        requestAnimationFrame(bringIntoView)
      } else scrollPage(state.logsReturnScrollTop ?? 0)
    },
  })
}

/** Drawn when it opens and for each new entry, and at no other time: only then does it go to its end. */
function entriesView(logs: SetupLogEntry[]) {
  if (!logs.length) return html`<p class="note">暂无执行日志</p>`
  // The ref is called before the entries are in the list, so the height is read in a microtask,
  // after the drawing. The function is new each time, which makes ref call it again; the old one
  // is then called without an element.
  const toEnd = (list?: Element) => queueMicrotask(() => list?.scrollTo({ top: list.scrollHeight }))
  return html`<div class="setup-log-list" ${ref(toEnd)}>${repeat(logs, entry => entry, entryView)}</div>`
}

function entryView(entry: SetupLogEntry) {
  const { action, time, outcome, message, logs } = entry
  const copy = () => copyText(logText(entry))
  return html`<article class="setup-log-entry">
    <header>
      <b>${action}</b>
      <span class="note">${time} · <span class=${tones[outcome]}>${outcomes[outcome]}</span></span>
      ${iconButton({ icon: 'copy', title: '复制本次执行日志', small: true, click: copy })}
    </header>
    ${logs.map(log => commandView(log, dotted(endOf(log), durationOf(log))))}
    ${message ? html`<p>${message}</p>` : nothing}
  </article>`
}

/** A command over its output. */
export function commandView({ command, output }: SetupCommandLog, outcome = '') {
  return html`<div class="setup-command">
    <code>${command || '远端操作'}</code><span class="note">${outcome}</span>
    <pre>${output || '无输出'}</pre>
  </div>`
}

/**
 * Compared with undefined because 0 is a real exit code, and the usual one for success.
 */
const endOf = ({ exitCode }: SetupCommandLog) => (exitCode === undefined ? '未完成' : `退出码 ${exitCode}`)
/**
 * 1530 ms gives "1.5s". Without a number the result is false, which logText filters out.
 */
const durationOf = ({ durationMs: ms }: SetupCommandLog) =>
  typeof ms === 'number' && `${(ms / 1_000).toFixed(1)}s`

/**
 * A command "ls" that exits with 0 after 1530 ms becomes the lines "$ ls", "退出码 0", "耗时 1.5s" and
 * its output. Blank lines part the heading, the commands and the closing message.
 */
function logText(entry: SetupLogEntry): string {
  const commands = entry.logs.map(log => {
    const duration = durationOf(log)
    const lines = [`$ ${log.command || '远端操作'}`, endOf(log), duration && `耗时 ${duration}`]
    return [...lines, log.output || '无输出'].filter(Boolean).join('\n')
  })
  return [dotted(entry.action, entry.time, outcomes[entry.outcome]), ...commands, entry.message]
    .filter(Boolean)
    .join('\n\n')
}

/** Scrolls only as far as it must. The heading and the bottom bar cover the page's edges. */
function bringIntoView(): void {
  const page = $('server-page')
  const panel = page.querySelector('#setup-log')?.getBoundingClientRect()
  // The panel may have left the page in the frame since it was opened.
  if (!panel) return
  const { top, bottom } = page.getBoundingClientRect()
  const { scrollPaddingTop, scrollPaddingBottom } = getComputedStyle(page)
  // How far the panel reaches below the visible part, and how far it can rise before its top meets
  // the heading. With a page from 0 to 800, paddings of 60 and 80 and a panel from 500 to 900,
  // below is 192 and room 428, so the page scrolls by 192. A panel down to 1400 needs 692 but gets
  // 428, which keeps its top in sight.
  const below = panel.bottom + margin - (bottom - Number.parseFloat(scrollPaddingBottom))
  const room = panel.top - margin - (top + Number.parseFloat(scrollPaddingTop))
  if (below > 0) scrollPage(page.scrollTop + Math.min(below, room))
}

function scrollPage(top: number): void {
  $('server-page').scrollTo({ top, behavior: reducesMotion() ? 'instant' : 'smooth' })
}
