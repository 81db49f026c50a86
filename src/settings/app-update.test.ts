/*
 * Plays the update page from a failed reading through to the installation, and then the about page
 * in a browser and on the desktop. The practice host and native part stand behind the pages. A
 * function put into `native.direct` overrides an answer, and undefined brings the usual one back;
 * `native.fail` prepares a refusal before the tap that meets it.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../practice/host'
import { practiceNative } from '../../practice/native'
import { openApp } from '../../practice/open-app'

test('an update is found, paused, left, taken up again and installed, and says what fails on the way', async () => {
  const host = startHost({ sessions: [] })
  const native = practiceNative(host)
  const app = await openApp(host, { native })
  const { showAppUpdate } = app.window
  // This isn't JSON, so the parsing throws and the page has to say so.
  native.direct.appUpdateState = () => '<html>'
  await showAppUpdate()
  assert.include(app.text('#update-error'), '读取更新状态失败：')
  native.direct.appUpdateState = undefined
  // Nothing is tapped here: the page's own repetition has to clear the error.
  await app.waitFor(() => app.find('#update-error').hidden, 'the next good reading')

  native.fail('appUpdate check', '网络暂不可用')
  await app.choose('#update-channel', 'GitHub')
  await app.tap('检查更新')
  await app.sees('网络暂不可用', '#update-error')
  assert.deepEqual(native.called('appUpdate check'), [['check', 'github']])
  await app.choose('#update-channel', 'Vantle')
  // Waits for one more reading after the change of channel. Neither of them may wipe the error of
  // the failed command; only the next command does.
  await native.received('appUpdateState', native.called('appUpdateState').length + 1)
  assert.equal(app.text('#update-error'), '网络暂不可用')
  await app.tap('检查更新')
  await app.sees('Vantle Agent 0.2.0')
  assert.isTrue(app.find('#update-error').hidden)

  await app.tap('下载更新')
  native.direct.appUpdateState = () => ({ status: 'queued', channel: 'server' }) // however slow the touch is
  await native.received('appUpdateState', native.called('appUpdateState').length + 1) // its button moves once more
  await app.tap('暂停下载')
  native.direct.appUpdateState = undefined
  // The reopened page remembers nothing of the first one, so its offer to continue has to come
  // from the native state.
  await app.tap('#management-page-back')
  await showAppUpdate()
  await app.tap('继续下载')
  await app.tap('安装更新')
  await app.sees('练习：手机会请系统安装')
})

test('"about" tells the version of each host, and says that an address is copied only if it is', async () => {
  const host = startHost({ sessions: [] })
  const browser = await openApp(host)
  // Both ways of copying are made to fail, the clipboard and the older command.
  browser.window.navigator.clipboard.writeText = () => Promise.reject(new Error('denied'))
  browser.document.execCommand = () => false
  await browser.tap('#home-menu')
  await browser.tap('#tool-about')
  await browser.tap('复制下载地址')
  await browser.sees('复制失败', '#toast')
  assert.equal(browser.text('#about-version'), '网页版 · Tessaly')
  assert.notInclude(browser.text('#modal'), '应用更新')
  browser.close()

  // The second process has no type, which tries the fallback name.
  const desktop = {
    pid: 7,
    processes: [{ type: 'gpu', pid: 8 }, { pid: 9 }],
    executable: '/a',
    logFile: '/b',
  }
  const appInfo = () => ({ version: '1.2', versionCode: 34, desktop })
  const native = practiceNative(host, { desktop: true, direct: { appInfo } })
  const app = await openApp(host, { native })
  // The refusal keeps the app open, so the dialog can still be read below.
  native.fail('quitDesktop', '仍有任务在运行')
  await app.tap('#home-menu')
  assert.notInclude(app.text('#app-menu'), '权限')
  await app.tap('#tool-about')
  await app.tap('退出应用')
  await app.sees('仍有任务在运行', '#toast')
  assert.equal(app.text('#about-version'), '1.2 (34) · Tessaly')
  assert.include(app.text('#about-desktop'), 'gpu 8 · process 9')
})
