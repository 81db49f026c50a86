import { writeComposer } from '../../conversation/composer/composer'
import { sendMessage } from '../../conversation/composer/send'
import { isWriting } from '../../conversation/messages/message-actions'
import { errorText } from '../../shell/errors'
import { toast } from '../../shell/frame/notices'
import { commandButton } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { isSending, store } from '../../shell/store'
import type { TimelineItem } from '../../shell/types'
import { requestMode } from '../collaboration-mode'

/** The sessions that are about to carry out a plan. */
const implementing = new Set<string>()

/** The button under a finished proposal. `leave` closes the page that shows it, right before the plan is sent. */
export function planAction({ completed, text = '' }: TimelineItem, leave?: () => void) {
  if (!completed || !text.trim()) return ''
  const { id: sid = '', status = '', manually_stopped: stopped } = store.current ?? {}
  const rests = ['idle', 'completed', 'interrupted'].includes(status) && !stopped
  return commandButton({
    text: '执行计划',
    icon: 'play',
    name: 'implement-plan',
    primary: true,
    disabled: !rests || isSending(),
    spinning: implementing.has(sid),
    click: () => implementPlan(text, leave),
  })
}

async function implementPlan(plan: string, leave?: () => void): Promise<void> {
  const sid = store.current?.id
  if (!sid || implementing.has(sid) || isSending() || keepsDraft()) return
  implementing.add(sid)
  drawActions()
  try {
    if (!(await requestMode(sid, 'default')) || keepsDraft()) return
    leave?.()
    writeComposer({ text: `请按以下已确认的计划实施：\n\n${plan}`, attachments: [], goalInput: false })
    await sendMessage()
  } catch (error) {
    toast(errorText(error))
  } finally {
    implementing.delete(sid)
    drawActions()
  }
}

/** The plan travels through the composer, and must not take the place of anything in it. */
function keepsDraft(): boolean {
  const writing = isWriting()
  if (writing) toast('请先处理输入框中的草稿')
  return writing
}

function drawActions(): void {
  hooks.renderMessages?.()
  hooks.renderHeader?.()
}
