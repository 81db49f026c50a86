/*
 * Shows how much of the context window is used, the session's token total and, for Claude, the
 * breakdown, reported limits and links to settings and usage. The figures are drawn from
 * `store.usage`; a recount writes its answer there instead of handing it to the page. The page
 * therefore shows the last known figures at once and replaces them when the count or other news
 * arrives.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import { openPage } from '../../shell/frame/dialog'
import { pageLoad } from '../../shell/frame/loads'
import { commandButton, failureBanner, iconButton, note } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { route } from '../../shell/route'
import { hostNow, isClaude, store } from '../../shell/store'
import { saveHistory } from '../../shell/sync/history'
import { api } from '../../shell/transport'
import type { TokenUsage } from '../../shell/types'
import { listen } from '../news'
import { contextInfo } from './context-info'
import { nativeStateView } from './native-state'
import { showClaudeRuntimeSettings } from './runtime-settings'
import { showClaudeUsage } from './usage-panel'
import { figure, meter, precision, tokens } from './usage-parts'

/** How full the agent's context is. Claude Code is asked for its own count, except on the way back here. */
export function showContext(sid: string, { refresh = true } = {}): void {
  const page = openPage('context', '上下文窗口', { session: sid })
  const claude = isClaude()
  const counting = pageLoad(page.signal, () => refreshClaudeContext(sid), draw)
  // Coming back from a subpage opens this page afresh; without `refresh: false` each return would
  // ask for another count.
  const back = () => showContext(sid, { refresh: false })

  function countButton(text: string, label?: string) {
    // `precision` is shared from outside this page, so the choice outlasts it. Changing the flag
    // draws nothing by itself, hence the call to `draw`.
    const flip = () => {
      precision.exact = !precision.exact
      draw()
    }
    // An `aria-label` replaces the visible text for a screen reader, so with a label the number is
    // given as the description. Without one, `nothing` leaves both attributes off.
    return html`<button class="token-count mono" type="button" title="切换数字精度" aria-label=${label ?? nothing}
      aria-description=${label ? text : nothing} @click=${flip}>${text}</button>`
  }

  function fillView() {
    const { windowSize, used, percent } = contextInfo(store.usage)
    // Compared with null, since 0 is a real share. With 50_000 of 200_000 tokens used the view
    // says 25% and 75% left; without a window size there is just the note.
    if (percent === null) return note('尚未收到上下文窗口数据')
    return html`<div class="context-fill">
      <p><b class="mono">${percent}%</b>上下文已占用</p>
      ${meter('上下文已占用', percent)}
      <div class="figure">
        ${countButton(`${tokens(used)} / ${tokens(windowSize)}`)}<span class="note">剩余 ${100 - percent}%</span>
      </div>
    </div>`
  }

  const actionsView = () => html`
    <div class="context-actions">
      ${iconButton({
        id: 'configure-native-runtime',
        icon: 'settings-2',
        title: '运行时设置',
        click: () => showClaudeRuntimeSettings(sid, back),
      })}
      ${commandButton({
        id: 'show-native-usage',
        icon: 'chart-no-axes-combined',
        text: '用量与限额',
        click: () => showClaudeUsage(sid, back),
      })}
      ${iconButton({
        id: 'refresh-native-context',
        icon: 'refresh-cw',
        title: '刷新原生上下文统计',
        spinning: counting.loading,
        click: counting.reload,
      })}
    </div>
    ${failureBanner(counting.error, counting.reload, 'context-error')}`

  // `usage` may be null before anything was reported; the total and the breakdown both allow for
  // that.
  function draw(): void {
    const { usage } = store
    const total = countButton(tokens(usage?.total?.totalTokens), '会话累计 Token，切换数字精度')
    page.draw(html`
      ${fillView()}
      <div class="figures">
        ${figure('会话累计 Token', total)}
        ${claude ? listOf(usage?.breakdown).map(part => figure(part.name, tokens(part.tokens))) : nothing}
      </div>
      ${claude ? html`${actionsView()}${nativeStateView(usage, hostNow())}` : nothing}`)
  }

  listen('header', page.signal, draw)
  // The first draw uses what the store already has, so the page isn't blank while the count runs.
  draw()
  // The count is asked for only with Claude; a failure shows in the banner of `actionsView`.
  if (claude && refresh) void counting.reload()
}

/** The count holds for the session, also when the page has been closed meanwhile. */
async function refreshClaudeContext(sid: string): Promise<void> {
  // Kept to be compared by identity after the wait. If `store.usage` is another object by then,
  // its fields win and the count only fills in those it lacks. An answer for a session that is no
  // longer open is dropped.
  const before = store.usage
  const { tokenUsage } = await api<{ tokenUsage?: TokenUsage }>(route`/sessions/${sid}/context`, {})
  if (store.current?.id !== sid || !tokenUsage) return
  // What the agent has reported meanwhile is newer: a setting may have changed.
  store.usage = store.usage === before ? tokenUsage : { ...tokenUsage, ...store.usage }
  // Follows the change of `store.usage`, so that both the saved history and the quick tools get
  // the new count.
  saveHistory()
  hooks.renderQuickTools?.()
}
