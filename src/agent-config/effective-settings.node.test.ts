/*
 * Runs two pure functions over tables of inputs: which settings a session counts as having while a
 * change is held, and which words the user reads after a save.
 */
import { assert, expect, test } from 'vitest'
import type { ConfigSubmitResult, PendingConfig } from '../shell/types'
import { effectiveSessionSettings, type SettingsRecord, settingsSubmissionNotice } from './effective-settings'

test('settings that are held show in place of those that still run', () => {
  const running = { model: 'old', effort: 'low', collaboration_mode: 'plan', claude_prompt_suggestions: true }
  // The gateway rows turn on the model: an empty one falls through to nativeModel, giving 'own',
  // and failing that to ''. Without a gateway an empty model is a value like any other and
  // replaces 'old'.
  const cases: [PendingConfig, SettingsRecord][] = [
    [{ status: 'applied', body: { model: 'new' } }, running],
    [
      { status: 'pending', body: { effort: 'high', mode: 'default', prompt_suggestions: false } },
      { model: 'old', effort: 'high', collaboration_mode: 'default', claude_prompt_suggestions: false },
    ],
    [
      { status: 'applying', body: { model: '', permission_mode: 'auto' } },
      { model: '', claude_permission_mode: 'auto' },
    ],
    [{ status: 'pending', kind: 'gateway', body: { model: '', nativeModel: 'own' } }, { model: 'own' }],
    [{ status: 'failed', kind: 'gateway', body: {} }, { model: '' }],
    // What a host's null has become at the border.
    [{ status: 'pending', body: { model: undefined, effort: undefined } }, running],
  ]
  // toMatchObject passes over extra keys, such as the raw mode and prompt_suggestions that stay on
  // the result.
  for (const [pending_config, expected] of cases) {
    expect(effectiveSessionSettings({ ...running, pending_config })).toMatchObject(expected)
  }
})

test('the toast after a save tells of a failure first, then of what the settings wait for', () => {
  // The first row also waits and is deferred, so it passes only while the failure is tested before
  // both.
  const cases: [ConfigSubmitResult, string][] = [
    [{ pendingConfig: { status: 'failed', waitingFor: 'cli-view' }, deferred: true }, '设置应用失败'],
    [{ pendingConfig: { status: 'pending', waitingFor: 'cli-view' }, deferred: true }, 'CLI 工作视图'],
    [{ pendingConfig: { status: 'pending' }, deferred: true }, '当前任务结束后'],
    [{}, '设置已应用'],
  ]
  for (const [result, words] of cases) assert.include(settingsSubmissionNotice(result), words)
})
