import { assert, test } from 'vitest'
import { sanitizeDiagnostic } from './diagnostics'
import { userErrorMessage } from './errors'
import { historyVersion } from './sync/revision'

test('no secret reaches the log', () => {
  const cases: [text: string, logged: string][] = [
    ['Authorization: Bearer abc.def', 'Authorization: [已隐藏] [已隐藏]'],
    ['Authorization: Basic dXNlcjpwYXNz', 'Authorization: [已隐藏]'],
    [`{"access_token":'abc def'}`, '{"access_token":"[已隐藏]"}'],
    ['api-key=abc, next', 'api-key=[已隐藏], next'],
    ['key sk-abc_1-2 end', 'key [已隐藏密钥] end'],
    ['https://me:pw@host/x', 'https://[已隐藏]@host/x'],
    ['a\n-----BEGIN RSA PRIVATE KEY-----\nMII', 'a\n[已隐藏私钥]'],
  ]
  for (const [text, logged] of cases) assert.equal(sanitizeDiagnostic(text), logged)
  assert.lengthOf(sanitizeDiagnostic('x'.repeat(5_000)), 1_800)
})

test('raw errors are put into words', () => {
  const cases: [raw: unknown, shown: string][] = [
    [undefined, '请求未完成，请稍后重试'],
    ['HTTP 404: 没有此会话', '没有此会话'],
    ['404：没有此会话', '没有此会话'],
    ['见 HTTP 404: x', '见 HTTP 404: x'],
    ['write: Broken pipe', '服务器连接暂时中断'],
    ['Current turn changed', '当前任务轮次已变化，消息已保留在原队列中，等待发送'],
    ['current turn changed', 'current turn changed'],
  ]
  for (const [raw, shown] of cases) assert.equal(userErrorMessage(raw), shown)
})

test('a revision is a whole number', () => {
  const cases: [value: unknown, revision: number][] = [
    [{ historyRevision: '12' }, 12],
    [{ session: { history_revision: 4 } }, 4],
    [{ history_revision: -1 }, 0],
    [{ history_revision: 1.5 }, 0],
    [{ history_revision: 2 ** 53 }, 0],
    [null, 0],
  ]
  for (const [value, revision] of cases) assert.equal(historyVersion(value), revision)
})
