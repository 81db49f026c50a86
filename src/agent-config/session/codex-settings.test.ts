/*
 * Drives the Codex settings page in an opened app against a practice host, and compares what the
 * page shows with the requests that reach the host. The host can hold, refuse or lose a reply, or
 * act as another device, and that sets the order of events in each test. A save is read back from
 * the recorded calls: those to the config route when the gateway binding stays as it is, those to
 * the model-gateway route when it changes. Each test starts a host of its own, so no session state
 * carries over.
 */
import { assert, test } from 'vitest'
import { dialogClosed, fieldValue, sent } from '../../../practice/harness/config-pages'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

/**
 * No preset pairs workspace-write with never, so the permission field starts at "native" and
 * offers to keep the session's own policy.
 */
const seed = { id: 's1', model: 'atlas-5', effort: 'high', sandbox: 'workspace-write', approval: 'never' }

test('settings that are saved during a turn wait for its end, and can be cancelled until then', async () => {
  const host = startHost({ sessions: [{ ...seed, status: 'running' }] })
  const app = await openApp(host, { session: 's1' })
  const saveEffort = async (effort: string) => {
    await app.sees('原生供应商')
    await app.choose('#config-effort', effort)
    await app.tap('保存并应用')
    await dialogClosed(app)
    await app.sees(`${effort} · 待生效`, '#subtitle')
  }
  await app.tap('#quick-model')
  // While this reply is held, the save is still under way and the form can be edited again.
  const release = host.hold('POST /sessions/s1/config')
  await app.sees('原生供应商')
  await app.choose('#config-effort', 'medium')
  await app.tap('保存并应用')
  await app.sees('已保存，下一轮生效') // it pushes down the fields, also from under a finger
  // Chosen after the first save was sent, so its reply must neither close the page nor reset this
  // field.
  await app.choose('#config-permissions', '只读')
  release()
  await app.sees('之后的更改需要再次保存', '#toast')
  const box = (selector: string) => app.find(selector).getBoundingClientRect()
  assert.isBelow(box('#toast').bottom, box('.settings-save').top)
  assert.equal(fieldValue(app, '#config-permissions'), 'read-only')
  await app.choose('#config-permissions', '完全访问')
  assert.equal(fieldValue(app, '#config-permissions'), 'danger-full-access')
  await app.choose('#config-permissions', '保留')
  await saveEffort('low')
  await app.sees('设置已托管，当前任务结束后自动应用', '#toast')
  // The slice drops the first save, the one with medium. Going back to "native" sends the
  // session's own pair, although two presets were chosen in between.
  assert.deepEqual(sent(host, 'config').slice(1), [
    { model: 'atlas-5', effort: 'low', sandbox: 'workspace-write', approval: 'never' },
  ])

  await app.tap('#quick-model')
  await app.sees('已保存，下一轮生效')
  // A refused cancel leaves the settings held, with the reason in the notice.
  host.fail('DELETE /sessions/s1/pending-config', 409, '待生效设置已经变化')
  await app.tap('取消待生效设置')
  await app.sees('待生效设置已经变化', '#pending-settings')
  // Here the cancel fails for the page although nothing is held any more. The next reading finds
  // that out, and the effort falls back from low to the session's own high.
  host.loseReply('DELETE /sessions/s1/pending-config')
  await app.tap('取消待生效设置')
  await app.waitFor(() => fieldValue(app, '#config-effort') === 'high')
  assert.isFalse(app.find('#pending-settings').checkVisibility())

  // Held again, this time to be applied: the queued message may only start once the running turn
  // has ended.
  await saveEffort('medium')
  await app.send('下一步')
  await app.waitFor(() => host.session('s1').queue.length)
  host.endTurn('s1')
  await app.waitFor(() => host.session('s1').messages.values().next().value?.status === 'sent')
  assert.equal(host.session('s1').state.effort, 'medium', 'the next turn began with the new settings')
  await app.waitFor(() => app.text('#subtitle').endsWith('medium'))
})

test('a gateway model is saved as a binding, and one that fails comes back with its reason', async () => {
  const host = startHost({ sessions: [seed] })
  const app = await openApp(host, { session: 's1' })
  const bindings = () => host.requests.filter(({ call }) => call === 'PUT /sessions/s1/model-gateway')
  await app.tap('#quick-model')
  await app.choose('#config-source', '还没有模型')
  await app.type('#config-custom-model', 'broken-1')
  await app.choose('#config-permissions', '只读')
  await app.tap('保存并应用')
  await app.sees('设置未生效：模型 broken-1 没有应答')
  await app.sees('broken-1 · 自定义', '#config-picker')
  assert.include(app.text('#config-picker'), '还没有模型')
  assert.equal(fieldValue(app, '#config-permissions'), 'read-only')

  await app.choose('#config-model', '手动输入模型…')
  await app.type('#config-custom-model', 'sprout-9')
  await app.tap('保存并应用')
  await app.waitFor(() => app.text('#subtitle') === 'Codex · sprout-9 · high')

  await app.tap('#quick-model')
  await app.choose('#config-source', '沿用原生配置')
  await app.choose('#config-model', 'Atlas 5 Mini')
  await app.tap('保存并应用')
  await dialogClosed(app)
  // The third binding call, after broken-1 and sprout-9. The effort was high, but one that the new
  // model does not list gives way, here to low.
  assert.include(bindings()[2]?.body, { model: '', nativeModel: 'atlas-5-mini', effort: 'low' })
  assert.isEmpty(sent(host, 'config'))
})

test('an open page shows what another device saves, and keeps the error of its own save', async () => {
  // An empty effort leaves the choice to the agent, and it has to stay on offer once the model's
  // own levels are known.
  const host = startHost({ sessions: [{ ...seed, effort: '' }] })
  const app = await openApp(host, { session: 's1' })
  host.fail('GET /host/model-gateway', 502, '网关没有应答')
  await app.tap('#quick-model')
  await app.sees('网关没有应答')
  await app.tap('重试')
  await app.sees('原生供应商') // and what the models can do: the agent's own effort stays chosen
  host.fail('POST /sessions/s1/config', 500, '磁盘已满')
  await app.tap('保存并应用')
  await app.sees('磁盘已满', '#form-error')
  // An empty effort becomes undefined in the save, so the body has no such key.
  assert.notProperty(sent(host, 'config')[0], 'effort')

  // An open work view is what makes the next save wait, with a text of its own in the notice.
  host.session('s1').workView = true
  await host.handle({ method: 'POST', path: '/sessions/s1/config', body: { effort: 'low' } })
  await app.sees('已保存，关闭 CLI 工作视图后自动应用')
  assert.equal(app.text('#form-error'), '磁盘已满')
  await app.waitFor(() => fieldValue(app, '#config-effort') === 'low')

  host.change('s1', { sandbox: 'read-only', approval: 'on-request' }) // a laptop takes the full access back
  await app.choose('#config-effort', 'medium')
  await app.tap('保存并应用')
  await dialogClosed(app)
  // Only the effort was touched here. The permission follows the host's change, so the save sends
  // read-only and on-request, not the pair that the page opened with.
  assert.deepEqual(sent(host, 'config').at(-1), {
    model: 'atlas-5',
    effort: 'medium',
    sandbox: 'read-only',
    approval: 'on-request',
  })
})
