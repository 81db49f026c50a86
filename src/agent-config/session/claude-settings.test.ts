/*
 * Runs the Claude Code settings dialog in the practice app, mostly around bad timing: held
 * replies, a lost connection, changes from another device and a session that switches under an
 * open page. `host.hold` stops a reply until it is released, which lets a test act in the gap. The
 * final word is usually the body of the `config` request, because it shows what a save would
 * really change.
 */
import { assert, test } from 'vitest'
import { addSession } from '../../../practice/connector/world'
import { claudeHost, dialogClosed, fieldValue, sent } from '../../../practice/harness/config-pages'
import { openApp } from '../../../practice/open-app'

test('unsaved choices come back from every linked page, and survive a save on a dead line', async () => {
  const { host } = claudeHost()
  const app = await openApp(host, { session: 's1' })
  await app.tap('#quick-model')
  await app.sees('原生当前：cedar-4')
  assert.equal(app.text('#claude-permission + .select-trigger'), '默认审批')
  await app.choose('#claude-model', '手动填写模型')
  // The spaces stay in the field and are trimmed only in the request, as the two checks below
  // show.
  await app.type('#claude-model-name', ' my-model ')
  await app.choose('#claude-effort', 'max')
  await app.choose('#claude-permission', 'Bypass')
  await app.choose('#claude-style', '简洁')
  await app.choose('#claude-mode', '计划')

  host.hold('POST /sessions/s1/models') // a slow connection: the page comes back before its catalogue
  for (const link of [
    '原生状态与权限',
    '自动审批规则',
    '记忆与指令',
    '工作区改动',
    '导出会话',
    'Hook 配置',
  ]) {
    await app.tap(link)
    await app.tap('返回会话设置')
  }
  for (const step of ['插件管理', '从已配置市场安装', '管理插件市场', '返回安装插件', '返回插件列表'])
    await app.tap(step)
  for (const step of ['配置、更新或卸载插件', '配置', '返回插件管理', '返回插件列表', '返回会话设置'])
    await app.tap(step)

  // The failed save must leave the draft as it was, so that the same tap works once the line is
  // back.
  host.offline = true
  await app.tap('保存')
  await app.sees('网络暂不可用', '#form-error')
  assert.equal(fieldValue(app, '#claude-model-name'), ' my-model ')
  host.offline = false
  await app.tap('保存')
  await app.sees('设置已应用，下次任务生效', '#toast')
  // The `models` reply is still held here, yet the style and the suggestions are sent: they rest
  // on the catalogue that the linked pages handed back.
  assert.deepEqual(sent(host, 'config'), [
    {
      model: 'my-model',
      effort: 'max',
      permission_mode: 'bypassPermissions',
      mode: 'plan',
      prompt_suggestions: false,
      output_style: '简洁',
    },
  ])
})

test('a save before the catalogue changes nothing that the host has not offered yet', async () => {
  const { host } = claudeHost('data-import', {
    claude_permission_mode: 'bypassPermissions',
    output_style: '旧风格',
  })
  const app = await openApp(host, { session: 's1' })
  const release = host.hold('POST /sessions/s1/models')
  await app.tap('#quick-model')
  await app.sees('Bypass：正在检查远端支持情况')
  await app.tap('保存')
  await dialogClosed(app)
  // No `output_style` and no `prompt_suggestions`, as no catalogue has offered them. The bypass
  // mode is kept, although its option is still disabled.
  assert.deepEqual(sent(host, 'config'), [
    { model: 'cedar-4', effort: '', permission_mode: 'bypassPermissions', mode: 'default' },
  ])

  // The catalogue arrives while a name is being typed: the field stays, though the list knows the name.
  await app.tap('#quick-model')
  await app.type('#claude-model-name', 'willow-4')
  // Accepted for now, since every level is allowed while the model is unknown to the form. The
  // catalogue then clears it.
  await app.choose('#claude-effort', 'high')
  app.find('#claude-model-name').focus()
  release()
  await app.sees('所选风格已不在原生目录中')
  assert.equal(app.document.activeElement?.id, 'claude-model-name')
  assert.equal(fieldValue(app, '#claude-effort'), '', 'this model has no efforts')
})

test('a change of prompt suggestions offers the reconnect that it needs', async () => {
  const { host } = claudeHost('handbook')
  const app = await openApp(host, { session: 's1' })
  await app.tap('#quick-model')
  await app.sees('管理策略不允许在这个项目里跳过审批')
  // Arrives while the dialog is open and untouched, so the form takes both values over and the
  // save below sends them, not the older ones.
  host.change('s1', { collaboration_mode: 'plan', claude_permission_mode: 'dontAsk' }) // another device does
  await app.tap('#claude-suggestions')
  await app.tap('保存')
  await app.sees('输入建议设置已保存', '#modal-title')
  assert.include(sent(host, 'config')[0], { mode: 'plan', permission_mode: 'dontAsk' })

  // The first attempt is refused, and the dialog has to stay open for a second.
  host.fail('POST /sessions/s1/restart', 409, '会话正忙')
  await app.tap('重新连接')
  await app.sees('会话正忙', '#form-error')
  await app.tap('重新连接')
  await app.sees('正在重新连接', '#toast')
})

test('a page ends with its session: nothing is written to the one that opens behind it', async () => {
  const { host } = claudeHost()
  const app = await openApp(host, { session: 's1' })
  // A notification names a session that is not listed yet: it opens when the lists have come.
  addSession(host.world, { id: 'new' })
  const releaseLists = host.hold('GET /sessions')
  const opened = app.window.openSession('new')
  await app.tap('#quick-model')
  await app.sees('原生当前')
  await app.tap('自动审批规则')
  await app.type('#auto-rules', '{"allow": ["一切"]}')
  // Held so that the save is still under way when the session changes.
  const releaseSave = host.hold('POST /sessions/s1/auto-rules-save')
  await app.tap('保存自动审批规则')
  await host.received('POST /sessions/s1/auto-rules-save')

  // The order matters: the new session opens and closes the page first, and only then does the old
  // save get its answer.
  releaseLists()
  await dialogClosed(app)
  releaseSave()
  await opened

  assert.lengthOf(sent(host, 'auto-rules'), 1, 'the read that follows a save is not made')
  assert.isEmpty(host.requests.filter(({ call }) => call.startsWith('POST /sessions/new/auto-rules')))
})
