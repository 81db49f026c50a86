/*
 * Checks the round trip from a session's permission to the option shown and back to the request
 * body, and the approval that goes with each sandbox.
 */
import { assert, test } from 'vitest'
import { settingsChoices } from './settings-choices'

test('a permission that the guest leaves alone goes back as it was', () => {
  // "auto" is not among the listed Claude modes, so it is shown under its own name. "read-only"
  // with "never" fits no listed pair, so it takes the native entry, whose body repeats both
  // values.
  const cases: [session: Parameters<typeof settingsChoices>[0], shown: string, body: object][] = [
    [
      { agent: 'claude', claude_permission_mode: 'dontAsk' },
      '不询问，拒绝未授权工具',
      { permission_mode: 'dontAsk' },
    ],
    [{ agent: 'claude', claude_permission_mode: 'auto' }, 'auto', { permission_mode: 'auto' }],
    [
      { sandbox: 'read-only', approval: 'on-request' },
      '只读',
      { sandbox: 'read-only', approval: 'on-request' },
    ],
    [
      { sandbox: 'read-only', approval: 'never' },
      '保留原生权限策略',
      { sandbox: 'read-only', approval: 'never' },
    ],
  ]
  for (const [session, shown, body] of cases) {
    const { permissions, permission, permissionBody } = settingsChoices(session)
    assert.equal(permissions.find(({ value }) => value === permission)?.text, shown)
    assert.deepEqual(permissionBody(permission), body)
  }
})

test('only full access does without approvals', () => {
  const { permissions, permissionBody } = settingsChoices({ sandbox: 'read-only', approval: 'on-request' })
  // This session fits a listed pair, so no native entry is added and the three results follow the
  // order of the sandbox table.
  const approvals = permissions.map(({ value }) => permissionBody(value).approval)
  assert.deepEqual(approvals, ['on-request', 'on-request', 'never'])
})
