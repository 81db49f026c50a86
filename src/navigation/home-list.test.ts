import { assert, test } from 'vitest'
import { provideDoors } from '../../practice/harness/modules'
import { textsOf } from '../../practice/harness/navigation-steps'
import { startHost } from '../../practice/host'
import { openApp } from '../../practice/open-app'

test('group chats stand among the sessions by their time, and are starred and opened like them', async () => {
  const host = startHost({
    sessions: [
      { id: 'new', updated: 30 },
      { id: 'old', updated: 10 },
    ],
  })
  const app = await openApp(host)
  const group = { id: 'group:g1', groupId: 'g1', title: '发布小组', project_name: '群聊', updated: 20 }
  await provideDoors(app, {
    homeGroupSessions: () => [
      { ...group, status: 'idle', request_count: 0, groupUnread: true, groupLabel: '有未读回复' },
    ],
    showAgentGroup: gid => Promise.reject(new app.window.Error(`${gid} 已解散`)),
  })
  await app.tap('#task-filters [data-filter=all]')
  assert.deepEqual(textsOf(app, '#recent-sessions b'), ['new', '发布小组', 'old'])

  await app.tap('[data-id="group:g1"] + .end > .unread + .favorite')
  await app.tap('#task-filters [data-filter=starred]')
  assert.deepEqual(textsOf(app, '#recent-sessions small'), ['群聊 · 有未读回复'])
  await app.tap('发布小组')
  await app.sees('g1 已解散', '#toast')
})
