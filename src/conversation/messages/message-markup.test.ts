/*
 * Checks the pieces of a message without a host or an app. Functions that return data are compared
 * directly, while templates go through `shown`, which renders them into a loose element and
 * reduces them to one line of text. Most tests are tables of input and expected result, so a new
 * case is usually one more row.
 */
import { render } from 'lit-html'
import { assert, test } from 'vitest'
import type { OutboxState, TimelineItem } from '../../shell/types'
import { deliveryStatus } from '../queue/delivery-state'
import { conversationMessageHtml } from './message-markup'
import { groupTaskDisplay, textContent } from './message-text'
import { revealed } from './reply-stream'
import { toolHtml } from './tool-card'

/**
 * 32 hexadecimal digits, and the id below has 36 characters with its dashes: exactly the lengths
 * that `groupTaskDisplay` demands.
 */
const group = '0123456789abcdef'.repeat(2)
const message = '01234567-89ab-cdef-0123-456789abcdef'

test('a message from a group shows without the header that is meant for the agent', () => {
  const fields = { group_id: group, message_id: message, group: '发布小组', sender: '阿青' }
  // `JSON.stringify` leaves out a field that is `undefined`, so `sender: undefined` gives a header
  // without a sender, which must be refused.
  const current = (changes: object) =>
    `[Vantle Agent 群聊任务 v2]\n${JSON.stringify({ ...fields, ...changes })}\n群消息内容：\n请核对`
  // The name of the group has parentheses of its own. The pattern takes as much as it can and ends
  // the name only before the 32 digits, which gives `发布 (一)`.
  const old = `[Vantle Agent 群聊任务]\n群: 发布 (一) (${group})\n消息 ID: ${message}\n你的成员名: 小林\n群消息内容：\n请核对`
  const cases: [text: string, shown: ReturnType<typeof groupTaskDisplay>][] = [
    [current({}), { group: '发布小组', sender: '阿青', text: '请核对' }],
    [old, { group: '发布 (一)', sender: '', text: '请核对' }],
    [current({ sender: undefined }), null],
    [current({ group_id: group.toUpperCase() }), null],
    ['他说：\n群消息内容：\n请核对', null],
  ]
  for (const [text, shown] of cases) assert.deepEqual(groupTaskDisplay(text), shown, text)

  const item: TimelineItem = { id: 'm', type: 'userMessage', text: current({ sender: '你' }) }
  // With a `sharedAuthor` the header is not read at all, so the whole text stays visible below the
  // guest's name.
  const guests = { ...item, sharedAuthor: '访客' }
  assert.equal(shown(conversationMessageHtml(item, { readOnly: true })), '来自 发布小组 · 你 请核对')
  assert.include(
    shown(conversationMessageHtml(guests, { readOnly: true })),
    '访客 [Vantle Agent 群聊任务 v2]',
  )
})

test('a file that is named beside a message is not repeated in its text', () => {
  // The third part has exactly the wording that `textContent` builds from the mention, so it is
  // dropped, and no line break is left behind.
  const content: TimelineItem['content'] = [
    { type: 'text', text: '看看' },
    { type: 'mention', name: 'a.ts', path: '/srv/a.ts' },
    { type: 'text', text: 'Attached file: a.ts\nLocal path: /srv/a.ts' },
  ]
  assert.equal(textContent({ content }), '看看')
})

function shown(template: unknown): string {
  const place = document.createElement('div')
  render(template, place)
  // Line breaks and indents of the templates become single spaces. Parts without any space between
  // them run together, as in `ls退出 0a.ts`.
  return place.textContent!.replace(/\s+/g, ' ').trim()
}

test('a step says how it ended, and why it was not allowed', () => {
  const cases: [item: Partial<TimelineItem>, text: string][] = [
    [{ command: 'ls', exitCode: 0, aggregatedOutput: 'a.ts' }, 'ls退出 0a.ts'],
    [{ command: 'ls', status: 'failed' }, 'ls失败无输出'],
    [{ command: 'ls', completed: false }, 'ls执行中等待结果…'],
    [
      {
        command: 'ls',
        permissionDenial: { reasonCode: 'memory_paused', reason: '已暂停', message: '已暂停' },
      },
      'ls权限拒绝原生会话已暂停记忆访问 已暂停',
    ],
    // The title shows one line, and cuts it.
    [{ command: 'cat <<E\n$PATH\nE', exitCode: 0 }, 'cat <<E $PATH E退出 0cat <<E $PATH E无输出'],
    // What a terminal was told isn't shown, also when only half of it has arrived.
    [
      { command: 'ls', aggregatedOutput: '\x1b]0;标题\x07\x1b[1;32m✓\x1b(B\x1b[m 好\r\n共 2 项\x1b[3' },
      'ls完成✓ 好 共 2 项',
    ],
    [{ command: 'ls', aggregatedOutput: '⠙\x1b[1G\x1b[0K\r\n1%\r100%\r\n正在写入\r好' }, 'ls完成 100% 好'],
    [{ type: 'hookExecution', hookName: '检查', status: 'unknown' }, 'Hook · 检查结果未知未收到原生执行结果'],
    [{ type: 'subAgentActivity', agentsStates: { c1: undefined } }, '子代理 · 状态更新完成c1 ·'],
    [{ type: 'reasoning', summary: [] }, ''],
  ]
  for (const [item, text] of cases) {
    // The item is spread last, so that a case can override the defaults, as `completed: false`
    // does.
    assert.equal(shown(toolHtml({ id: 'i', type: 'commandExecution', completed: true, ...item })), text)
  }
})

test('an unsent message says what the user must know, and a sent one nothing', () => {
  const cases: [state: OutboxState, text: string][] = [
    ['sending', '发送中…'],
    ['queued', '已排队'],
    ['recovering', '消息可能还没发出去'],
    ['rejected', '提交被拒绝 · 点击处理'],
    ['sent', ''],
  ]
  for (const [state, text] of cases) {
    const body = { text: '你好', images: [] }
    const fields = { id: 'local-m', messageId: 'm', type: 'userMessage', optimistic: true } as const
    assert.equal(shown(deliveryStatus({ ...fields, state, body, content: [], historyRevision: 0 })), text)
  }
})

test('new text appears evenly until its deadline, and never with half an emoji', () => {
  // Nine characters and an emoji of two UTF-16 units make a length of 11.
  const text = '一二三四五六七八九😀'
  assert.equal(revealed({ text, shown: 0, deadline: 165 }, 0), 3)
  // The emoji takes the units 9 and 10. An end at 10 would cut it in half, so 11 is expected.
  assert.equal(revealed({ text, shown: 8, deadline: 66 }, 0), 11)
  // The deadline of 100 has passed at 200, so all that is left appears at once.
  assert.equal(revealed({ text, shown: 3, deadline: 100 }, 200), text.length)
})
