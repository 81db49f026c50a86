/*
 * Asks the user to confirm, has the host dissolve the group, and then removes what this device
 * keeps of it. The list of groups is shown afterwards.
 */
import { html } from 'lit-html'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { toast } from '../../shell/frame/notices'
import { commandButton, note } from '../../shell/frame/parts'
import { eraseGroup } from '../forget'
import { dissolveGroup } from '../group-host'
import { showAgentGroups } from '../group-mode'

export function confirmDissolveGroup(gid: string, name: string, back: () => void): void {
  const page = openPage('group-dissolve', '解散群聊', { back })

  async function dissolve(): Promise<void> {
    // The host goes first: a rejection ends the function here, so drafts and marks stay on the
    // device while the group may still exist.
    await dissolveGroup(gid)
    eraseGroup(gid)
    toast('群聊已解散')
  }

  const click = (event: Event) => page.change(event, dissolve, showAgentGroups)
  page.draw(html`
    <div class="facts group-facts">
      <b>确定解散「${name.trim() || '此群聊'}」？</b>
      ${note('群消息、成员关系和公共资产将永久删除，尚未派发的群任务会取消，无法恢复。成员的独立会话和项目文件保留，已经开始的任务继续运行，但不能再向此群提交消息。')}
    </div>
    <div class="dialog-actions">
      ${commandButton({ text: '取消', click: closeModal })}
      ${commandButton({ text: '确认解散', icon: 'trash-2', danger: true, primary: true, click })}
    </div>`)
}
