/*
 * Checks how targets become session names, and that names stay inert inside the typed attach
 * command.
 */
import { assert, test } from 'vitest'
import { attachCommand, existingTarget, resolveTarget, workViewTarget } from './tmux-targets'

test('"new" alone asks for a fresh session, and a session of that name is still found again', () => {
  const cases = [
    ['new', 'vantle-ssh-ab12'],
    [existingTarget('new'), 'new'],
    [existingTarget('构建'), '构建'],
    ['named:a_b-1', 'a_b-1'],
  ]
  for (const [target, name] of cases)
    assert.equal(
      resolveTarget(target!, () => 'ab-12'),
      name,
    )
})

test('no name breaks out of a typed command, and a work view is its own session’s', () => {
  for (const name of ["a'; reboot; '", '!!', 'a\n', '$(id)', '构建']) {
    // The first class is printable ASCII without the single quote, so the script cannot end its
    // own quoting. In the name, a quote becomes `\0047` and a newline `\0012`.
    assert.match(attachCommand(name), /^sh -c '[ -&(-~]+' sh '[\w\\-]+'$/)
  }
  const sid = 'a'.repeat(32)
  assert.equal(workViewTarget(sid, `vantle-ui-${sid}`), `vantle-ui-${sid}`)
  assert.throws(() => workViewTarget(sid, `vantle-ui-${'b'.repeat(32)}`), '会话终端目标无效')
  // Name and id agree here, so only the demand for 32 hex digits refuses them.
  assert.throws(() => workViewTarget("'", "vantle-ui-'"), '会话终端目标无效')
})
