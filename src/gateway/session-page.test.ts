/*
 * Plays a person's way through the session page against a practice host: a refused save, a failed
 * binding, then one that works.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../practice/host'
import { openApp } from '../../practice/open-app'

test('a session leaves a model that is gone for a typed one, and a binding that fails is not called saved', async () => {
  const host = startHost({ sessions: [{ id: 's1', model: 'gone/model' }, { id: 's2' }] })
  // With the gateway on and a model that the catalogue lacks, the picker starts on its entry for
  // an unavailable supplier, which can't be applied.
  host.session('s1').gateway = true
  const app = await openApp(host, { session: 's1' })
  app.window.showSessionGateway('s1')
  await app.tap('应用模型')
  await app.sees('当前供应商不可用，请重新选择供应商')

  await app.choose('供应商', '还没有模型')
  await app.type('#gateway-session-custom-model', ' broken-1 ')
  // Going to another supplier and back must not lose the typed name; the next attempt still sends
  // broken-1, without its spaces.
  await app.choose('供应商', '沿用原生配置')
  await app.choose('供应商', '还没有模型')
  await app.tap('应用模型')
  await app.sees('设置未生效：模型 broken-1 没有应答')
  assert.isFalse(app.find('#modal [role="status"]').checkVisibility())

  await app.type('#gateway-session-custom-model', 'sprout-9')
  await app.tap('应用模型')
  await app.waitFor(() => host.session('s1').state.model?.endsWith('/sprout-9'))
  assert.isTrue(
    host.world.gateway.suppliers.find(({ name }) => name === '还没有模型')!.models.has('sprout-9'),
  )

  app.window.openSession('s2')
  await app.waitFor(() => !app.find<HTMLDialogElement>('#modal').open, 'the page to leave with its session')
})
