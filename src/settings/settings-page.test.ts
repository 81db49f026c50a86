import { assert, test } from 'vitest'
import { conversationKept, keepOnDevice, keysOnDevice } from '../../practice/device'
import { box, chooseCategory, openSettings } from '../../practice/harness/settings-steps'
import { startHost } from '../../practice/host'
import { practiceNative } from '../../practice/native'
import { type App, openApp } from '../../practice/open-app'
import { cacheSize } from './history-cache'

const categories = (app: App) =>
  [...app.document.querySelectorAll('.settings-list button')].map(button => button.textContent)

test('the look is changed at once, from sound values, and a new start comes back to it', async () => {
  const app = await openApp(startHost({ sessions: [] }), { stored: { chatSize: 0, theme: { a: 1 } } })
  const root = () => app.document.documentElement
  const style = (name: string) => root().style.getPropertyValue(name)
  assert.equal(style('--chat-font-size'), '14px')
  await app.tap('#home-settings')
  await app.sees('跟随系统', '#settings-content [aria-pressed=true]')
  assert.deepEqual(categories(app), ['外观', '通知与提醒', '会话', '系统权限', '本地存储'])

  await app.tap('深色')
  await app.tap('玫红')
  const { top } = app.find('#chat-font-size').getBoundingClientRect()
  await app.type('#chat-font-size', '28')
  assert.equal(app.find('#chat-font-size').getBoundingClientRect().top, top, 'it stays under the finger')
  await app.tap('#glass-transparency') // in its middle
  await app.tap('#reduce-motion')
  await app.reload()

  await app.sees('28px', '#appearance-settings')
  assert.include(app.text('#appearance-settings'), '50%')
  assert.include({ ...root().dataset }, { theme: 'dark', accent: 'rose', reduceMotion: 'true' })
  assert.deepEqual([style('--chat-font-size'), style('--glass-opacity')], ['28px', '0.5'])
})

test('the drawer takes the focus and gives it back, and a category is found again where it was left', async () => {
  const host = startHost({ sessions: [] })
  const app = await openApp(host, { native: practiceNative(host), height: 600 })
  const { handleBack } = app.window
  await openSettings(app, '通知与提示音')
  const page = app.find('#settings-page')
  assert.lengthOf(categories(app), 7)
  assert.isTrue(app.find('.settings-list').inert)

  await app.tap('#settings-menu')
  assert.equal(app.document.activeElement?.textContent, '通知与提醒')
  handleBack()
  assert.equal(app.document.activeElement?.id, 'settings-menu')
  assert.equal(app.find('#app').dataset.view, 'settings')

  await new Promise(resolve => {
    page.addEventListener('scroll', resolve)
    page.scrollTop = 300
  })
  await chooseCategory(app, '外观')
  assert.equal(page.scrollTop, 0)
  await chooseCategory(app, '通知与提醒')
  await app.tap('#nav-home')
  await app.tap('#home-settings')
  assert.deepEqual([app.text('#settings-title'), page.scrollTop], ['通知与提醒', 300])

  app.window.frameElement!.setAttribute('style', 'width:1000px;height:600px')
  await app.waitFor(() => !app.find('.settings-list').inert, 'the side column')
})

test('archived sessions and the times of messages are switched on for the chat', async () => {
  const items = [{ text: '好了', sentAt: 1_700_000_000 }]
  const host = startHost({
    sessions: [
      { id: 's1', items },
      { id: 's2', title: '旧的会话', status: 'archived' },
    ],
  })
  const app = await openApp(host, { session: 's1' })
  await openSettings(app, '会话偏好')
  await app.tap('默认显示消息时间')
  await openSettings(app, '会话偏好')
  assert.isTrue(box(app, 'show-message-time').checked)
  await app.tap('显示已归档会话')

  await app.tap('#nav-chat')
  await app.sees('2023/11/1', '.message-sent-time')
  await app.tap('#menu')
  await app.tap('未连接会话')
  await app.sees('旧的会话', '#projects')
})

test('clearing the cache takes the conversations of all servers, and leaves a message that is not yet sent', async () => {
  const host = startHost({ sessions: [{ id: 's1', items: [{ text: '好了' }] }] })
  const app = await openApp(host, { session: 's1' })
  await conversationKept(host, 's1')
  await keepOnDevice('server:b:conversation:group:g1', '字'.repeat(2 ** 20))
  await keepOnDevice('server:b:outbox:s9', [])
  host.offline = true
  await app.send('运行测试')

  await openSettings(app, '本地存储与缓存')
  await app.sees('约 3.0 MB', '#cache-size')
  const { prototype } = app.window.IDBObjectStore
  const remove = prototype.delete
  prototype.delete = function (key) {
    queueMicrotask(() => this.transaction.error ?? this.transaction.abort())
    prototype.delete = remove
    return remove.call(this, key)
  }
  await app.tap('清理历史缓存')
  await app.sees('清理历史缓存失败，请重试', '#toast')
  await app.tap('清理历史缓存')
  await app.sees('历史缓存已清理', '#toast')
  assert.notInclude(app.text('#cache-size'), 'MB')
  assert.includeMembers(await keysOnDevice(), ['navigation', 'outbox:s1', 'server:b:outbox:s9'])

  host.offline = false
  await app.reload()
  await app.waitFor(() => host.queuedTexts('s1').includes('运行测试'), 'the message')
})

test('a size is told in the unit that fits', () => {
  const sizes = [0, 1_023, 1_024, 2 ** 20].map(cacheSize)
  assert.deepEqual(sizes, ['0 B', '约 1023 B', '约 1.0 KB', '约 1.0 MB'])
})

test('lock, permissions and light mode show what the phone holds, also after it has refused', async () => {
  const host = startHost({ sessions: [] })
  const native = practiceNative(host)
  const app = await openApp(host, { native })
  native.fail('setLightMode', '无法切换')
  await app.tap('#home-menu')
  await app.tap('#light-mode-toggle')
  await app.sees('无法切换', '#toast')
  assert.isFalse(box(app, 'light-mode-toggle').checked)

  await app.tap('权限与后台运行')
  await app.sees('受系统限制')
  await app.tap('打开电池后台限制设置')
  await app.sees('不受限制')

  await chooseCategory(app, '安全')
  native.fail('setAppLock', '验证已取消')
  await app.tap('#app-lock')
  await app.sees('验证已取消', '#app-lock-error')
  assert.isFalse(box(app, 'app-lock').checked)
  await app.tap('#app-lock')
  await app.sees('解锁后允许截图')
  assert.isTrue(box(app, 'app-lock').checked)
  assert.isFalse(box(app, 'app-lock-screenshots').checked)
  assert.equal(app.text('#app-lock-error'), '')
})
