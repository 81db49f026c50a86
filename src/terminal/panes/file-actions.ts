/*
 * Offers what can be done with one row of a file pane, and asks for the name of a new or renamed
 * entry. Each dialog takes the host and the paths when it opens and keeps them, so a change goes
 * where its question said even if the panes have moved on. Changes run through mutate, which also
 * reloads the panes; reading a file goes straight through request.
 */
import { html } from 'lit-html'
import { drawMenu, type MenuEntry } from '../../navigation/menu'
import type { SshFileRow } from '../../shell/bridge'
import { errorText } from '../../shell/errors'
import { closeForGood, openPage } from '../../shell/frame/dialog'
import { textField } from '../../shell/frame/fields'
import { toast } from '../../shell/frame/notices'
import { commandButton } from '../../shell/frame/parts'
import { copyText } from '../../shell/text'
import { mutate, panes, request, type SshFilePane, workspace } from './file-panes'
import { isEntryName, join } from './paths'
import { quoteInSession, quoteInTerminal } from './quoting'

export function showRowMenu(pane: SshFilePane, row: SshFileRow): void {
  const { host, dual } = workspace
  const path = join(pane.path, row.name)
  // The same name in the folder of the other pane: with "/home/a" here and "/home/b" there,
  // "x.txt" gives "/home/b/x.txt". It is worked out with one pane too, but copying and moving are
  // then hidden.
  const target = join(panes[pane === panes[0] ? 1 : 0].path, row.name)
  // Of a link to a folder only the link goes.
  const whole = row.directory && !row.link
  const page = openPage('ssh-file-menu', row.name)

  async function preview(): Promise<void> {
    const { text } = await page.reply(request(host, { action: 'read', path }))
    openPage('ssh-file-text', row.name).draw(html`<pre class="ssh-file-text" tabindex="0">${text}</pre>`)
  }

  // Puts the question on a page of its own, and sends nothing until the answer is tapped.
  function confirm(action: 'delete' | 'copy' | 'rename', question: string, answer: string): void {
    const click = () => {
      closeForGood()
      toast('正在执行文件操作…')
      // The dialogs are closed by now, so a failure can only be told in a toast.
      mutate(host, { action, path, target }).catch(error => toast(errorText(error)))
    }
    openPage('ssh-file-confirm', '确认文件操作').draw(html`
      <p class="ssh-file-path">${question}</p>
      <div class="dialog-actions">
        ${commandButton({ text: '取消', click: closeForGood })}
        ${commandButton({ text: answer, primary: true, danger: action === 'delete', click })}
      </div>`)
  }

  // The question names the contents only where they go too: a link to a folder is asked about like
  // a file.
  const remove = () =>
    confirm('delete', `删除 ${path}${whole ? ' 及其中全部内容' : ''}？此操作不可撤销。`, '确认删除')
  const copy = () => confirm('copy', `${path} → ${target}`, '确认复制')
  // Moving is a rename whose target lies in the other pane's folder.
  const move = () => confirm('rename', `${path} → ${target}`, '确认移动')
  const toTerminal = () => quoteInTerminal(host, path)
  const toSession = () => quoteInSession(host, path)
  const entries: MenuEntry[] = [
    {
      id: 'preview',
      icon: 'file-text',
      text: '文本预览',
      busyText: '文本预览',
      hidden: row.directory,
      choose: preview,
    },
    { id: 'path', icon: 'copy', text: '复制路径', choose: () => copyText(path, '已复制路径') },
    { id: 'terminal', icon: 'terminal', text: '引用到终端', choose: toTerminal },
    { id: 'session', icon: 'message-square', text: '引用到 Agent 会话', choose: toSession },
    { id: 'rename', icon: 'pencil', text: '重命名', choose: () => askName(pane, row) },
    {
      id: 'delete',
      icon: 'trash-2',
      text: whole ? '删除目录及内容' : '删除文件',
      danger: true,
      choose: remove,
    },
    { id: 'copy', icon: 'file-plus', text: '复制到另一栏', hidden: !dual, choose: copy },
    { id: 'move', icon: 'move-horizontal', text: '移动到另一栏', hidden: !dual, choose: move },
  ]
  // The prefix turns "delete" into "ssh-file-delete", which keeps these ids apart from those of
  // other menus.
  drawMenu(
    page,
    entries.map(entry => ({ ...entry, id: `ssh-file-${entry.id}` })),
    html`<p class="ssh-file-path">${path}</p>`,
  )
}

/** For a new folder, or for a row that is to be renamed. */
export function askName({ path: directory }: SshFilePane, row?: SshFileRow): void {
  const { host } = workspace
  const page = openPage('ssh-file-name', row ? '重命名' : '新建目录')
  let name = row?.name ?? ''

  function submit(event: Event): void {
    // Without this the browser would submit the form itself and leave the page.
    event.preventDefault()
    const target = join(directory, name)
    // A rename stays in its folder, since isEntryName refuses the slashes that would lead out of
    // it.
    const change = row
      ? ({ action: 'rename', path: join(directory, row.name), target } as const)
      : ({ action: 'mkdir', path: target } as const)
    // A refused name sends nothing and leaves the dialog open, so that it can be corrected.
    if (!isEntryName(name)) toast('请输入有效名称')
    else void page.change(event, () => mutate(host, change), closeForGood)
  }

  page.draw(html`<form @submit=${submit}>
    ${textField({ id: 'ssh-file-name', label: '名称', value: name, change: text => (name = text) })}
    <div class="dialog-actions">${commandButton({ text: '确认', primary: true })}</div>
  </form>`)
  // The field exists only once the page has been drawn.
  page.part('ssh-file-name').focus()
}
