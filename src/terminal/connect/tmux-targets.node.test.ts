import { assert, test } from 'vitest'
import { attachCommand, existingTarget, resolveTarget, workViewCommand } from './tmux-targets'

test('"new" alone asks for a fresh session, and a session of that name is still found again', () => {
  const cases = [
    ['new', 'vantle-ssh-ab12'],
    [existingTarget('new'), 'new'],
    [existingTarget('构建'), '构建'],
    ['named:a_b-1', 'a_b-1'],
    ['$3', '$3'],
  ]
  for (const [target, name] of cases)
    assert.equal(
      resolveTarget(target!, () => 'ab-12'),
      name,
    )
})

test('no name breaks out of a typed command, and an id never creates a session', () => {
  const hostile = [
    '',
    "a'; reboot; '",
    'a b',
    'a:1',
    'a\n',
    '$1\nreboot',
    '$(id)',
    '$',
    '\x1b[A',
    'x'.repeat(65),
  ]
  for (const name of hostile) assert.throws(() => attachCommand(name), 'tmux 目标无效', undefined, name)
  assert.include(attachCommand('构建_1-a'), "|| tmux new-session -d -s '构建_1-a'; ")
  assert.equal(attachCommand('$12'), "tmux set-option -t '$12' mouse on && tmux attach-session -t '$12'\n")

  const sid = 'a'.repeat(32)
  assert.include(workViewCommand(sid, `vantle-ui-${sid}`), `attach-session -t '=vantle-ui-${sid}'\n`)
  assert.throws(() => workViewCommand(sid, `vantle-ui-${'b'.repeat(32)}`), '会话终端目标无效')
  assert.throws(() => workViewCommand("'", "vantle-ui-'"), '会话终端目标无效')
})
