/*
 * Drives the config pages for hooks, memory and approval rules against a practice host, and checks
 * what the person sees as well as what the host has stored. A test opens its page with
 * `openLinkedPage`, then arranges trouble before the tap that meets it: `fail` refuses a request,
 * `loseReply` lets a change happen without its answer, `hold` delays a reply until it is released.
 * `sent` then tells how often a change really went out, and `project` what came of it.
 */
import { assert, test } from 'vitest'
import {
  claudeHost,
  count,
  dialogClosed,
  fieldValue,
  isDisabled,
  openLinkedPage,
  sent,
} from '../../../practice/harness/config-pages'

test('a hook is added, edited and deleted, and no failure takes what was typed', async () => {
  const { host, project } = claudeHost()
  const app = await openLinkedPage(host, 'Hook 配置')
  await app.sees('47 个 Hook')
  // 47 hooks are announced but 40 are drawn, and no `pre` is there before a hook's details are
  // opened.
  assert.deepEqual([count(app, '.hook'), count(app, '.hook pre')], [40, 0])
  await app.choose('#hook-filter', 'PreToolUse')
  await app.sees('当前没有匹配的 Hook')

  host.fail('POST /sessions/s1/native-hooks', 502, 'CLI 没有应答')
  await app.tap('刷新 Hook 目录')
  await app.sees('CLI 没有应答')
  await app.choose('#hook-filter', '全部事件')
  host.fail('POST /sessions/s1/hook-read', 502, '读不出来')
  await app.tap('编辑 Hook')
  await app.sees('读不出来', '#form-error')
  // The failed refresh is still shown: neither the filter nor the second failure, which has its
  // own place at the form, has replaced it.
  await app.sees('CLI 没有应答')
  await app.choose('#hook-filter', 'PreToolUse')
  await app.tap('添加 Hook')
  // The editor starts without the list's failure, which would otherwise read as a fault of the new
  // hook.
  assert.notInclude(app.text('#modal'), 'CLI 没有应答')
  await app.type('#hook-json', '{')
  await app.tap('返回 Hook 列表')
  await app.tap('放弃修改')
  // Read once on opening, once by the failed refresh, and a third time on the return from the
  // editor.
  await host.received('POST /sessions/s1/native-hooks', 3)

  await app.tap('添加 Hook')
  await app.type('#hook-matcher', 'Bash')
  await app.type('#hook-json', '{"type": "command", "command": "audit"')
  await app.tap('保存 Hook')
  await app.sees('Hook JSON 格式无效，草稿已保留。')
  await app.tap('返回 Hook 列表')
  await app.tap('继续编辑')
  // Continues what the field still holds, so a draft lost on the way out would show here too. Zero
  // and null are the values that a check for mere truthiness would drop.
  const typed = `${fieldValue(app, '#hook-json')}, "timeout": 0, "shell": null}`
  await app.type('#hook-json', typed)
  host.loseReply('POST /sessions/s1/hook-edit')
  // With the reply lost and the catalog unreadable, the page can't learn whether the hook was
  // added. It has to keep the draft; the next save finds the hook there and sends no second `add`.
  host.fail('POST /sessions/s1/native-hooks', 502)
  await app.tap('保存 Hook')
  await app.sees('网络暂不可用', '#form-error')
  assert.deepEqual([fieldValue(app, '#hook-json'), fieldValue(app, '#hook-matcher')], [typed, 'Bash'])
  await app.tap('保存 Hook')
  await app.sees('已保存，原生目录已确认。')
  await app.sees('48 个 Hook') // and not one more
  await app.tap('配置详情')
  await app.sees('命令 · 超时 0s')

  // An event without matchers takes none along; the null in the person's own JSON goes back as it came.
  await app.tap('编辑 Hook')
  await app.choose('#hook-event', 'Stop')
  host.world.replyFlags.catalogConfirmed = false
  await app.tap('保存 Hook')
  await app.sees('当前会话的目录尚未确认更新')
  assert.deepInclude(project.hooks.list[0], { event: 'Stop', matcher: '', config: JSON.parse(typed) })

  await app.choose('#hook-filter', 'Stop')
  await app.tap('[title="删除 Hook"]')
  await app.sees('从 项目共享 删除此 Hook？')
  // This time the catalog can be read, so the lost reply is made up for without a second tap.
  host.loseReply('POST /sessions/s1/hook-edit')
  await app.tap('确认删除 Hook')
  await app.sees('47 个 Hook')
  // One request for each change, although two replies were lost and the addition took several
  // taps.
  assert.deepEqual(
    sent(host, 'hook-edit').map(({ op }) => op),
    ['add', 'replace', 'remove'],
  )
})

test('a turn that begins while a hook is written holds up its save, and only until it ends', async () => {
  const { host, project } = claudeHost()
  const app = await openLinkedPage(host, 'Hook 配置')
  await app.tap('添加 Hook')
  await app.type('#hook-json', '{"type": "command", "command": "audit"}')
  host.change('s1', { status: 'running' })
  // Waits until the page itself knows of the turn; a save tapped earlier could still go out.
  await app.waitFor(() => !app.find('#stop').hidden, 'the turn')
  await app.tap('保存 Hook')
  await app.sees('任务和审批结束后可编辑 Hook。')
  assert.isEmpty(sent(host, 'hook-edit'))

  host.change('s1', { status: 'completed' })
  // Nothing is typed again: the draft has outlived the refusal.
  await app.tap('保存 Hook')
  await app.sees('已保存，原生目录已确认。')
  assert.deepEqual(project.hooks.list[0]!.config, { type: 'command', command: 'audit' })
})

