/*
 * Drives the notification section in a browser against a practice host, with or without a native
 * bridge. The tests share one idea: what the page shows must be what the bridge holds, also after
 * a change that was ignored, refused or made by another window. `openNotifications` brings each of
 * them to the section, and the calls recorded by the bridge show what was really sent.
 */
import { assert, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { box, openSettings } from '../../../practice/harness/settings-steps'
import { startHost } from '../../../practice/host'
import { type NativeOptions, practiceNative } from '../../../practice/native'
import { type App, openApp } from '../../../practice/open-app'

/**
 * Without options the app gets no bridge, as in a plain browser, because `options && native` is
 * undefined. An empty object is enough to hand the bridge over, as the phone tests do.
 */
async function openNotifications(options?: NativeOptions) {
  const host = startHost({ sessions: [] })
  const native = practiceNative(host, options)
  const app = await openApp(host, { native: options && native })
  await openSettings(app, '通知与提示音')
  return { app, native }
}

const optionBoxes = (app: App) => [
  ...app.document.querySelectorAll<HTMLInputElement>('input[id^="notification-"]'),
]

test('a browser shows the options of a phone without a use, and the desktop has its own', async () => {
  const { app: browser } = await openNotifications()
  // Six options shown everywhere plus five for phones. The desktop leaves out the five, hence the
  // 6 below.
  assert.lengthOf(optionBoxes(browser), 11)
  // Both sides of `!==` are booleans: the box must be checked exactly when its id lacks 'stage',
  // which is the default in `optionToggles`.
  assert.isTrue(
    optionBoxes(browser).every(({ id, checked, disabled }) => disabled && checked !== /stage/.test(id)),
  )
  // Nothing can monitor here, yet the switch stays on beside the toast: it follows the user's wish
  // when there is no `monitor` method.
  await browser.tap('#monitoring')
  assert.deepEqual(
    [browser.text('#toast'), box(browser, 'monitoring').checked],
    ['通知需要 Android App', true],
  )
  browser.close()

  const { app } = await openNotifications({ desktop: true })
  assert.lengthOf(optionBoxes(app), 6)
  assert.match(app.text('#notification-settings'), /按电脑本地时间.*(Windows |系统)通知设置/s)
  assert.notMatch(app.find('#settings-page').textContent!, /桌面任务卡片|系统权限/)
})

test('switches and tone show what the phone holds, also where it has ignored or refused a change', async () => {
  const { app, native } = await openNotifications({})
  // Takes the call and changes nothing. The switch must then still be on, since the drawing reads
  // the bridge again and not the tap.
  native.direct.notificationOption = () => {}
  await app.tap('通知振动')
  assert.isTrue(box(app, 'notification-vibration').checked)
  native.direct.notificationOption = undefined
  await app.tap('最终完成提醒')
  // With completion notices off, the sound option is disabled but keeps its own value.
  const { checked, disabled } = box(app, 'notification-completeSound')
  assert.deepEqual([box(app, 'notification-complete').checked, checked, disabled], [false, true, true])

  assert.include(app.text('#notification-warning'), '系统已关闭锁屏通知')
  await app.tap('锁屏显示')
  assert.isTrue(app.find('#notification-warning').hidden)

  // The first attempt is refused, and the row must show the classic tone again before the second
  // attempt can find it by that label. The preview then has to use the newly saved tone; its last
  // argument, true, tells it from saving.
  native.fail('notificationTone', '无法使用此提示音')
  await app.tap('提示音：经典三音')
  await app.tap('清脆双音')
  await app.sees('无法使用此提示音', '#toast')
  await app.tap('提示音：经典三音')
  await app.tap('清脆双音')
  await app.tap('试听提示音')
  assert.deepEqual(native.called('notificationTone').at(-1), ['chime', true])

  await app.tap('测试完成通知')
  await app.sees('测试通知已发送', '#toast')
  assert.deepEqual(native.called('testCompletionNotification'), [['示例会话']])
  await app.tap('桌面任务卡片')
  await app.sees('桌面任务卡片已添加')
  assert.include(app.text('#task-widget-diagnostics'), '已添加：1')
})

test('a typed time is saved when it is whole, a picked one at once, and a refused one goes back', async () => {
  const { app, native } = await openNotifications({})
  const saved = () => native.called('notificationQuietHours').map(period => period.join(' '))
  // The inputs are disabled during a save and would not take the focus, so this waits until the
  // field can be used again.
  const field = (id: string) =>
    app.waitFor(() => !box(app, id).disabled && box(app, id)) as Promise<HTMLInputElement>
  await app.tap('#quiet-enabled')

  ;(await field('quiet-end')).focus()
  await userEvent.keyboard('0745')
  // Still the one save made by the switch: the four typed digits send nothing until Enter.
  assert.deepEqual(saved(), ['true 23:00 08:00'])
  await userEvent.keyboard('{Enter}')
  ;(await field('quiet-start')).focus()
  // Leaves the time incomplete, which an input of type time reports as an empty value. Leaving the
  // field then restores 23:00 and saves nothing.
  await userEvent.keyboard('{Backspace}')
  box(app, 'quiet-start').blur()
  assert.equal(box(app, 'quiet-start').value, '23:00')
  assert.deepEqual(saved(), ['true 23:00 08:00', 'true 23:00 07:45'])

  // Changes the start behind the page's back. The save of the end that follows must carry 22:15,
  // not the start that the page had drawn before.
  app.window.Native!.notificationQuietHours!('another window', true, '22:15', '07:45')
  await app.waitFor(() => app.window.Native!.notificationSettings!().includes('22:15'))
  Object.assign(await field('quiet-end'), { value: '07:50' }).dispatchEvent(new app.window.Event('change'))
  await field('quiet-end')
  assert.equal(saved().at(-1), 'true 22:15 07:50')

  native.fail('notificationQuietHours', '无法保存')
  Object.assign(await field('quiet-end'), { value: '09:30' }).dispatchEvent(new app.window.Event('change'))
  await app.sees('无法保存', '#toast')
  assert.equal((await field('quiet-end')).value, '07:50')
})
