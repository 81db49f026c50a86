/*
 * Puts the path of a file into a terminal's command line or into the composer of a session. The
 * terminal gets it through pastedPath, quoted where its shell needs that; the composer gets it as
 * it is. What cannot be done is thrown as an error with a text for the person.
 */
import { html } from 'lit-html'
import { writeText } from '../../conversation/composer/composer'
import { drawMenu } from '../../navigation/menu'
import { serverProfile } from '../../servers/profiles'
import { closeForGood, openPage } from '../../shell/frame/dialog'
import { $ } from '../../shell/frame/elements'
import { toast } from '../../shell/frame/notices'
import { activeServerProfile } from '../../shell/host'
import { store } from '../../shell/store'
import { selectSession } from '../../shell/sync/sessions'
import { sendInput } from '../sending'
import { connectedTerminal, plainTerminals, showTerminal } from '../terminals'
import { pastedPath } from './paths'

// A path goes where the person is writing. Nothing is run, and nothing sent.

export function quoteInTerminal(profileId: string, path: string): void {
  const item = connectedTerminal(profileId, plainTerminals())
  if (!item) throw new Error('请先打开该主机的普通 SSH 终端')
  showTerminal(item.id)
  // Windows paths go unquoted, even with spaces in them.
  sendInput(item, pastedPath(path, serverProfile(profileId)?.remoteSystem === 'windows'))
}

export function quoteInSession(profileId: string, path: string): void {
  // The sessions in the store are offered only for the active server, where the path means the
  // same file.
  if (profileId !== activeServerProfile) throw new Error('请先切换到此服务器的会话列表，再引用路径')
  const sessions = store.sessions.filter(session => session.status !== 'archived' && !session.parent_id)
  if (!sessions.length) throw new Error('此服务器还没有可引用的 Agent 会话')

  async function append(sid: string): Promise<void> {
    closeForGood()
    const opened = selectSession(sid) // its history may be long in coming: nobody has to wait for it
    // The selection is checked at once, without waiting: if another session is current, its draft
    // must not get the path.
    if (store.current?.id !== sid) return
    const input = $<HTMLTextAreaElement>('input')
    writeText(input.value ? `${input.value}\n${path}` : path)
    // Text set by code raises no input event, so those who listen for typing are told here.
    input.dispatchEvent(new Event('input', { bubbles: true }))
    toast('路径已加入输入框，尚未发送')
    // Waiting at the end still passes a failed opening on to the caller.
    await opened
  }

  drawMenu(
    openPage('ssh-file-sessions', '引用到 Agent 会话'),
    sessions.map(({ id, title }) => ({
      id: `ssh-file-session-${id}`,
      icon: 'message-square',
      text: title || id,
      choose: () => append(id),
    })),
    html`<p class="note">仅添加到输入框，不自动发送。</p>`,
  )
}
