/*
 * Runs the diagnosis from the server menu and checks which stages are asked of the device, what
 * the summary counts and what the copied report says.
 */
import { assert, test } from 'vitest'
import { cardOf, chooseFromMenu, openServers } from '../../../practice/harness/server-steps'
import { deadServer } from '../../../practice/machine/seeds'

test('a diagnosis skips what an earlier failure has barred, and names every problem', async () => {
  const direct = { id: 'web', profile: { apiUrl: 'https://web.invalid/vantle-api' } }
  const { app, native } = await openServers({
    servers: [deadServer, direct, { id: 'bare', connector: null }],
  })
  assert.match(app.text(cardOf('dead')), /SSH · 不可达\s+Agent · 离线/)
  // The unreachable server must come last: the loop breaks there with its page still open, and the
  // steps below go on from that page.
  const cases: [server: string, stages: string][] = [
    ['phone', 'ssh-address ssh-auth agent'],
    ['web', 'ssh-address ssh-auth agent-address agent'],
    ['bare', 'ssh-address ssh-auth agent'],
    ['dead', 'ssh-address'],
  ]
  for (const [id, stages] of cases) {
    await chooseFromMenu(app, id, '诊断')
    await app.sees('检查完成')
    const asked = native.called(`serverDiagnose ${id}`).map(([, stage]) => stage)
    assert.equal(asked.join(' '), stages)
    if (id === 'dead') break
    await app.tap('#management-page-back')
    await app.tap('#close-modal')
  }
  // The failed address bars both the login and the agent behind it, which makes one failure and
  // two skipped.
  assert.equal(app.text('#diagnostic-summary'), '检查完成 · 0 通过 · 1 异常 · 2 未检查')
  assert.lengthOf(app.document.querySelectorAll('#server-diagnostic-checks [data-lucide="circle-alert"]'), 1)

  // This answer holds no passed TCP check, so the login is skipped again, and its code is one the
  // advice table lacks.
  native.answers.serverDiagnose = () => ({
    checks: [{ name: '代理', state: 'failed', code: 'http-418', detail: '茶壶' }],
  })
  await app.tap('重新诊断')
  await app.tap('复制诊断报告')
  const blocks = String(native.called('copy')[0]).split('\n\n')
  // The first four blocks are the title, the address, the source and the time.
  assert.deepEqual(blocks.slice(4, 6), [
    '代理 · HTTP 418 · 0 ms\n茶壶\n检查服务配置或稍后重试。',
    'SSH · 身份验证 · 未检查 · 0 ms\nSSH 地址或端口不可达\n先处理前置检查中的异常，再重新检测。',
  ])

  // A call that throws must end as a failed check on the page.
  native.fail('serverDiagnose', '内部错误')
  await app.tap('重新诊断')
  await app.sees('连接未建立')
})
