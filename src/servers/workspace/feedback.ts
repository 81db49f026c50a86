/*
 * Tells the user how setup runs are going: the SSH host key that waits for a decision, and the
 * error, message, steps and progress of a run. Everything is drawn from the workspace state, which
 * the runs fill. The one button here hands the decision on the key to trustHost.
 */
import { html, nothing } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { whileBusy } from '../../shell/frame/busy'
import { icon } from '../../shell/frame/icons'
import { commandButton, reveal, scrollStop } from '../../shell/frame/parts'
import { hostKeyView } from '../host-key'
import { toolNames } from './labels'
import { trustHost } from './remote-setup'
import type { InstallStep, ServerWorkspace } from './state'

/**
 * A running step has no fixed caption, since stepView shows its elapsed time instead.
 */
const captions: Record<Exclude<InstallStep['status'], 'running'>, string> = {
  done: '已验证',
  error: '失败',
  remotePending: '等待任务结果',
  skipped: '未执行',
  unknown: '结果待确认',
}

export function trustView(state: ServerWorkspace) {
  // This is the whole reply that foldReply stored when the host asked for trust. A changed key
  // gets a title of its own, as it calls for more care than a first meeting.
  const { trust } = state
  if (!trust) return nothing
  const click = (event: Event) => whileBusy(event.currentTarget, () => trustHost(state))
  return html`<div class="setup-news" ${ref(reveal)}>${hostKeyView(trust, {
    title: trust.changed ? 'SSH 指纹已变化' : '确认 SSH 主机',
    end: commandButton({ id: 'setup-trust', text: '信任此主机', icon: 'shield-check', small: true, click }),
  })}</div>`
}

/** How the run goes, or how the last one went. A message comes and goes without moving the page. */
export function feedbackView(state: ServerWorkspace) {
  const { error, message, steps, busy, tab, deploymentProgress: progress } = state
  const stepViews = steps.map(step => stepView(step, state))
  // Built on each drawing but placed only if there is an error. As reveal is the same function
  // each time, ref calls it when the banner enters the page and not on every redraw.
  const failure = html`<div id="setup-error" class="banner bad setup-news" ${ref(reveal)}>
    ${icon('circle-alert')}<div tabindex=${scrollStop(error ?? '')}>${error}</div></div>`
  // The message's paragraph stays in place even when empty, and is hidden only if an error stands
  // without a message. Progress needs a busy run that belongs to the current tab; 41.6 reads 42%,
  // while the bar takes the exact value.
  return html`<div id="setup-feedback" role="status">
    ${error ? failure : nothing}
    <p id="setup-message" ?hidden=${Boolean(error) && !message}>${message}</p>
    ${steps.length ? html`<ul class="sheet line steps">${stepViews}</ul>` : nothing}
    ${
      busy && progress?.tab === tab
        ? html`<div class="sheet setup-progress">
            <span>${progress.label}</span><span class="note mono">${Math.round(progress.percent)}%</span>
            <progress max="100" value=${progress.percent} aria-label="连接服务部署进度"></progress>
          </div>`
        : nothing
    }
  </div>`
}

function stepView({ tool, status }: InstallStep, { started }: ServerWorkspace) {
  const step = (look: string, mark: unknown, caption: string) =>
    html`<li class=${look}>${mark}<b>${toolNames[tool]}</b><small>${caption}</small></li>`
  if (status === 'running') {
    // Counted when drawn, in whole seconds: a run begun 12,700 ms ago shows 12s, and moves on only
    // with the next drawing.
    return step('now', icon('loader-circle', 'spin'), `已用时 ${Math.floor((Date.now() - started) / 1_000)}s`)
  }
  if (status === 'done') return step('done', icon('circle-check'), captions.done)
  if (status === 'error') return step('failed', icon('circle-x', 'bad'), captions.error)
  // Steps that wait, were skipped or ended unclear share the muted dot and differ by caption
  // alone.
  return step('later', html`<i class="dot muted"></i>`, captions[status])
}
