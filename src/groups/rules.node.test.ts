/*
 * Checks the rules of groups with tables of cases, each pairing an input with the result it must
 * give. They cover what is unread, who receives a message, how deliveries and reminders are
 * worded, which colour a member gets, and how assets are dated and sized. A new rule is best added
 * as a row, since the loops below each table apply to it unchanged.
 */
import { assert, test } from 'vitest'
import { assetSize, groupAssetPeriod } from './assets/asset-labels'
import { recipientsOf } from './chat/recipients'
import { deliveryLabel, groupTaskWakeLabel, replyNote } from './labels'
import { groupRoleColor } from './roles'
import type { GroupDelivery, GroupReadLink, GroupWake } from './types'
import { hasUnread } from './unread'

test('a message is unread until it was seen in the group or in its sender’s session', () => {
  const link = (seq: number, event_seq?: number): GroupReadLink => ({ seq, session_id: 'A', event_seq })
  // The group is read up to 10 throughout, and `sessionMark` answers for whichever session is
  // asked. With latest 12 and a link (12, 40), mark 39 leaves the message unread and 40 covers it.
  // Link (9, 90) no longer counts, as 9 is within the group's mark. Latest 13 has no link of its
  // own, so no session mark can cover it, and neither can one cover a link without `event_seq`.
  const cases: [latest: number, links: GroupReadLink[], sessionMark: number, unread: boolean][] = [
    [10, [], 0, false],
    [11, [], 99, true],
    [12, [link(12, 40)], 39, true],
    [12, [link(12, 40)], 40, false],
    [12, [link(9, 90), link(12, 40)], 40, false],
    [13, [link(12, 40)], 99, true],
    [12, [link(11), link(12, 40)], 99, true],
  ]
  for (const [latest_seq, read_links, mark, unread] of cases) {
    assert.equal(
      hasUnread({ latest_seq, read_links }, 10, () => mark),
      unread,
      JSON.stringify([latest_seq, read_links, mark]),
    )
  }
})

test('a message goes to the chosen and the named, and to all only when nobody is named', () => {
  const members = [
    { id: 'a', name: '阿青' },
    { id: 'b', name: '阿青青' },
    { id: 'c', name: 'Bo' },
    { id: 'd', name: 'Bo' },
  ]
  const cases: [target: string | undefined, text: string, to: string, mentions?: Record<string, string>][] = [
    [undefined, '你好', 'all'],
    ['*', '@阿 @bo @阿青好', 'all'],
    ['*', '@阿青，看看', 'a'],
    ['*', '问问@阿青青', 'b'],
    ['*', '（@阿青）、@阿青青、@Bo_1 @Bo-2 一起看', 'a,b'],
    ['*', '@Bo 看看', 'c,d'],
    ['*', '@Bo 看看', 'd', { d: 'Bo' }],
    ['b', '@阿青 @阿青青', 'b,a'],
    ['', '@阿青', ''],
    ['gone', '你好', ''],
  ]
  for (const [target, text, to, mentions = {}] of cases) {
    // "all" and nobody both have empty targets and differ only in `broadcast`. Nobody needs its
    // own check, because splitting an empty string gives one empty entry, not an empty list.
    const expected = { broadcast: to === 'all', targets: to === 'all' || !to ? [] : to.split(',') }
    assert.deepEqual(recipientsOf({ target, text, mentions }, members), expected, `${target} ${text}`)
  }
})

test('a delivery says the pause first, then its reminder, then how the work goes', () => {
  const claim = (state: string) => ({ kind: 'inbox', state })
  // The pause hides a sent reminder on a queued delivery, but not a failed task. "constructor" is
  // a key that every plain object inherits, so it must still end in the fallback label.
  const cases: [Partial<GroupDelivery>, label: string, paused?: boolean][] = [
    [{ status: 'queued', wake: claim('sent') }, '派发已暂停 · 已保留', true],
    [{ status: 'queued', wake: claim('sent') }, '已提醒 · 待领取'],
    [{ task_status: 'failed', wake: claim('obsolete') }, '等待处理'],
    [{ task_status: 'failed' }, '执行失败', true],
    [{ status: 'failed' }, '待恢复'],
    [{ task_status: 'completed' }, '执行结束 · 未在群内回复'],
    [{ task_status: 'working', replied: true, wake: { state: 'sent' } }, '处理中 · 已回复'],
    [{ status: 'constructor' }, '状态待确认'],
  ]
  for (const [fields, label, paused] of cases) {
    const delivery = { message_id: 'm', member_id: 'a', status: 'sent', ...fields }
    assert.equal(deliveryLabel(delivery, paused) + replyNote(delivery), label)
  }
  const wakes: [GroupWake, string][] = [
    [{ ...claim('sent'), attention_notified: true }, '提醒已送达，尚未领取 · 已提醒用户'],
    [{ state: 'sent', reason: 'goal_held' }, '恢复提醒已送达，等待成员处理'],
    [{ state: 'pending', reason: 'settings_pending' }, '等待会话设置生效'],
    [{ state: 'pending' }, '等待安全恢复条件满足'],
  ]
  for (const [wake, label] of wakes) assert.equal(groupTaskWakeLabel(wake), label)
})

test('a member without a usable colour gets one from its id', () => {
  // "#12345" is a digit short, so the id decides: "a" has code 97, and 97 % 8 = 1 picks the second
  // colour. Reordering the palette would break these rows.
  const cases = [
    ['a', '#ABCDEF', '#ABCDEF'],
    ['a', '#12345', '#bd70d5'],
    ['member-1', 'red;top:0', '#749d3e'],
  ] as const
  for (const [id, color, shown] of cases) assert.equal(groupRoleColor({ id, color }), shown)
})

test('assets are dated by calendar days, and sized in whole KB', () => {
  const now = new Date(2026, 2, 31, 9)
  // Dates are built in local time, so the cases hold in any time zone. Minute -1 of day 31 is
  // 23:59 on the 30th: yesterday, though only hours ago. Day 25 is the last within seven days
  // counting today, and day 2 the last within thirty.
  const at = (day: number, minute = 0) => new Date(2026, 2, day, 0, minute).getTime() / 1_000
  const periods = [at(31), at(31, -1), at(25), at(24), at(2), at(1), undefined].map(time =>
    groupAssetPeriod(time, now),
  )
  assert.deepEqual(periods, ['今天', '昨天', '近 7 天', '近 30 天', '近 30 天', '2026 年 3 月', '时间未知'])
  // Part of a KB counts as a whole one: 1,025 bytes give 2 KB.
  assert.deepEqual([1_023, 1_024, 1_025, 2 ** 20].map(assetSize), ['1023 B', '1 KB', '2 KB', '1.0 MB'])
})
