/*
 * Checks the option builders against lists that are long, empty or lack the selected model: the
 * option matching the returned value must carry the expected text.
 */
import { assert, test } from 'vitest'
import { manual, nativeOptions, supplierOptions } from './model-options'

const many = Array.from({ length: 250 }, (_, at) => ({ id: `s/m${at}`, upstreamModel: `m${at}` }))

test('the model control always shows what would be saved', () => {
  const own = [{ model: 'a', displayName: 'A' }]
  // Counts include the typed-name option: m3 gives 100 + 1, m200 lies beyond the first hundred and
  // adds one more.
  const cases = [
    [supplierOptions(many, 's/m3'), 'm3', 101],
    [supplierOptions(many, 's/m200'), 'm200', 102],
    [supplierOptions([], ''), '手动输入模型…', 1],
    [nativeOptions(own, ''), '默认模型', 3],
    [nativeOptions(own, 'gone'), '当前会话 · gone', 4],
    [nativeOptions(own, manual), '手动输入模型…', 3],
  ] as const
  for (const [{ options, value }, shown, count] of cases) {
    assert.deepEqual([options.find(option => option.value === value)?.text, options.length], [shown, count])
  }
})
