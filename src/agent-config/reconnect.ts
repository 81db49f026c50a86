/*
 * Restarts the agent's session so that new settings take effect, with a warning shown before the
 * restart. One form is a block for other pages, which turns from a button into a question; the
 * other is a dialog of its own. Both close the page and show a toast once the restart is accepted.
 */
import { html } from 'lit-html'
import { closeForGood, leaveBy, openPage } from '../shell/frame/dialog'
import { toast } from '../shell/frame/notices'
import { commandButton, inlineConfirm } from '../shell/frame/parts'
import { askSession, type ConfigPage } from './config-page'
import { action } from './config-views'

const reconnectWarning = '重连会结束当前 CLI 进程，后台任务可能结束；聊天记录保留。'

/** The agent reads its configuration when it starts: a button restarts it, after a question. */
export function reconnectBlock(page: ConfigPage, text: string, afterwards: string) {
  let asking = false
  const ask = (open: boolean) => page.act(() => (asking = open))

  function reconnect(): Promise<void> {
    // The order matters: a failed restart throws before the page is closed, so the user stays on
    // it and no toast claims success.
    return page.write(async () => {
      await page.ask('restart')
      closeForGood()
      toast(afterwards)
    })
  }

  function view() {
    const disabled = page.loading || page.busy
    if (!asking) return commandButton({ text, icon: 'plug-zap', disabled, click: ask(true) })
    return inlineConfirm(
      reconnectWarning,
      { title: '取消', label: '取消重连', disabled: page.loading, click: ask(false) },
      { title: '确认重连', icon: 'check', ends: true, disabled, click: () => leaveBy(reconnect) },
      { worded: true, harmless: true },
    )
  }

  // Needs the open question as well as the loading, so an ordinary reading of the page doesn't
  // pass for a reconnect.
  return { view, underWay: () => asking && page.loading }
}

/** The agent reads whether to suggest prompts only when it starts. */
export function offerReconnect(sid: string): void {
  const page = openPage('claude-reconnect', '输入建议设置已保存', { session: sid })
  const done = () => {
    closeForGood()
    toast('正在重新连接')
  }
  const reconnect = (event: Event) => page.change(event, () => askSession(sid, 'restart'), done)
  page.draw(html`
    <p>重新连接会话后生效。${reconnectWarning}</p>
    <div class="dialog-actions">
      ${action('稍后重连', { icon: 'x', click: closeForGood })}
      ${action('重新连接', { icon: 'plug', primary: true, ends: true, click: reconnect })}
    </div>`)
}
