/*
 * Drives the preview of a thread against a practice host, from opening the list to the requests
 * that the host has received. The first test follows reading: where the view stands, what starts a
 * request and which messages remain. The other two follow taking a thread over, once with the
 * Codex desktop app holding it and once for Claude Code. Their steps build on each other, since a
 * tick, a refusal or a spent consent changes which buttons work next.
 */
import { assert, test } from 'vitest'
import { type HostThread, madeUpThread } from '../../../practice/connector/threads/threads'
import { moduleOf } from '../../../practice/harness/modules'
import { bodiesOf, requestsOf, textsOf } from '../../../practice/harness/navigation-steps'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'
import type * as Pages from '../pages'

/**
 * Goes through the list of native sessions and taps the row, so that the preview gets its thread
 * the way a user hands it over.
 */
async function openPreview(fields: Partial<HostThread>) {
  const thread = madeUpThread('t1', fields)
  const host = startHost({ sessions: [{ id: 's1' }], threads: [thread] })
  const app = await openApp(host, { session: 's1' })
  const { nativeCodexSessions } = await moduleOf<typeof Pages>(app, '/src/navigation/pages.ts')
  await nativeCodexSessions(thread.agent)
  await app.tap('.thread-row')
  const isDisabled = (id: string) => app.find<HTMLButtonElement>(id).disabled
  return { host, app, isDisabled }
}

test("the preview skips empty pages, and reads older ones only at the reader's gesture, in place", async () => {
  const said = Array.from({ length: 150 }, (_, index) => `第 ${index + 1} 句。`)
  const { host, app } = await openPreview({ messages: [...said, null, null] })
  const history = 'GET /native-codex/threads/t1/history'
  const body = app.find('#modal-body')
  // A scroll event is sent with a frame, so a request that the jump to the top started would show
  // up after these three.
  const frames = async () => {
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  }
  await app.sees('第 150 句。', '#native-history')
  assert.closeTo(body.scrollTop + body.clientHeight, body.scrollHeight, 1)
  body.scrollTop = 0
  await frames()
  // The opening has used three requests, with two null entries at the end of the history. A fourth
  // would mean that the scroll made by the script passed for a gesture.
  assert.lengthOf(requestsOf(host, history), 3)

  const first = app.find('#native-history .message')
  // Measured before the older page goes in above it: the same element must afterwards stand within
  // a pixel of this place.
  const { top } = first.getBoundingClientRect()
  body.dispatchEvent(new app.window.WheelEvent('wheel', { deltaY: -40 }))
  await app.sees('第 91 句。', '#native-history')
  assert.closeTo(first.getBoundingClientRect().top, top, 1)

  // The failed page leaves its cursor in place, so the retry continues with sentence 61 instead of
  // starting again at the end.
  host.fail(history, 503, '暂时读不到')
  await app.tap('更早记录')
  await app.tap('重试')
  for (const oldest of [61, 31]) {
    await app.sees(`第 ${oldest} 句。`, '#native-history')
    await app.tap('更早记录')
  }
  await app.sees('第 1 句。', '#native-history')
  // All 150 sentences have been read, but the list keeps 120. The newest 30 were dropped as the
  // reader went up, which leaves 1 to 120.
  assert.deepEqual(textsOf(app, '#native-history .bubble'), said.slice(0, 120))
})

test('the consent to close the desktop app is spent by one attempt, and a foreign folder needs its own', async () => {
  const { host, app, isDisabled } = await openPreview({ heldUntil: 'closed', outside: true })
  await app.sees('暂无聊天记录', '#native-history')
  await app.tap('接管选项')
  // Nothing is ticked yet, and the takeover needs its own tick besides whatever blocks the main
  // button.
  assert.isTrue(isDisabled('#native-takeover'))
  const closeDesktop = async () => {
    await app.tap('#native-desktop-preview')
    await app.sees('3 个相关进程', '#native-desktop-impact')
    assert.include(app.text('#native-desktop-impact'), '有效期 120 秒')
    assert.isTrue(isDisabled('#native-desktop-close'))
    await app.tap('#native-desktop-confirm')
    await app.tap('#native-desktop-close')
  }
  await closeDesktop()
  await app.sees('原会话目录不在允许的项目根目录内', '#native-open-status')
  // The refusal concerned the folder, yet the consent went with the attempt, and its button with
  // it.
  assert.isNull(app.document.querySelector('#native-desktop-close'))
  assert.isTrue(isDisabled('#native-open'))

  await app.tap('#native-directory-confirm')
  await app.tap('#native-takeover-confirm')
  await app.tap('#native-takeover')
  // Interrupting is not enough here, because this thread is held until the desktop app is closed.
  await app.sees('桌面端没有释放此会话', '#native-open-status')
  await closeDesktop()
  await app.sees('会话 t1', '#title')

  const plain = { takeover: true, archived: false, confirmed_cwd: '/srv/apps/t1' }
  const closing = (token: string) => ({ ...plain, desktop_close_token: token, desktop_close_confirmed: true })
  // Three attempts: the first with a consent but no word on the folder, the second a plain
  // takeover, the third with a fresh token. The folder's tick outlasts the second attempt, so the
  // third needs no new one.
  assert.deepEqual(bodiesOf(host, 'POST /native-codex/threads/t1/open'), [
    { ...closing('consent-1'), confirmed_cwd: '' },
    plain,
    closing('consent-2'),
  ])
})

test('a thread of Claude Code waits for the word that its program has been left, and is taken up once', async () => {
  const { host, app, isDisabled } = await openPreview({ agent: 'claude', messages: ['见[说明](README.md)'] })
  await app.tap('说明')
  await app.sees('相对路径需要当前项目目录', '#toast') // the open session's project has another file of that name
  assert.isTrue(isDisabled('#native-open'))
  await app.tap('#native-import-confirm')
  // The host makes the session but its answer is held back, which leaves time to go back to the
  // list while the opening is under way.
  const release = host.hold('POST /native-claude/threads/t1/open')
  await app.tap('继续会话')
  await app.sees('正在接入…', '#native-open')
  await app.waitFor(() => host.world.sessions.size === 2)
  await app.tap('#native-history-back')
  release()

  await app.sees('已接入', '.thread-row')
  assert.equal(app.find('#title').textContent, 's1') // nobody has waited for it
  await app.tap('.thread-row')
  await app.tap('打开会话')
  await app.sees('会话 t1', '#title')
  // One body in all: the later tap on the row finds the session that exists and asks for no second
  // one.
  assert.deepEqual(bodiesOf(host, 'POST /native-claude/threads/t1/open'), [
    { confirmed: true, confirmed_cwd: '' },
  ])
})
