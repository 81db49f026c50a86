/*
 * Drives the composer in a real page against a practice host whose replies can be held, lost or
 * made to fail. Each test opens a group, arranges the host's trouble before the tap that meets it,
 * and then compares the draft field, the feed and the requests received. The held request fixes
 * the order of events: what happens between hold and release happens while the page still waits.
 */
import { assert, test } from 'vitest'
import {
  draftText,
  gid,
  groupPath,
  openGroup,
  openTool,
  syncNow,
  willPick,
} from '../../../practice/harness/group-steps'

const send = `POST ${groupPath}/messages`

test('a message whose reply is lost reaches each member once, and leaves the field when the host lists it', async () => {
  const { app, host, group, bodies } = await openGroup()
  const attached = () => app.document.querySelectorAll('#group-attachments .remove-attachment').length
  assert.equal(app.text('#group-target + .select-trigger'), '@ 全体成员')
  // The width of 4 comes back at the end as the picture's natural width, which shows that the
  // image itself made the trip and not just its name.
  const canvas = new OffscreenCanvas(4, 4)
  canvas.getContext('2d')
  willPick(app, new File([await canvas.convertToBlob()], '截图.png', { type: 'image/png' }))
  await openTool(app, '#group-image')
  await app.waitFor(attached, 'the attachment')
  // With the group's reads held, the page cannot learn from the host that the message did arrive,
  // so the draft has to stay until the release.
  const release = host.hold(`GET ${groupPath}`)
  // One lost reply for each of the two submits below.
  host.loseReply(send)
  host.loseReply(send)
  await app.type('#group-text', '运行测试')
  await app.tap('#group-submit')
  await app.waitFor(() => app.text('#group-chat-error'), 'the failure')
  await app.tap('#group-submit')
  await host.received(send, 2)

  // The reads are still held here, so the text and the attachment can only come from what the
  // device kept.
  await app.reload()
  assert.deepEqual([draftText(app), attached()], ['运行测试', 1])
  release()
  await app.waitFor(() => !draftText(app) && !attached())

  assert.lengthOf(bodies(send), 2)
  assert.equal(group.messages[0]!.attachments[0]!.displayName, '截图.png')
  await app.tap('#group-feed .file-reference')
  await app.waitFor(() => app.find<HTMLImageElement>('#modal img').naturalWidth === 4, 'the picture')
  // Two requests went out, yet one queued text for each member shows that the repeat was
  // recognised as the same message.
  assert.deepEqual([host.queuedTexts('s1').length, host.queuedTexts('s2').length], [1, 1])
})

test('what is typed during a send stays, and a failed sync does not put the sent message in doubt', async () => {
  const { app, host, group } = await openGroup()
  // Without an end to the failures, the sent message has to be settled by the reply to the send
  // alone.
  host.fail(`GET ${groupPath}`, 503, '读取失败', Number.POSITIVE_INFINITY)
  const release = host.hold(send)
  await app.type('#group-text', '第一条')
  await app.tap('#group-submit')
  await app.sees('正在提交')
  await app.type('#group-text', '第二条')
  release()
  await app.sees('已托管', '#group-feed')
  await app.sees('读取失败', '#group-chat-error')
  assert.include(draftText(app), '第二条')

  await app.tap('#group-submit')
  // Two messages from the user show that the second text went out as a message of its own, not as
  // a repeat of the first.
  await app.waitFor(() => group.messages.filter(({ sender }) => sender === 'user').length === 2)
})

test('of two members with one name the picked one is meant; its row becomes the host’s in place', async () => {
  const members = [
    { id: 's1', name: '阿青' },
    { id: 's2', name: '阿青' },
  ]
  const { app, host, bodies } = await openGroup({ members })
  await app.tap('#group-text')
  await app.type('#group-text', '请 @阿')
  // The second label is the second member, s2. The sync before the choice is confirmed must
  // disturb neither the choice nor the focus.
  await app.tap('#group-mentions label + label')
  syncNow(app)
  assert.equal(app.document.activeElement?.id, 'group-text')
  await app.tap('确认选择')
  assert.equal(draftText(app), '请 @阿青 ')

  const release = host.hold(send)
  await app.tap('#group-submit')
  const bubble = await app.waitFor(() => app.find('.group-message.user .bubble'))
  release()
  await app.sees('阿青：', '.group-deliveries')
  // The element was taken while the send was held. Still being in the document, it was reused for
  // the host's row and not replaced.
  assert.isTrue(bubble.isConnected)
  assert.deepInclude(bodies(send)[0], { broadcast: false, targets: ['s2'] })
})

test('a large file becomes an asset, and its reference reaches the draft though the page was built anew', async () => {
  const { app, host, group } = await openGroup()
  const release = host.hold(`POST /sessions/group-${gid}/upload-file`)
  // This is 12 × 1,048,576 + 1 = 12,582,913 bytes, one more than 12 MiB.
  willPick(app, new File([new Uint8Array(12 * 2 ** 20 + 1)], '录屏.mov'))
  await app.type('#group-text', '看这个')
  await openTool(app, '#group-file')
  // Going to the members and back while the upload is held replaces the page that started it; the
  // reference must still find the draft.
  await app.tap('#group-members')
  await app.tap('#management-page-back')
  await app.waitFor(() => app.document.activeElement?.id === 'group-text', 'the focus in the draft')
  release()
  await app.waitFor(() => draftText(app).includes('公共资产'))
  assert.equal(
    draftText(app),
    `看这个\n公共资产：录屏.mov（资产 ID：${group.assets[0]!.id}，请通过群公共资产工具查看）`,
  )
})
