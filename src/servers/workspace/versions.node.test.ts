/*
 * Runs `compareVersions` over a table of version pairs and checks the message and both flags.
 */
import { assert, test } from 'vitest'
import { compareVersions } from './versions'

test('only plain versions are compared, part by part as numbers', () => {
  // A row without `order` expects both flags to be false, whether the versions are equal or can't
  // be compared.
  const cases: [remote: string, bundled: string, message: string, order?: 'outdated' | 'newer'][] = [
    ['1.12.3', '1.12.10', '有可用更新', 'outdated'],
    ['1.10.0', '1.9.99', '远端版本较新，请更新客户端', 'newer'],
    ['1.04.2', '1.4.2', '与客户端内附版本一致'],
    ['1.12.3-beta', '1.13.0', '版本待检测'],
    ['v1.2.3', '1.3.0', '版本待检测'],
    ['1.12', '1.13.0', '版本待检测'],
    ['1.2.3', '', '版本待检测'],
  ]
  for (const [remote, bundled, message, order] of cases) {
    const expected = { message, outdated: order === 'outdated', newer: order === 'newer' }
    assert.include(compareVersions(remote, bundled), expected, remote)
  }
})
