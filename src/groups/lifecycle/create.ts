/*
 * Shows the page that makes a group and then goes on to its first member. On submit, `create`
 * checks the name and yields the new id, which `open` uses to show the group and the member
 * dialog. Without a paired host it offers pairing instead.
 */
import { html } from 'lit-html'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { commandButton, note } from '../../shell/frame/parts'
import { showSidebar } from '../../shell/frame/views'
import { hooks } from '../../shell/hooks'
import { activeServerProfile } from '../../shell/host'
import { store } from '../../shell/store'
import { makeOnce } from '../../shell/sync/repeatable'
import { createGroup } from '../group-host'
import { loadGroups, readGroups } from '../group-list'
import { addGroupMember } from '../members/members'
import { writingField } from '../page-parts'
import { groups } from '../state'
import type { GroupSummary } from '../types'

export function createAgentGroup(): void {
  showSidebar(false)
  if (!store.paired) {
    hooks.pairing?.()
    return
  }
  const page = openPage('group-create', '创建群聊')
  const server = store.serverProfiles.find(({ id }) => id === activeServerProfile)
  let name = ''
  // A create may succeed while its reply is lost. The helper therefore also gets a way to read the
  // list again, and a test by name that recognises the group it wanted.
  const make = makeOnce<string, Pick<GroupSummary, 'id' | 'name'>>(
    () => groups.rows,
    createGroup,
    readGroups,
    (made, wanted) => made.name === wanted,
  )

  async function create(): Promise<string> {
    if (!name.trim()) throw new Error('请输入群名称')
    // The list is loaded again after a failure too, since a failed reply doesn't prove that no
    // group was made. The id doesn't wait for that load.
    const { id } = await make(name.trim()).finally(() => void loadGroups())
    return id
  }

  async function open(gid: string): Promise<void> {
    await hooks.showAgentGroup?.(gid)
    // Another group or page may be in front by now; the member dialog opens only over the group it
    // belongs to.
    if (groups.chat?.gid === gid) addGroupMember(gid)
  }

  page.draw(html`<form novalidate @submit=${(event: Event) => page.change(event, create, open)}>
    ${note(`群所在服务器：${server?.name || server?.host || '当前服务器'}`)}
    ${writingField({
      id: 'group-name',
      label: '群名称',
      value: '',
      maxLength: 100,
      placeholder: '例如：产品研究组',
      change: text => (name = text),
    })}
    ${note('创建后可添加这台服务器的已有会话，或新建带角色的成员会话。')}
    <div class="dialog-actions">
      ${commandButton({ text: '取消', click: closeModal })}
      ${commandButton({ text: '创建并添加成员', primary: true })}
    </div>
  </form>`)
}
