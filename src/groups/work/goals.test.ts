/*
 * Takes a goal through the group pages from creation to acceptance. Tasks are dispatched first,
 * the goal is bound to one round of them, and that same goal is then paused, resumed, extended and
 * accepted. Each step goes through the page as a user would take it, while `group` gives the
 * host's side to compare with.
 */
import { assert, test } from 'vitest'
import { groupPath, openGroup, openTool, sendToGroup } from '../../../practice/harness/group-steps'

test('a goal is bound to a round once, takes a further requirement, and is accepted as it was seen', async () => {
  const { app, host, group } = await openGroup()
  // Counts over the whole group, not one round: 2 after the first message, and 4 once the other
  // round and the added requirement are finished too.
  const settled = (count: number) =>
    app.waitFor(() => group.tasks.filter(({ work }) => work === 'completed').length === count)
  await sendToGroup(app, '@阿青 做完转派')
  await settled(2)
  await sendToGroup(app, '@阿白 另一件事')
  await openTool(app, '#group-goals')
  await app.tap('新建目标')
  await app.type('#group-goal-title', '核对通过')
  await app.type('#group-goal-criteria', '两人看过')
  await app.tap('.card + .card [aria-pressed]')
  // The second tap repeats a creation whose reply was lost. The closing assertion of one goal
  // shows that the repeat made no duplicate.
  host.loseReply(`POST ${groupPath}/goals`)
  await app.tap('创建目标')
  await app.waitFor(() => app.text('#form-error'), 'the failure')
  await app.tap('创建目标')
  await app.sees('2 / 2 项任务已明确完成')
  assert.include(app.text('#modal'), '等待你验收')
  for (const [press, state] of [
    ['暂停本轮派发', 'paused'],
    ['恢复本轮派发', 'active'],
  ]) {
    await app.tap(press!)
    await app.tap('#group-goal-save')
    await app.waitFor(() => group.goals[0]!.state === state, state)
  }

  await app.tap('追加要求')
  await app.sees('追加到目标：核对通过')
  await sendToGroup(app, '@阿青 再补一句')
  await settled(4)
  await openTool(app, '#group-goals')
  await app.tap('查看目标')
  await app.tap('查看本轮任务')
  await app.sees('再补一句', '#modal')
  assert.include(app.text('#modal'), '任务完成 · 成员确认')
  assert.notInclude(app.text('#modal'), '另一件事')
  await app.tap('#management-page-back')

  await app.tap('验收目标')
  // Changes the goal behind the open form, so that accepting it with the older revision must be
  // refused.
  group.goals[0]!.revision++
  await app.type('#group-goal-resolution', '通过')
  await app.tap('#group-goal-save')
  await app.sees('目标已被修改', '#form-error')
  await app.tap('返回查看')
  await app.tap('放弃修改')
  await app.tap('验收目标')
  // A blank is not a resolution.
  await app.type('#group-goal-resolution', ' ')
  await app.tap('#group-goal-save')
  await app.sees('请填写验收结论', '#form-error')
  await app.type('#group-goal-resolution', '通过')
  await app.tap('#group-goal-save')
  await app.sees('已验收完成')
  assert.lengthOf(group.goals, 1)
})
