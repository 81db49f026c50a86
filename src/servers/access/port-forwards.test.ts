/*
 * Walks through the port forwarding page in one run, from adding a rule to deleting it, against a
 * native part whose replies can be lost, failed or held back. Each step builds on the rule and the
 * error that the steps before it left.
 */
import { assert, test } from 'vitest'
import { chooseFromMenu, openServers } from '../../../practice/harness/server-steps'

test('the refresh swallows no tap and wipes no error, and a switch shows what the native part reports', async () => {
  const { app, native } = await openServers()
  const input = (selector: string) => app.find<HTMLInputElement>(selector)
  // Waits for one call more than there have been so far, so it resolves with a list read that
  // begins after this point.
  const nextList = () =>
    native.received('portForward phone list', native.called('portForward phone list').length + 1)
  await chooseFromMenu(app, 'phone', '高级')
  await app.tap('端口转发')
  await app.tap('#forward-add')
  await app.type('#forward-name', '数据库')
  await app.type('#forward-remoteHost', '::1')
  await app.type('#forward-localPort', '15432')
  await app.tap('#forward-useRemotePort')
  await app.type('#forward-remotePort', '5432')
  assert.equal(input('#forward-localPort:disabled').value, '5432')
  await app.tap('#forward-useRemotePort')
  // The save's reply is lost and the list fails too, so the form cannot learn yet that the rule
  // exists. The second tap must still leave a single rule, which the count of cards checks below.
  native.loseReply('portForward phone save')
  native.fail('portForward phone list', '本机服务未连接')
  await app.tap('保存转发')
  await app.sees('请求超时', '#forward-editor-error')
  await app.tap('保存转发')
  await app.sees('127.0.0.1:15432 → [::1]:5432')

  const lastSaved = () => JSON.parse(native.called('portForward phone save').at(-1)![2] as string)
  for (const name of ['旧库', '库']) {
    await app.tap('编辑转发')
    const elsewhere = JSON.stringify({ ...lastSaved(), remotePort: 5_433, https: true })
    // Only in the second round does another window change the rule while its editor is open. Its
    // port 5433 and `https` must survive a save that changes just the name.
    if (name === '库') app.window.Native!.portForward!('another window', 'phone', 'save', elsewhere)
    await app.type('#forward-name', name)
    await app.tap('保存转发')
    await app.waitFor(() => app.text('.forward b') === name)
  }
  assert.include(lastSaved(), { name: '库', remotePort: 5_433, https: true })
  assert.lengthOf(app.document.querySelectorAll('.forward'), 1)
  const wasOn = input('.forward input').checked
  assert.isTrue(wasOn)
  const flip = `portForward phone ${wasOn ? 'stop' : 'start'}`
  // The list reply is held so that the tap falls in the middle of a refresh: the switch may be
  // sent only after the release.
  const release = native.hold('portForward phone list')
  await nextList()
  native.fail(flip, '暂时无法切换')
  await app.tap('.forward input')
  assert.isEmpty(native.called(flip))
  release()
  await app.sees('暂时无法切换', '#forward-error')
  assert.equal(input('.forward input').checked, wasOn)
  await nextList()

  await app.tap('删除转发')
  assert.equal(app.text('#forward-error'), '暂时无法切换')
  await app.tap('确认删除')
  await app.sees('暂无转发规则')
  assert.isFalse(app.find('#forward-error').checkVisibility())

  const bare = { id: 'f1', name: '旧规则', remotePort: 80, state: 'stopped' }
  // Built anew for each answer, so that 300,000 ms, which is 5 minutes, always remain whenever the
  // list is read.
  const brief = () => ({ id: 'f2', name: '临时', remotePort: 81, expiresAt: Date.now() + 300_000 })
  native.answers.portForward = () => ({ rules: [bare, brief()] })
  await app.sees('旧规则', '#forward-list')
  assert.include(app.text('#forward-list'), '剩余 5 分钟')
})
