/*
 * Drives the member dialogs in a browser against a practice host, and checks both what the page
 * shows and which requests arrive. Each test opens a group of its own, but the steps within a test
 * build on one another, so moving one changes what the later ones find. Replies are held back or
 * lost on purpose to show what a save, a tool load or an added member does when the answer comes
 * late or not at all.
 */
import { assert, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { groupPath, openGroup } from '../../../practice/harness/group-steps'

const member = `${groupPath}/members/s1`

test('the editor sends only what has changed, and settings wait while the member works', async () => {
  // s1 is running, so its settings can't take effect at once and have to wait.
  const sessions = [{ id: 's1', model: 'atlas-5', status: 'running' as const }, { id: 's2' }]
  const { app, host, group, bodies } = await openGroup({}, { sessions })
  await app.tap('#group-members')
  await app.sees('工作中', '.group-member')
  await app.tap('阿青的设置')
  group.members[0]!.role = '看日志' // another device gives it one
  await app.choose('#group-edit-color', '琥珀')
  await app.tap('#group-edit-save')
  await app.tap('阿青的设置')
  // The page was opened before the role was set elsewhere, so saving a color must not write the
  // old empty role over it.
  assert.include(group.members[0], { color: '#d18a39', role: '看日志' })
  assert.isEmpty(bodies(`POST ${member}/config`))

  await app.tap('权限')
  assert.include(app.text('#group-edit-sandbox + .select-trigger'), '项目写入')
  await app.choose('#group-edit-sandbox', '完全访问')
  await app.tap('#group-edit-save')
  await app.sees('设置已托管', '#toast')
  // The approval follows from the permission: full access turns it to "never". Model and effort
  // are absent, as they were not changed.
  assert.deepEqual(bodies(`POST ${member}/config`), [{ sandbox: 'danger-full-access', approval: 'never' }])

  host.session('s1').gateway = true
  await app.tap('阿青的设置')
  // This notice is about the permission saved above, which still waits because s1 is working.
  await app.sees('已保存，下一轮生效')
  await app.tap('模型')
  await app.choose('#group-edit-source', '沿用原生配置')
  await app.tap('#group-edit-save')
  await host.received('PUT /sessions/s1/model-gateway')
  // Leaving the supplier goes to the gateway address and not to the member's config, with exactly
  // these two keys.
  assert.hasAllKeys(bodies('PUT /sessions/s1/model-gateway')[0], ['model', 'nativeModel'])

  // A model that is typed is added first: whoever leaves meanwhile has saved all the same.
  await app.tap('阿青的设置')
  await app.tap('模型')
  await app.choose('#group-edit-source', '还没有模型')
  await app.type('#group-edit-custom-model', 'sprout-9')
  const source = host.world.gateway.suppliers.find(({ name }) => name === '还没有模型')
  const add = `POST /host/model-gateway/sources/${source!.id}/models`
  // Holding this reply keeps the save at its first step while the dialog is left.
  const release = host.hold(add)
  await app.tap('#group-edit-save')
  await host.received(add)
  await app.tap('#modal .dialog-actions button')
  release()
  // The second such request, after the one for the native choice, shows that the save ran to its
  // end without the dialog.
  await host.received('PUT /sessions/s1/model-gateway', 2)

  // What is typed during a save isn't saved, and whoever leaves is asked.
  await app.tap('阿青的设置')
  await app.type('#group-edit-role', '看')
  const answer = host.hold(`PATCH ${member}`)
  await app.tap('#group-edit-save')
  app.find('#group-edit-role').focus()
  // Typed while the save waits for its reply: "看" is being sent, and "ab" comes too late for it.
  await userEvent.keyboard('ab')
  answer()
  await app.sees('之后的更改需要再次保存', '#toast')
  // The first round leaves at once, the second after typing a letter and deleting it. Both must
  // ask, as "ab" is still unsaved.
  for (const keys of ['', 'c{Backspace}']) {
    await userEvent.keyboard(`${keys}{Escape}`)
    assert.isTrue(app.find<HTMLDialogElement>('#unsaved').open, keys)
    // This closes the question and keeps the editor open for the next round.
    await userEvent.keyboard('{Escape}')
  }
})

test('tools load once after a lost reply, a waiting job can be cancelled, and a member is removed', async () => {
  // Enough sessions to push the last one, "验收", off the first page of candidates.
  const others = Array.from({ length: 14 }, (_, at) => ({ id: `x${at}`, title: `其他 ${at}`, updated: 1 }))
  const { app, host, group, bodies } = await openGroup(
    {},
    {
      sessions: [
        { id: 's1', status: 'running' },
        { id: 's2' },
        ...others,
        { id: 'new', title: '验收', updated: 1 },
      ],
    },
  )
  await app.tap('#group-members')
  await app.tap('阿青的设置')
  await app.type('#group-edit-role', '看日志')
  await app.tap('操作')
  // Waits for the page's own first look at the job, so that it can't mix with the press below.
  await host.received(`GET ${member}/tools-load`)
  host.loseReply(`POST ${member}/tools-load`)
  await app.tap('#group-tools')
  await app.waitFor(() => app.text('#form-error'), 'the failure')
  await app.tap('#group-tools')
  await app.tap('取消等待加载')
  await app.sees('已取消加载群工具')
  const [first, second] = bodies(`POST ${member}/tools-load`)
  // Equal bodies mean the same request id, by which the host can tell that the second press asks
  // for the same job.
  assert.deepEqual(second, first)

  // With its turn ended, the session is free, and the job can go from waiting to loaded.
  host.endTurn('s1')
  await app.tap('#group-tools')
  await app.sees('群工具已加载')
  app.window.handleBack()
  await app.tap('继续编辑') // this has saved nothing of what was typed

  await app.tap('移出群聊')
  await app.sees('「阿青」', '#modal')
  await app.tap('确认移出')
  await app.sees('1 位成员', '#modal')
  assert.deepEqual(
    group.members.map(({ id }) => id),
    ['s2'],
  )

  await app.tap('添加成员')
  await app.type('#group-candidate-search', '验收')
  await app.waitFor(() => app.find('#group-candidate + .select-trigger').textContent?.includes('验收'))
  await app.type('#group-candidate-search', '')
  // The third read: one on opening, one for the search, and one for the emptied field. Loading
  // more makes the fourth.
  await host.received('GET /agent-group-candidates', 3)
  await app.tap('加载更多会话')
  await host.received('GET /agent-group-candidates', 4)
  await app.tap('#group-candidate + .select-trigger')
  await app.waitFor(() => app.text('#option-picker-list').includes('验收'), 'the further sessions')
  const taken = [...app.document.querySelectorAll<HTMLElement>('.option-choice')].find(({ textContent }) =>
    textContent?.includes('已在群中'),
  )
  // The session of s2 is still in the group, so its option is disabled and a click must leave the
  // list open.
  taken!.click()
  assert.isTrue(app.find<HTMLDialogElement>('#option-picker').open, 'a member can’t be taken again')
  await app.tap('#close-option-picker')
  await app.type('#group-candidate-search', '验收')
  await app.type('#group-member-name', '阿验')
  await app.waitFor(() => app.find('#group-candidate + .select-trigger').textContent?.includes('验收'))
  host.loseReply(`POST ${groupPath}/members`)
  await app.tap('#group-add-save')
  // The host has added the member although its reply is lost. Two members, not three, show that it
  // was recognised and not added again.
  await app.sees('2 位成员', '#modal')
  assert.equal(group.members[1]!.session_id, 'new')
})

test('a member’s session is read page by page from the group, which marks it read', async () => {
  // Sixty steps and one command make 61 items, more than the 40 that one page asks for.
  const steps = Array.from({ length: 60 }, (_, at) => ({ text: `第 ${at + 1} 步。` }))
  const items = [...steps, { type: 'commandExecution' as const, command: 'npm test' }]
  const { app, host } = await openGroup(
    { messages: ['好了'] },
    { sessions: [{ id: 's1', items }, { id: 's2' }] },
  )
  await app.tap('查看 阿青 的会话')
  await app.sees('第 60 步。', '#child-feed')
  await app.sees('npm test', '#child-feed .tool')
  assert.equal(localStorage.getItem('conversation-read:["legacy","s1"]'), String(host.session('s1').seq))

  // Rewrites the history while the first page is on display, so the older page fetched next no
  // longer fits it.
  host.rewind('s1', 's1-60')
  app.find('#child-feed').scrollTop = 0
  await app.sees('会话记录已更新', '#modal')
  await app.tap('回到最新消息')
  await app.waitFor(() => !app.text('#child-feed').includes('第 60 步。'))
  // After the reset, paging up works again and reaches the first step.
  app.find('#child-feed').scrollTop = 0
  await app.sees('第 1 步。', '#child-feed')
  await app.sees('已到最早消息', '#child-feed')
  await app.tap('返回群聊')
  await app.waitFor(() => !app.find<HTMLDialogElement>('#modal').open)
})
