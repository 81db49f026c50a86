/*
 * Plays through the life of a push robot in the settings: refused, corrected, saved, edited and
 * removed. The checks compare the form with the robots stored in the practice host, above all for
 * secrets, which must neither get lost, nor show again, nor end up with another robot. The first
 * test follows one robot through failures on the way; the second moves between robots and
 * platforms.
 */
import { assert, test } from 'vitest'
import { chooseCategory, openSettings } from '../../../practice/harness/settings-steps'
import { startHost } from '../../../practice/host'
import { practiceNative } from '../../../practice/native'
import { type App, openApp } from '../../../practice/open-app'

const webhook = 'https://robots.example.net/new'
const typed = (app: App, name: string) => app.find<HTMLInputElement>(`#robot-editor [name=${name}]`).value

test('a robot is refused, corrected and made once, and an edit keeps its secret until that is cleared', async () => {
  const host = startHost({ sessions: [], projects: [{ id: 'p1', name: 'acme', path: '/acme' }] })
  const { robots } = host.world.officePush
  const app = await openApp(host)
  await openSettings(app, '通知与提示音')
  // The list fails to load at first, which is what brings up the retry button tapped next.
  host.fail('GET /office-push', 503, '正在重启')
  await app.tap('办公软件推送')
  await app.tap('重试')
  await app.tap('添加机器人')
  await app.type('[name=name]', ' 值班群 ')
  await app.type('[name=webhook]', 'http://robots.example.net')
  await app.type('[name=secret]', '密钥')
  await app.tap('保存')
  await app.sees('请填写名称、项目', '#robot-error')
  // Name and project are asked for first. The complaint about the address comes once the project
  // has been chosen.
  await app.choose('项目', 'acme')
  await app.tap('保存')
  await app.sees('必须是 HTTPS', '#robot-error')

  // Leaves the section and comes back. The half-filled form must survive that, and the refreshed
  // delivery list too, as the secret checked below shows.
  await chooseCategory(app, '外观')
  await chooseCategory(app, '通知与提醒')
  await app.tap('最近投递')
  await app.tap('刷新')
  await app.waitFor(() => !app.find('#push-deliveries button').matches(':disabled'), 'the list')
  assert.include(app.text('#push-deliveries'), '暂无投递记录')
  assert.equal(typed(app, 'secret'), '密钥')

  await app.type('[name=webhook]', webhook)
  // The refused save has already sent an id. Split at the slashes, 'PUT /office-push/abc' gives
  // 'PUT ', 'office-push' and 'abc', so the id is at index 2.
  const id = decodeURIComponent(
    host.requests.findLast(({ call }) => call.startsWith('PUT'))!.call.split('/')[2]!,
  )
  // The save fails for the page although the host may have stored the robot. Saving again must use
  // the same id; a new one would leave two robots, which the check of the keys below rules out.
  host.loseReply(`PUT /office-push/${id}`)
  await app.tap('保存')
  await app.sees('网络暂不可用', '#robot-error')
  await app.tap('保存')
  await app.tap('值班群 · 飞书 · 已停用')
  // Address and secret don't come back into the form. Saved empty, they keep their stored values,
  // as the check after the next save proves.
  assert.deepEqual([typed(app, 'webhook'), typed(app, 'secret')], ['', ''])
  // Changes the robot behind the open form. The edit that follows must leave these events as they
  // are.
  robots.set(id, { ...robots.get(id)!, events: ['failure'] }) // another device wants to hear of no more
  await app.tap('启用推送')
  await app.tap('保存')
  await app.tap('值班群 · 飞书 · 已启用')
  assert.deepEqual([...robots.keys()], [id])
  assert.deepInclude(robots.get(id), { webhook, secret: '密钥', project: 'p1', events: ['failure'] })

  // A newly typed secret followed by the clearing: the clearing wins, and the stored secret ends
  // up empty.
  await app.type('[name=secret]', '另一个')
  await app.tap('清除已保存的签名密钥')
  await app.tap('保存')
  await app.waitFor(() => robots.get(id)?.secret === '', 'the secret to be cleared')
})

test('no secret goes to another robot or unseen, a lost project is asked for, and removing takes two taps', async () => {
  const host = startHost()
  const { robots } = host.world.officePush
  const app = await openApp(host, { native: practiceNative(host) })
  await openSettings(app, '通知与提示音')
  await app.tap('办公软件推送')
  await app.tap('前端值班群 · 飞书 · 已启用')
  // Typed for one robot and not saved, so it must be gone when the form for a new robot opens.
  await app.type('[name=secret]', '前端的密钥')
  await app.tap('添加机器人')
  await app.waitFor(() => typed(app, 'secret') === '', 'an empty form')

  await app.type('[name=name]', '新群')
  await app.type('[name=webhook]', webhook)
  // Typed before the platform changes. It must not be sent along afterwards, hence the empty
  // secret in the stored robot.
  await app.type('[name=secret]', '看不见的密钥')
  await app.choose('平台', '企业微信')
  await app.choose('项目', 'billing')
  await app.tap('保存')
  await app.sees('新群', '#office-push')
  assert.include([...robots.values()].at(-1), { platform: 'wecom', secret: '' })

  // This robot can't be saved as it stands: the form asks for a project first.
  await app.tap('旧站告警 · 企业微信 · 已停用')
  await app.tap('保存')
  await app.sees('请填写名称、项目', '#robot-error')
  // The second tap of a double tap must not land as the confirmation, so the robot is still there
  // until the separate tap below.
  await app.doubleTap('移除机器人')
  await app.sees('确认移除')
  assert.isTrue(robots.has('old-site'), 'a double tap has confirmed nothing')
  await app.tap('确认移除并取消待投递通知')
  await app.tap('最近投递')
  // Removing the robot also ends its waiting deliveries, while the failed one of the other robot
  // stays listed.
  await app.sees('已移除 · 已过期')
  assert.include(app.text('.push-deliveries'), '前端值班群 · 失败')
})
