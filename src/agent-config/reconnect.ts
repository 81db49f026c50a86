import { closeForGood } from '../shell/frame/dialog'
import { toast } from '../shell/frame/notices'
import { commandButton, inlineConfirm } from '../shell/frame/parts'
import type { ConfigPage } from './config-page'

export const reconnectWarning = '重连会结束当前 CLI 进程，后台任务可能结束；聊天记录保留。'

/** The agent reads its configuration when it starts. Gives the view of the button that restarts it, after a question. */
export function reconnectBlock(page: ConfigPage, text: string, afterwards: string): () => unknown {
  let asking = false
  const ask = (open: boolean) => page.act(() => (asking = open))
  const reconnect = () =>
    page.write(async () => {
      await page.ask('restart')
      closeForGood()
      toast(afterwards)
    })
  return () => {
    const disabled = page.loading || page.busy
    if (!asking) return commandButton({ text, icon: 'plug-zap', disabled, click: ask(true) })
    return inlineConfirm(
      reconnectWarning,
      { title: '取消', label: '取消重连', disabled: page.loading, click: ask(false) },
      { title: '确认重连', icon: 'check', disabled, click: reconnect },
      { worded: true, harmless: true },
    )
  }
}
