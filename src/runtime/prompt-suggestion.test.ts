/*
 * Takes one Claude session from a sent message to an offered suggestion, then types over it, uses
 * it and clears the field.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../practice/host'
import { openApp } from '../../practice/open-app'

test('a suggestion gives way to what the user writes, and is offered once', async () => {
  const host = startHost({ sessions: [{ id: 's1', agent: 'claude', claude_prompt_suggestions: true }] })
  const app = await openApp(host, { session: 's1' })
  const offered = () => app.find('#claude-suggestion').checkVisibility()
  const input = () => app.find<HTMLTextAreaElement>('#input').value
  await app.send('你好')
  await app.waitFor(offered, 'a suggestion')
  const text = app.text('#claude-suggestion-use')

  // Even a lone space hides the offer; emptying the field brings it back, since nothing was
  // dismissed.
  await app.type('#input', ' ')
  assert.isFalse(offered())
  await app.type('#input', '')
  assert.isTrue(offered())
  await app.tap('#claude-suggestion-use')
  assert.equal(input(), text)
  // Using the suggestion has marked it as dismissed, so an empty field no longer revives it.
  await app.type('#input', '')
  assert.isFalse(offered())
  assert.deepEqual(host.queuedTexts('s1'), ['你好'])
})
