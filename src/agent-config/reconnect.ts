import { closeForGood } from '../shell/frame/dialog'
import { toast } from '../shell/frame/notices'
import { commandButton, inlineConfirm } from '../shell/frame/parts'
import type { ConfigPage } from './config-page'

export const reconnectWarning = '重连会结束当前 CLI 进程，后台任务可能结束；聊天记录保留。'

/** The agent reads its configuration when it starts: a button restarts it, after a question. */
export function reconnectBlock(page: ConfigPage, text: string, afterwards: string) {
  let asking = false
  const ask = (open: boolean) => page.act(() => (asking = open))

  function reconnect(): Promise<void> {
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
      { title: '确认重连', icon: 'check', disabled, click: reconnect },
      { worded: true, harmless: true },
    )
  }

  return { view, underWay: () => asking && page.loading }
}
