/*
 * Checks `systemWarnings` with a table of settings and the warnings expected for them, in order.
 * It covers silent systems, options the user has switched off and causes that make later warnings
 * needless.
 */
import { assert, test } from 'vitest'
import type { NotificationSettings } from '../../shell/bridge'
import { systemWarnings } from './system-warnings'

test('the user is warned of what they want and the system withholds, by its first cause', () => {
  // Withholds everything but leaves out the completion importance, which the cases add: 3 is too
  // low for a banner, yet doesn't switch the channel off.
  const strict = {
    monitorImportance: 2,
    systemLockscreen: 0,
    completionLockscreen: -1,
    completionSound: false,
  }
  // With the same strict system, these choices must silence the warnings.
  const unwanted = { persistentIcon: false, lockscreen: false, completeBanner: false, completeSound: false }
  const cases: [NotificationSettings, RegExp[]][] = [
    [{}, []],
    [{ monitorImportance: 3, completionImportance: 4 }, []],
    [{ ...strict, completionImportance: 3 }, [/常驻图标/, /关闭锁屏通知/, /在锁屏显示/, /横幅/, /声音/]],
    [{ ...strict, ...unwanted, completionImportance: 3 }, []],
    [{ completionImportance: 0, completionSound: false }, [/关闭当前完成通知类别$/]],
    [
      { systemAllowed: false, completionImportance: 0, systemLockscreen: 0 },
      [/关闭应用通知/, /关闭锁屏通知/],
    ],
  ]
  for (const [settings, expected] of cases) {
    const warnings = systemWarnings(settings)
    // The count comes first, so an extra warning fails too; the settings in the message tell which
    // case it was.
    assert.lengthOf(warnings, expected.length, JSON.stringify(settings))
    for (const [index, pattern] of expected.entries()) assert.match(warnings[index]!, pattern)
  }
})
