/*
 * Tests the prompt library from damaged storage up to the text in a composer. The first test
 * changes the stored list behind an open editor, makes a write fail, and uses a prompt in a
 * session and in a group; the second starts with no project at all and carries a prompt through
 * both creation steps.
 */
import { assert, test } from 'vitest'
import { draftText, gid, groupHost } from '../../practice/harness/group-steps'
import { dialogClosed, textsOf } from '../../practice/harness/navigation-steps'
import { startHost } from '../../practice/host'
import { openApp } from '../../practice/open-app'

test('prompts are not lost to another tab or a full device, and join what is being written', async () => {
  const { host } = groupHost()
  // The stored value isn't an array, so the three default prompts are shown.
  const app = await openApp(host, { session: 's1', width: 1280, stored: { prompts: { damaged: true } } })
  const titles = () => textsOf(app, '.saved-prompt b')
  await app.type('#input', '先看这个')
  await app.tap('#chat-prompts')
  await app.sees('3 条指令', '#modal')
  await app.tap('#prompt-new')
  await app.type('#prompt-title', '总结')
  await app.type('#prompt-text', ' ')
  await app.tap('#prompt-save')
  await app.sees('请填写名称和内容', '#form-error')

  await app.type('#prompt-text', ' 总结一下 ')
  const { prototype } = app.window.Storage
  const { setItem } = prototype
  // The write throws as on a full device; the editor must stay open for another try.
  prototype.setItem = () => assert.fail('full')
  await app.tap('#prompt-save')
  await app.sees('未能保存，请检查本机存储空间', '#form-error')
  prototype.setItem = setItem
  // Another tab's list replaces the defaults. Two of its three entries are damaged, so one plus
  // the new prompt makes the 2 below.
  localStorage.setItem(
    'prompts',
    JSON.stringify([{ id: 'x', title: '别处的', text: '内容' }, { id: 'y' }, null]),
  )
  await app.tap('#prompt-save')
  await app.sees('2 条指令', '#modal')
  assert.deepEqual(titles(), ['别处的', '总结'])

  await app.tap('.saved-prompt .icon')
  const [first, ...others] = JSON.parse(localStorage.getItem('prompts')!)
  // The text changes in storage while the title is edited here. Saving must keep the foreign text.
  localStorage.setItem('prompts', JSON.stringify([{ ...first, text: '别处改的内容' }, ...others]))
  await app.type('#prompt-title', '这里的')
  await app.tap('#prompt-save')
  assert.deepEqual(JSON.parse(localStorage.getItem('prompts')!)[0].text, '别处改的内容')

  await app.tap('.saved-prompt .icon')
  await app.tap('#prompt-delete')
  await app.tap('.saved-prompt .row-button')
  await dialogClosed(app)
  // The prompt follows the earlier draft after a blank line, without the spaces typed around it.
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '先看这个\n\n总结一下')
  assert.equal(app.document.activeElement?.id, 'input')

  await app.window.openSession(`group-${gid}`)
  await app.tap('#group-prompts')
  await app.tap('.saved-prompt .row-button')
  assert.equal(draftText(app), '总结一下')
  // The group took the prompt, so the session's composer must not have received it a second time.
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '先看这个\n\n总结一下')
})

test('on an empty server a prompt travels through a new project and a new session into the composer', async () => {
  const host = startHost({ sessions: [] })
  host.world.projects = []
  const app = await openApp(host)
  await app.tap('#home-menu')
  await app.tap('快捷指令库')
  await app.tap('排查问题')
  await app.type('#project-name', 'demo')
  await app.type('#project-path', '/srv/apps')
  await app.tap('#create-project')
  await app.tap('#create-session')
  await app.waitFor(() => app.find<HTMLTextAreaElement>('#input').value.startsWith('先复现问题'))
})
