/*
 * Drives the app against a practice host and checks that a damaged reply or row leaves the
 * conversation usable. The first test wraps the host's handler and spoils one reply for each case,
 * on a single page that has to survive them in turn. The second pushes malformed items through the
 * host itself, so they are met both live and after a reload.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

// biome-ignore lint/suspicious/noExplicitAny: the point is to break the types
type Damage = (reply: any) => unknown

const answer = (text: string) => ({ item: { id: text, type: 'agentMessage', text } })

test('after a reply with holes in it, answers still arrive and messages still leave', async () => {
  const question = {
    payload: { requestId: 1, questions: [{ id: 'q', question: '哪一个？', options: null }] },
  }
  // Some damage costs a row, some the whole reply: queueOf drops the `7` but keeps `x` with an
  // empty text, while a null session or the cursor 'x' makes usableBatch or usablePage throw.
  const cases: [name: string, call: 'events' | 'history', damage: Damage, shows?: string][] = [
    ['no model', 'events', reply => Object.assign(reply.session, { model: null, agent: null })],
    ['no queue', 'events', reply => Object.assign(reply, { queue: null, requests: 'none' })],
    ['a row without a body', 'events', reply => (reply.queue = [{ id: 'x', status: 'sent', body: null }, 7])],
    ['no session', 'events', reply => (reply.session = null)],
    ['no seq', 'events', reply => reply.events.push({ method: 'item/completed', seq: null })],
    ['no cursor', 'history', reply => (reply.cursor = 'x')],
    ['no items', 'history', reply => Object.assign(reply, { items: null, stateEvents: {}, before: null })],
    ['no options', 'events', reply => (reply.requests = [question]), '哪一个？'],
  ]
  const host = startHost({ sessions: [{ id: 's1', status: 'running' }] })
  const { handle } = host
  let next: { call: string; damage: Damage } | undefined
  // The clone keeps the damage out of the host's own state. `next` is cleared with the first reply
  // that matches, so a repeated request gets a whole one.
  host.handle = async request => {
    const reply = structuredClone(await handle(request))
    if (next && request.path.includes(`/${next.call}?`)) {
      next.damage(reply.body)
      next = undefined
    }
    return reply
  }
  const app = await openApp(host, { session: 's1' })

  for (const [name, call, damage, shows] of cases) {
    next = { call, damage }
    // The pushed change alone could arrive as an event. The host forgets its events, so that the
    // app needs a history page.
    if (call === 'history') {
      host.push('s1', 'thread/status/changed')
      host.forgetEvents('s1')
    }
    await app.waitFor(() => !next && (!shows || app.find('#approvals').textContent.includes(shows)), name)
    host.push('s1', 'item/completed', answer(name))
    await app.sees(name, '#message-list')
    await app.send(name)
    await app.waitFor(() => host.queuedTexts('s1').includes(name), `the message after "${name}"`)
  }
})

test('a malformed item costs at most its own row, live and in the history', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1' })
  const items = [
    { type: 'userMessage', content: null },
    { type: 'userMessage', content: '只有文字' },
    { type: 'userMessage', content: [{ type: 'image', path: null }, { type: 'mention', path: 7 }, 'x'] },
    { type: 'agentMessage', text: { parts: [] } },
    { type: 'reasoning', summary: '想', content: {} },
    { type: 'userMessage', content: [], sharedAuthor: 'x', localCommand: 7, text: 7 },
  ]
  for (const [id, item] of items.entries())
    host.push('s1', 'item/completed', { item: { id: `${id}`, ...item } })
  // Comes last, so seeing it means that the items before it did not stop the timeline.
  host.push('s1', 'item/completed', answer('后面的回答'))

  await app.sees('后面的回答')
  await app.reload('s1')
  await app.sees('后面的回答')
  assert.include(app.text('#message-list'), '只有文字')
})