test('a policy locks the hooks and says so', async () => {
  const { host } = claudeHost('handbook')
  const app = await openLinkedPage(host, 'Hook 配置')
  await app.sees('仅允许受管 Hook；受管配置不在此列出。')
  await app.sees('2 个受管 Hook。')
  for (const title of ['添加 Hook', '编辑 Hook', '删除 Hook']) assert.isTrue(isDisabled(app, title), title)
})

test('a memory file is edited in the reader, and one that comes after a change of tab opens none', async () => {
  const { host, project } = claudeHost()
  const app = await openLinkedPage(host, '记忆与指令')
  const dream = '[aria-label="所有会话的自动整理记忆"]'
  const isOn = () => app.find<HTMLInputElement>(dream).checked
  // The file's reply is held while the tab changes. Were it still taken after the release, the
  // reader would replace the 40 entries counted below.
  const release = host.hold('POST /sessions/s1/memory-read')
  await app.tap('用户指令')
  await app.tap('#modal .segmented button:last-child')
  release()
  assert.equal(count(app, '.memory-file'), 40)

  // The same switch meets three outcomes: refused, it stays off; saved but not yet applied, it is
  // on; with its reply lost, it shows what the host turns out to hold.
  host.fail('POST /sessions/s1/memory-setting', 500, '写入失败')
  await app.tap(dream)
  await app.sees('写入失败')
  assert.isFalse(isOn())
  host.world.replyFlags.applied = false
  await app.tap(dream)
  await app.sees('设置已保存，但当前会话尚未确认生效')
  assert.isTrue(isOn())
  host.loseReply('POST /sessions/s1/memory-setting')
  await app.tap(dream)
  await app.waitFor(() => !isOn(), 'the switch to say what the host has')

  await app.tap('指令文件')
  await app.tap('本地指令')
  await app.tap('#reader-edit')
  await app.type('#reader-editor', '先问再改。')
  host.loseReply('POST /sessions/s1/memory-save')
  await app.tap('#reader-save')
  await app.sees('文件已保存，重新连接会话后加载新指令与记忆', '#toast')
  assert.equal(project.memory.files.find(({ id }) => id === 'local')?.content, '先问再改。')
  await app.tap('#reader-back')
  await app.tap('重新连接并加载记忆')
  await app.tap('确认重连')
  await app.sees('正在重连，指令与记忆将在启动时加载', '#toast')
  await dialogClosed(app)
})

test('rules are saved and reset under the revision that was read, and a refusal keeps the text', async () => {
  const { host, project } = claudeHost()
  const app = await openLinkedPage(host, '自动审批规则')
  await app.sees('另有 3 条旧版 deny 配置')
  host.fail('POST /sessions/s1/auto-rules', 502)
  await app.tap('重新读取规则')
  // The reply is still out while the brace is typed, so it must bring the new revision without
  // replacing the text.
  const release = host.hold('POST /sessions/s1/auto-rules', 1)
  await app.tap('重试') // as the app does by itself once the host answers again
  await app.type('#auto-rules', '{')
  release()
  await app.sees('你的编辑仍保留')
  for (const [text, complaint] of [
    ['{', '规则不是有效的 JSON，编辑内容已保留'],
    ['[ ]', '规则必须是 JSON 对象'],
  ] as const) {
    // The first text doesn't parse, the second parses but is an array. Its inner space would
    // vanish if the page wrote the JSON anew.
    await app.type('#auto-rules', text)
    await app.tap('保存自动审批规则')
    await app.sees(complaint)
    assert.equal(fieldValue(app, '#auto-rules'), text)
  }

  await app.type('#auto-rules', '{"allow":["读日志"]}')
  // A write from elsewhere moves the revision on, so the save under the old one is refused until
  // the rules are read again.
  Object.assign(project.autoRules, { config: { allow: ['别处写的'] }, revision: 99 })
  await app.tap('保存自动审批规则')
  await app.sees('已在别处改动')
  await app.tap('重新读取规则')
  await app.tap('服务器上现有的规则')
  await app.sees('别处写的', '#modal pre')
  host.loseReply('POST /sessions/s1/auto-rules-save')
  await app.tap('保存自动审批规则')
  await app.sees('已保存，重连会话后加载。')
  await app.tap('原生合并后的实际规则')
  await app.sees('读日志', '#modal pre')
  await app.tap('恢复原生默认')
  host.loseReply('POST /sessions/s1/auto-rules-reset')
  await app.tap('确认恢复原生默认')
  await app.waitFor(() => fieldValue(app, '#auto-rules') === '{}')
  await app.sees('已保存，重连会话后加载。')
  assert.notInclude(app.text('#modal'), '旧版 deny 配置')
})
