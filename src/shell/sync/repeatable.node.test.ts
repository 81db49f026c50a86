/*
 * Gives makeOnce and repeatableSave a post that fails and a list that holds a match, so only the
 * kind of failure decides the outcome.
 */
import { assert, test } from 'vitest'
import { RequestError } from '../errors'
import { makeOnce, repeatableSave } from './repeatable'

test('after a lost reply the host is asked what it has; what never left can only be somebody else’s', async () => {
  for (const [exception, outcome] of [
    ['connection', 'there'],
    ['refused', '没有送达'],
  ]) {
    const post = () => Promise.reject(new RequestError('没有送达', { diagnostics: { exception } }))
    const there = { id: 'there', is: () => true, base: '', reply: { id: 'there' } }
    const make = makeOnce(
      () => [],
      post,
      async () => [there],
      () => true,
    )
    const save = repeatableSave(post, async () => [there])
    // With `refused` the error itself must come out, although the list would yield a match if it
    // were asked.
    for (const change of [make(''), save('', '')]) {
      const result = await change.then(
        made => made.id,
        error => error.message,
      )
      assert.equal(result, outcome)
    }
  }
})
