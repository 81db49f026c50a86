/*
 * Puts one group chat and two sessions on a practice host, then checks the order, the counters,
 * starring and opening through the drawn page.
 */
import { assert, test } from 'vitest'
import { gid, groupHost } from '../../practice/harness/group-steps'
import { textsOf } from '../../practice/harness/navigation-steps'
import { openApp } from '../../practice/open-app'

test('group chats stand among the sessions by their time, and are starred and opened like them', async () => {
  const now = Date.now() / 1_000
  const payload = { requestId: 1, questions: [{ id: 'q', question: '继续吗？' }] }
  const requests = [{ method: 'item/tool/requestUserInput', payload }]
  // The offsets of 3,600 seconds put s1 an hour ahead and s2 an hour behind, so the group has to
  // land between them.
  const sessions = [
    { id: 's1', updated: now + 3_600, requests },
    { id: 's2', updated: now - 3_600, status: 'running' as const },
  ]
  const app = await openApp(groupHost({ messages: ['早'] }, { sessions }).host)
  await app.sees('发布小组', '#recent-sessions')
  assert.deepEqual(textsOf(app, '#recent-sessions b'), ['s1', '发布小组', 's2'])
  assert.deepEqual([app.text('#active-count'), app.text('#attention-count')], ['1', '1'])
  assert.include(app.text('#recent-sessions'), '等待回答')

  await app.tap(`[data-id="group:${gid}"] + .end > .unread + .favorite`)
  await app.tap('#task-filters [data-filter=starred]')
  // Only the group was starred, so the filter leaves its row alone.
  assert.deepEqual(textsOf(app, '#recent-sessions small'), ['群聊 · 有未读回复'])
  await app.tap('发布小组')
  await app.sees('早', '#group-feed')
})
