/*
 * Runs one-field forms through `elicitationValues` and compares what was entered with what goes
 * out.
 */
import { assert, test } from 'vitest'
import type { ElicitationField } from '../../shell/types'
import { elicitationValues } from './request-markup'

test('a form sends typed values, and leaves out what may stay empty', () => {
  // The array case enters c before a and expects a before c: the result follows the order of the
  // options.
  const options = [{ value: 'a' }, { value: 'b' }, { value: 'c' }]
  const cases: [field: Partial<ElicitationField>, entered: unknown, sent: unknown][] = [
    [{}, '2.8.0', '2.8.0'],
    [{}, '', undefined],
    [{ required: true }, '', ''],
    [{ default: '2.7.0' }, undefined, '2.7.0'],
    [{ default: '2.7.0' }, '', undefined],
    [{ type: 'integer' }, '10', 10],
    [{ type: 'number', required: true }, '', undefined],
    [{ type: 'boolean' }, undefined, false],
    [{ type: 'boolean', default: true }, false, false],
    [{ options }, 'b', 'b'],
    [{ options, required: true }, undefined, undefined],
    [{ type: 'array', options }, ['c', 'a'], ['a', 'c']],
    [{ type: 'array', options }, [], undefined],
    [{ type: 'array', options, required: true }, [], []],
  ]
  for (const [field, entered, sent] of cases) {
    // `undefined` in the table means no key at all. Such a field falls back to its default, while
    // an entered '' overrides it: with the default '2.7.0' the first sends '2.7.0', the second
    // nothing.
    const values = entered === undefined ? {} : { field: entered }
    const expected = sent === undefined ? {} : { field: sent }
    assert.deepEqual(
      elicitationValues([{ name: 'field', ...field }], values),
      expected,
      JSON.stringify([field, entered]),
    )
  }
})
