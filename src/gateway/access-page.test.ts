/*
 * Drives the gateway page through the whole app against a practice host, from creating a key to
 * revoking it. The native `copy` is replaced, so the test can read what was copied.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../practice/host'
import { practiceNative } from '../../practice/native'
import { openApp } from '../../practice/open-app'

test('a new access key is copied unseen, and no longer offered once it is revoked', async () => {
  const host = startHost()
  let copied = ''
  const native = practiceNative(host, { direct: { copy: text => void (copied = text) } })
  const app = await openApp(host, { native })
  Reflect.get(app.window, 'showModelGateway')()
  await app.tap('创建访问密钥')
  await app.tap('复制新密钥')
  assert.match(copied, /^practice-gateway-key/)
  // The key may reach the clipboard, but never the markup.
  assert.notInclude(app.document.body.outerHTML, copied)

  await app.tap('访问密钥管理')
  await app.tap('撤销密钥')
  await app.sees('尚未创建外部访问密钥')
  assert.notInclude(app.text('#modal'), '复制新密钥')
  assert.isEmpty(host.world.gateway.keys)
})
