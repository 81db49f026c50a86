/*
 * Checks the pure functions behind the session forms of Codex and Claude Code, with no page or
 * host. Most tests run a table of cases through one function, and the model name or the form's
 * values in a row tell which rule it covers.
 */
import { assert, test } from 'vitest'
import { codexModels } from '../../../practice/connector/worlds/models'
import { allowedEfforts, autoModeNote, type ClaudeForm } from './claude-choices'
import { anyEffort, effortsFor, permissionChoice, permissionsOf } from './codex-choices'
import type { ClaudeModelCatalog } from './records'

test('the efforts of Codex follow the model, and the chosen one stays where it can', () => {
  const cases: [model: string, effort: string, chosen: string, levels: number][] = [
    ['atlas-5-mini', 'medium', 'medium', 3],
    ['atlas-5-mini', 'xhigh', 'low', 3],
    ['some-supplier/model', 'ultra', 'medium', 4],
    ['atlas-5-mini', '', '', 4], // the agent's own choice
  ]
  for (const [model, effort, chosen, levels] of cases) {
    const efforts = effortsFor(codexModels, model, anyEffort(effort))
    assert.deepEqual([efforts.chosen, efforts.levels.length], [chosen, levels], model)
  }
  // Without a model list there is nothing to narrow by, so the effort comes back untouched.
  assert.deepEqual(effortsFor([], 'atlas-5', anyEffort('max')), anyEffort('max'))
})

test('file permissions that are none of the three presets are sent back as they were', () => {
  for (const own of [
    { sandbox: 'workspace-write', approval: 'never' },
    { sandbox: undefined, approval: undefined },
  ]) {
    // A round trip: the choice made from these values must lead back to them, even where both are
    // undefined.
    assert.deepEqual(permissionsOf(permissionChoice(own), own), own)
  }
  assert.equal(permissionsOf('danger-full-access', {}).approval, 'never')
})

test("only Claude Code's own list narrows the efforts of a model", () => {
  const data = [
    { value: 'default', supportedEffortLevels: ['low'] },
    { model: 'small' },
    { value: 'big', supportsEffort: true },
  ]
  // A blank name is trimmed and stands for `default`, which has one level. `small` declares no
  // effort support and gets none, `big` gets all five, and so does a name that isn't listed. From
  // a provider's list even `small` keeps all five.
  const cases: [ClaudeModelCatalog, model: string, levels: number][] = [
    [{ data }, ' ', 1],
    [{ data }, 'small', 0],
    [{ data }, 'big', 5],
    [{ data }, 'typed', 5],
    [{ data, source: 'provider' }, 'small', 5],
  ]
  for (const [catalog, model, levels] of cases) assert.lengthOf(allowedEfforts(catalog, model), levels, model)
})

test('the note on the automatic mode gives the first thing that stands in its way', () => {
  // `refused` carries a reason although its status is `accepted`, so the fourth case shows that a
  // reason wins over the status. The second case breaks two rules at once, and plan mode comes
  // first.
  const form = { model: 'saved', effort: '', permission: 'auto', mode: 'default', suggestions: false }
  const refused = { status: 'accepted', reason: '账户不支持' }
  const cases: [Partial<ClaudeForm>, ClaudeModelCatalog['autoPermission'], RegExp][] = [
    [{ permission: 'default' }, refused, /^$/],
    [{ mode: 'plan', model: 'other' }, refused, /^计划期间/],
    [{ model: 'other' }, refused, /^更换模型后/],
    [{}, refused, /^账户不支持$/],
    [{}, { status: 'accepted' }, /^原生已接受/],
    [{}, undefined, /^启用时由 Claude 校验/],
  ]
  for (const [values, autoPermission, note] of cases) {
    assert.match(autoModeNote({ ...form, ...values }, 'saved', { autoPermission }), note)
  }
})
