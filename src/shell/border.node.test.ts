/*
 * Checks both directions of the traffic with the host: withoutNulls for replies that come in,
 * route for paths that go out.
 */
import { assert, test } from 'vitest'
import { withoutNulls } from './border'
import { route } from './route'

test('a null of the host is missing, and still clears what was there', () => {
  const reply = withoutNulls<object>({ model: null, queue: [null, { id: 'q1', error: null }] })
  // The cleared fields are still present as undefined, which is why the spread replaces 'old'.
  assert.deepEqual({ model: 'old', ...reply }, {
    model: undefined,
    queue: [{ id: 'q1', error: undefined }],
  } as object)
})

test("a tool's and a person's own JSON keeps its nulls", () => {
  // Here result keeps its nulls only because of the type beside it; arguments would keep them in
  // any object.
  const item = { type: 'mcpToolCall', arguments: { limit: null }, result: { rows: [null] } }
  const reply = { item, definition: { env: null } }
  assert.deepEqual(withoutNulls(reply, ['definition']), reply)
})

test('what is put into a route can not change it', () => {
  // An undefined value takes its parameter away, while empty text, 0 and false are sent.
  const cases = [
    [route`/sessions/${'a/b?c'}/queue`, '/sessions/a%2Fb%3Fc/queue'],
    [route`/files?path=${''}&offset=${0}&hidden=${false}`, '/files?path=&offset=0&hidden=false'],
    [route`/threads?cursor=${undefined}&search=${'a&b=#'}`, '/threads?search=a%26b%3D%23'],
    [route`/threads?cursor=${undefined}`, '/threads'],
  ]
  for (const [made, expected] of cases) assert.equal(made, expected)
})
