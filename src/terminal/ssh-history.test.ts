/*
 * Checks the history first as a pure function and then through the home page. A table feeds stored
 * rows and live ids to uniqueSshHistory and compares the ids that remain, in order. The second
 * test stores rows before the app opens, then follows a card into its terminal and back, so that
 * reading, merging and drawing work on the same entries.
 */
import { assert, test } from 'vitest'
import { terminalShows } from '../../practice/harness/terminal-steps'
import { startHost } from '../../practice/host'
import { practiceNative } from '../../practice/native'
import { openApp } from '../../practice/open-app'
import { uniqueSshHistory } from './ssh-history'

const row = (id: string, at: unknown, tmuxTarget = '', profileId = 'phone') => ({
  id,
  profileId,
  at,
  tmuxTarget,
})

test('the history keeps a row for each tmux session and each live shell, and one for the shells that are gone', () => {
  // Without live ids the three rows of 'phone' share one key, and c wins as the newest. With a
  // live, a has a key of its own and stays behind c.
  const shells = [row('a', 1), row('b', 2), row('c', 3), row('other', 0, '', 'b')]
  // Thirteen different targets against a limit of twelve: t0, the oldest, falls out.
  const many = Array.from({ length: 13 }, (_, at) => row(`t${at}`, at, `t${at}`))
  const cases: [rows: unknown[], live: string[], kept: string][] = [
    [shells, [], 'c other'],
    [shells, ['a'], 'c a other'],
    [[row('old', 1, 'x'), row('newer', 2, 'x')], ['old', 'newer'], 'newer'],
    [[row('older', 1, '$0'), row('newer', 2, '$1')], [], 'newer'],
    [
      [null, 7, { id: 1, profileId: 'a' }, { id: 'a' }, row('undated', 'soon', 'x'), row('b', 1)],
      [],
      'b undated',
    ],
    [many, [], 't12 t11 t10 t9 t8 t7 t6 t5 t4 t3 t2 t1'],
  ]
  for (const [rows, live, kept] of cases) {
    assert.equal(
      uniqueSshHistory(rows, new Set(live))
        .map(({ id }) => id)
        .join(' '),
      kept,
    )
  }
})

test("home's cards turn their pages, lead back into tmux, and show the last lines", async () => {
  const host = startHost({ sessions: [] })
  const native = practiceNative(host)
  // The row of the deleted server gets no card, so four rows make three cards on two pages.
  const history = [row('1', 4), row('2', 3, '构建'), row('gone', 2, '', 'deleted'), row('3', 1, 'new')]
  const app = await openApp(host, { native, stored: { 'ssh-history': history } })
  const cards = () => [...app.document.querySelectorAll('.ssh-card > :first-child')]
  await app.sees('1 / 2', '.ssh-pager')
  assert.lengthOf(cards(), 3)
  assert.equal(app.text('.ssh-preview'), 'deploy@phone.invalid\nSSH :22')
  await app.tap('下一组')
  await app.sees('2 / 2', '.ssh-pager')

  localStorage.setItem('ssh-history', JSON.stringify([...history, row('4', 5, 'other')])) // by another tab
  await app.tap(cards()[2]!)
  await terminalShows(app, '[new]')
  assert.lengthOf((await native.machine('phone').terminal.tmuxSessions())!, 3)
  await app.tap('#nav-home')
  await app.sees('deploy@phone:~$', '.ssh-preview')
  const removal = (card: number) => cards()[card]?.nextElementSibling?.getAttribute('title')
  assert.deepEqual([removal(0), removal(1)], ['关闭终端并移除历史', '移除 SSH 历史'])
  assert.lengthOf(cards(), 4)

  await app.tap(cards()[0]!)
  await terminalShows(app, '[new]')
  // The second tap finds a live terminal and shows it, without another connection.
  assert.lengthOf(native.called('sshConnect'), 1)
})
