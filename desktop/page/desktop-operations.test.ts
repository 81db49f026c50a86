import { assert, expect, onTestFinished, test, vi } from 'vitest'
import { startHost } from '../../practice/host'
import { practiceNative } from '../../practice/native'
import { type App, openApp } from '../../practice/open-app'
import type { Calls, SshChannelInfo } from '../../src/shell/bridge'
import { keptOutput } from '../core/output'
import type { PageWindow } from './link'

/** Calls the bridge object as the app does, and takes the reply before the app would drop it. */
function call<Name extends keyof Calls>(app: App, name: Name, ...args: Parameters<Calls[Name]>) {
  const page = app.window as PageWindow
  const [id, before] = [crypto.randomUUID(), page.nativeReply]
  return new Promise<ReturnType<Calls[Name]>>((resolve, reject) => {
    page.nativeReply = (to, value, error) => {
      if (to !== id) before?.(to, value, error)
      else if (error) reject(new Error(error))
      else resolve(value as never)
    }
    Reflect.apply(page.Native![name]!, null, [id, ...args])
  })
}

async function openDesktop() {
  const host = startHost({ sessions: [{ id: 's1' }, { id: 's2', title: '另一个' }] })
  const native = practiceNative(host, { desktop: true })
  return { host, native, app: await openApp(host, { session: 's1', native }) }
}

test('picked files reach the draft, and one that the host refuses costs no other', async () => {
  const { host, native, app } = await openDesktop()
  host.fail('POST /sessions/s1/upload-file', 413, '文件太大')
  native.picks.push([new File(['1'], '大.txt'), new File(['22'], '小.txt')])
  await app.tap('#attach')
  await app.tap('#add-file')
  await app.sees('大.txt：文件太大', '#toast')
  assert.include(app.text('#attachments'), '小.txt')

  native.picks.push('unsaid')
  await app.tap('#attach')
  await app.tap('#add-file')
  await app.sees('正在选择附件…', '#upload-status')
  await app.waitFor(() => {
    app.find('#input').dispatchEvent(new Event('pointerdown'))
    return !app.find('#upload-status').checkVisibility()
  })

  native.picks.push([], [new File(['-----BEGIN PRIVATE KEY-----'], 'id')])
  await expect(call(app, 'sshKeyImport', '旧密钥', '')).rejects.toThrow('cancelled')
  assert.equal((await call(app, 'sshKeyImport', '旧密钥', '')).keys[0]?.name, '旧密钥')
})

test('saving takes the last part of a name and overwrites nothing', async () => {
  const { host, native, app } = await openDesktop()
  for (const folder of ['a', 'b']) host.world.disk.write(`/srv/apps/acme-web/${folder}/notes.md`, folder)
  assert.isTrue((await call(app, 'saveTextDocument', '../../notes.md', '导出')).saved)
  const reply = await call(app, 'downloadProjectFiles', 'phone', 'p1', '["a/notes.md","gone","b/notes.md"]')
  assert.deepEqual(reply, { count: 2, errors: ['gone：文件不存在'] })
  assert.deepEqual(await native.saved(), { 'notes.md': '导出', 'notes (1).md': 'a', 'notes (2).md': 'b' })
})

test('snapshot and reads of a terminal neither overlap nor leave anything out', async () => {
  const { native, app } = await openDesktop()
  let print = (_text: string) => {}
  const heights: number[] = []
  native.machine('phone').terminal.shell = async ({ output }) => {
    print = output
    return { write() {}, resize: (_columns, rows) => heights.push(rows), close() {} }
  }
  // The app's own terminals must not read it first.
  const bridge = () => native.attach(app.window)
  const { id } = (await call(app, 'sshConnect', 'phone', 80, 24)) as SshChannelInfo
  const [first, second] = [bridge(), bridge()]
  const read = (from = first) => JSON.parse(from.sshRead!(id)).data

  print('一')
  assert.equal(await app.waitFor(read), '一')
  print('二')
  assert.equal(JSON.parse(second.sshSnapshot!(id)).data, '一二')
  print('三')
  assert.equal(await app.waitFor(() => read(second)), '三')
  assert.equal(read(), '二三')

  // More than is kept: a full-screen program draws only what changes, and must begin anew. But not while its flood
  // goes on, however seldom somebody reads it.
  const reads: string[] = []
  const readFlood = () => {
    print(`\x1b[?1049h${'.'.repeat(3 * keptOutput)}`)
    return reads.push(read())
  }
  await expect.poll(readFlood, { interval: 600, timeout: 40_000 }).toBe(4)
  assert.isEmpty(heights)
  await app.waitFor(() => !read() && heights.length > 1)
  assert.deepEqual(heights, [23, 24])
})

test('an answer that comes while the tab is not looked at is a notification, which opens its session', async () => {
  const { host, native, app } = await openDesktop()
  app.document.hasFocus = () => false
  app.window.dispatchEvent(new Event('blur'))
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] }) // the core's, not the app's
  onTestFinished(() => void vi.useRealTimers())
  app.window.Native?.monitor?.(true)

  let seq = 0
  const notification = await app.waitFor(() => {
    host.change('s2', { completion_seq: ++seq })
    vi.advanceTimersByTime(8_000)
    return native.notifications[0]
  })
  assert.deepInclude(notification, { title: '任务已完成', body: '另一个 · 练习服务器' })
  notification.dispatchEvent(new Event('click'))
  await host.received('GET /sessions/s2/history')
})

test('a tone sounds long after the last press, and then leaves the sound to others', async () => {
  const { app } = await openDesktop()
  const sounds: { context: AudioContext; inPress: boolean }[] = []
  app.window.AudioContext = class extends app.window.AudioContext {
    constructor() {
      super()
      sounds.push({ context: this, inPress: window.event?.isTrusted === true })
    }
  }
  await app.tap('#attach')
  for (const _ of ['first', 'second']) {
    await call(app, 'notificationTone', 'classic', true)
    await app.waitFor(() => sounds[0]?.context.state === 'running')
    await app.waitFor(() => sounds[0]?.context.state === 'suspended')
  }
  assert.deepEqual(
    sounds.map(({ inPress }) => inPress),
    [true],
    'Safari plays no other',
  )
})
