/*
 * Checks the rules between a group's settings and the strings of its form, without a page: what a
 * save sends, what it refuses, when an answer counts as agreement, and how a round's use is
 * worded. Most cases start from the sample group `current` and state just what differs from it.
 */
import { assert, test } from 'vitest'
import type { GroupSettings } from '../types'
import { isEchoed, roundUse, type SettingsForm, settingsBody, settingsForm } from './settings-form'

const basics = { name: '小组', paused: false, muted: false }
const quotas = { asset_count_limit: 5, asset_total_mb: 10, asset_file_mb: 2, wake_attention_seconds: 45 }
const current = { ...basics, ...quotas, unlimited: false, max_depth: 4, max_dispatches: 32 }
/**
 * Takes the way of a real save: the group becomes a form, typed strings are laid over it, and the
 * body is built from the two.
 */
const body = (group: GroupSettings, typed: Partial<SettingsForm> = {}) =>
  settingsBody({ ...settingsForm(group), ...typed }, group)

test('a save sends what the host knows, and no limits where there are none', () => {
  assert.deepEqual(body(current), current)
  // This group has a name and no optional settings, so the typed `unlimited` is dropped, while
  // `paused` and `muted` are still sent as false.
  assert.deepEqual(body({ name: '小组' }, { unlimited: 'true' }), basics)
  assert.deepEqual(body(current, { unlimited: 'true', max_depth: '' }), {
    ...basics,
    ...quotas,
    unlimited: true,
  })
})

test('a field that can’t be sent is refused in the user’s words', () => {
  // Where two fields are wrong, the words show which check comes first. The relay limits go before
  // the asset sizes, and 16385, one above its maximum, is found before the file size of 0.
  const cases: [Partial<SettingsForm>, string][] = [
    [{ name: ' ' }, '请输入群名称'],
    [{ max_depth: '4.5', asset_file_mb: '0' }, '转派层数需为'],
    [{ max_dispatches: '' }, '转派层数需为'],
    [{ asset_total_mb: '16385', asset_file_mb: '0' }, '1–16384'],
  ]
  for (const [typed, words] of cases) assert.throws(() => body(current, typed), words)
})

test('an echo agrees in value and type; a boolean by its truth', () => {
  // A missing `muted` and a `paused` of 0 are as false as what was sent, but the string 4 is not
  // the number 4.
  const cases: [object, boolean][] = [
    [{ muted: undefined, paused: 0 }, true],
    [{ max_depth: '4' }, false],
    [{ asset_file_mb: undefined }, false],
    [{ paused: true }, false],
  ]
  for (const [echo, agrees] of cases)
    assert.equal(isEchoed(current, { ...current, ...echo }), agrees, JSON.stringify(echo))
})

test('a round names the first limit that it has reached', () => {
  // Both limits are reached here, 32 of 32 and 4 of 4, and the count is the one named. With 1 use
  // the depth is named instead.
  assert.equal(
    roundUse({ id: '', used: 32, depth: 4 }, current),
    '已转派 32 / 32 次 · 最深 4 / 4 层 · 次数已达限',
  )
  assert.match(roundUse({ id: '', used: 1, depth: 4 }, current), /最深链路已达限$/)
  assert.match(roundUse({ id: '', used: 99 }, { ...current, unlimited: true }), /不限 层 · 无限制$/)
})
