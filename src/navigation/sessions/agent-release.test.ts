/*
 * Drives the release of one agent's sessions against a practice host that holds back the first two
 * stops. Two requests go out, the third waits, and closing the dialog changes nothing. A second
 * run shows how a refusal and a failed refresh are reported.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

test('a release stops two at a time, goes on behind a closed dialog, and names who refused', async () => {
  // Three count as targets: 'a' (no agent means codex), 'b' and 'c'. The others belong to another
  // agent, aren't known to be alive, or are being deleted.
  const host = startHost({
    sessions: [
      { id: 'a', agent: undefined },
      { id: 'b', title: '锁文件', quirks: { refusesStop: '正在写入' } },
      { id: 'c' },
      { id: 'claude', agent: 'claude' },
      { id: 'stopped', tmux_alive: false },
      { id: 'unknown', tmux_alive: undefined },
      { id: 'going', status: 'deleting' },
    ],
  })
  const app = await openApp(host, { session: 'a', width: 1280 })
  const stops = () => host.requests.flatMap(({ call }) => /(\w+)\/tmux-stop/.exec(call)?.[1] ?? [])
  const releases = ['a', 'b'].map(sid => host.hold(`POST /sessions/${sid}/tmux-stop`))
  await app.tap('Codex 菜单')
  await app.tap('释放所有会话')
  await app.sees('将释放 3 个会话', '#modal')
  await app.tap('确认释放所有会话')
  await app.tap('#close-modal')
  await app.tap('Claude Code 菜单')
  await app.sees('释放所有会话', '#agent-release')
  await app.tap('#close-modal')
  await app.tap('Codex 菜单')
  await app.sees('正在释放会话…', '#agent-release:disabled')
  // 'c' has not been asked yet, because both workers still wait for their held replies.
  assert.deepEqual(stops(), ['a', 'b'])

  for (const release of releases) release()
  await app.tap('释放所有会话')
  assert.deepEqual(stops(), ['a', 'b', 'c'])
  await app.sees('将释放 1 个会话', '#modal')
  host.fail('GET /sessions', 503, '列表暂不可用', 9)
  await app.tap('确认释放所有会话')
  await app.sees('锁文件：正在写入\n会话状态刷新失败：列表暂不可用', '#modal')
  // One completed less one refused gives 0; the failed refresh is not part of the count.
  assert.include(app.text('#modal'), '已释放 0/1 个会话')
})
