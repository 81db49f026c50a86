/*
 * Tests the settings page and the dissolving of a group through the app's own buttons, with a host
 * that ignores a change, refuses a request or loses its reply. What counts is the state on the
 * host and on the device afterwards, not only the words on the page.
 */
import { assert, expect, test } from 'vitest'
import {
  draftText,
  gid,
  groupPath,
  openGroup,
  openTool,
  sendToGroup,
} from '../../../practice/harness/group-steps'
import { cached } from '../../shell/sync/cache'

test('a save is a success only when the host reports what was sent', async () => {
  const { app, host, group } = await openGroup()
  await sendToGroup(app, '查一下')
  await openTool(app, '#group-settings')
  await app.sees('最近协作用量')
  // The open form still shows the old name. The save below must change the pause without bringing
  // that name back.
  group.settings.name = '夜班小组' // another device renames it
  await app.choose('#group-paused', '暂停派发')
  assert.isTrue(app.find('#group-max_depth').checkVisibility())
  host.fail(`PATCH ${groupPath}`, 200) // it answers, and changes nothing
  await app.tap('#group-settings-save')
  await app.sees('未确认保存成功', '#form-error')
  await app.tap('#group-settings-save')
  await app.sees('派发已暂停', '#group-chat-subtitle')
  assert.equal(group.settings.name, '夜班小组')

  await openTool(app, '#group-settings')
  await app.tap('新一轮继续')
  await app.waitFor(() =>
    draftText(app).startsWith(`继续群任务（原消息 ${group.messages[0]!.id}）：查一下\n`),
  )
  // The button stays disabled although the box has text: taking up a round sends nothing by
  // itself.
  assert.isTrue(app.find<HTMLButtonElement>('#group-submit').disabled)
})

test('a dissolved group leaves nothing on the device, also after a lost reply and with the dialog left', async () => {
  const { app, host } = await openGroup({ messages: ['早'] })
  const snapshot = () => cached(`conversation:group:legacy:${gid}`)
  await app.type('#group-text', '没写完')
  await openTool(app, '#group-settings')
  await app.sees('最近协作用量')
  await expect.poll(snapshot, { timeout: 40_000 }).toBeTruthy() // it is stored when the page rests
  await app.type('#group-name', '没有保存的名字')
  await app.tap('解散群聊')
  await app.sees('解散「发布小组」', '#modal')
  host.fail(`DELETE ${groupPath}`, 404, '没有这个接口') // the group is still there
  await app.tap('确认解散')
  await app.sees('没有这个接口', '#form-error')
  host.loseReply(`DELETE ${groupPath}`)
  await app.tap('确认解散')
  // Waits for both halves of a lost reply: the host has removed the group, and the user is shown a
  // failure.
  await app.waitFor(() => !host.world.groups.size && app.text('#form-error'), 'the failure')
  // The group is already gone from the host, so this attempt must count as success though nothing
  // is left to delete. It must also finish its work after the dialog has been closed.
  const release = host.hold(`DELETE ${groupPath}`)
  await app.tap('确认解散')
  await app.tap('#close-modal')
  release()
  await app.sees('群聊已解散', '#toast')

  assert.isNull(await snapshot())
  const stored = () => [localStorage, sessionStorage].flatMap(storage => Object.entries(storage).map(String))
  // Entries of the request diagnostics may go on naming the group and are left out.
  const kept = () => stored().filter(entry => entry.includes(gid) && !entry.startsWith('request-diagnostics'))
  await expect.poll(kept, { timeout: 40_000 }).toEqual([]) // the removal is noted until the database is done
  assert.notInclude(app.text('#group-list'), '发布小组')
})
