/*
 * Drives the practice host through its request interface and checks what a client would see:
 * history, queue, approvals, long polls and ordered faults. Each test starts its own host, so no
 * state passes between them. Most requests go through ask, which insists on status 200; tests that
 * expect a refusal or a broken connection call handle directly. Agents work in the background, so
 * the tests follow them by polling for events, not by waiting a fixed time.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import type { EventBatch, HistoryPage, QueueEntry, QueueReceipt, SessionState } from '../../src/shell/types'
import { type PracticeHost, startHost } from '../host'
import { scripts } from './agents/scripts'
import { demoId } from './worlds/demo-id'

/**
 * Splits "GET /path" at the space. The call and the reply's body go into the failure message,
 * since a bare status would not tell which of many requests failed.
 */
async function ask<T>(host: PracticeHost, call: string, body?: unknown): Promise<T> {
  const [method = '', path = ''] = call.split(' ')
  const reply = await host.handle({ method, path, body })
  assert.equal(reply.status, 200, `${call}: ${JSON.stringify(reply.body)}`)
  return reply.body as T
}

/**
 * The text defaults to the id, so the queue tests can compare texts with short ids.
 */
const message = (id: string, text = id) => ({ id, text, images: [] })

/** Reads events until one of the method has come. */
async function until(host: PracticeHost, sid: string, method: string): Promise<EventBatch['events']> {
  // Collects from the first event on, so the result also has what came before the wanted method,
  // and perhaps later events of the same batch.
  const events: EventBatch['events'] = []
  while (!events.some(event => event.method === method)) {
    // Continues after the last event read, or from 0 at first. An empty batch leaves the position
    // alone and the loop polls again; if the method never comes, only the test's time limit ends
    // it.
    const after = events.at(-1)?.seq ?? 0
    const batch = await ask<EventBatch>(host, `GET /sessions/${sid}/events?after=${after}&wait_ms=600`)
    events.push(...batch.events)
  }
  return events
}

test('the pages of a long conversation join without a gap', async () => {
  const host = startHost()
  const items: string[] = []
  let page = await ask<HistoryPage>(host, `GET /sessions/${demoId('overhaul')}/history?before=0&limit=100`)
  // Pages are read from the newest backwards, so each older page goes in front of those already
  // read.
  items.unshift(...page.items.map(item => item.id))
  while (page.hasMore) {
    page = await ask(host, `GET /sessions/${demoId('overhaul')}/history?before=${page.before}&limit=100`)
    items.unshift(...page.items.map(item => item.id))
  }
  // Comparing the whole list in order shows a gap, a repeated item and a wrong order alike, over
  // 600 items read at most 100 at a time.
  assert.deepEqual(
    items,
    Array.from({ length: 600 }, (_, index) => `${demoId('overhaul')}-${index + 1}`),
  )
})

test('the demonstration shows sessions in every status and agents that wait for the user', async () => {
  const host = startHost()
  const sessions = await ask<SessionState[]>(host, 'GET /sessions?include_archived=true')
  const statuses = new Set(sessions.map(session => session.status))
  // The set keeps each status once, so 11 is the number of different ones; the message lists those
  // that were found.
  assert.equal(statuses.size, 11, [...statuses].join())
  const waiting = sessions.filter(session => session.request_count).map(session => session.id)
  // The found ids are sorted because the order of the session list is not the matter here. The
  // expected names must therefore stand in sorted order too.
  assert.deepEqual(waiting.sort(), ['login', 'nightly', 'release', 'tester'].map(demoId))
})

test('an agent answers in small pieces that make up the conversation', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const receipt = await ask<QueueReceipt>(host, 'POST /sessions/s1/queue', message('m1', '写一份报告'))
  assert.deepEqual([receipt.id, receipt.durable, receipt.displayInChat], ['m1', true, true])

  const events = await until(host, 's1', 'turn/completed')
  const pieces = events.filter(event => event.method === 'item/agentMessage/delta')
  const { items, cursor } = await ask<HistoryPage>(host, 'GET /sessions/s1/history?before=0')
  // More than 50 pieces shows that the reply is really streamed; the next check then joins them
  // and expects exactly the stored text.
  assert.ok(pieces.length > 50)
  assert.equal(items.at(-1)?.text, pieces.map(event => event.payload.delta).join(''))
  // The id that the client gave its message comes back on the history item, which lets a client
  // match the two.
  assert.equal(items[0]?.clientId, 'm1')
  // The history's cursor is the number of the last event, so a reader can go on from a loaded page
  // to the event stream without missing or repeating one.
  assert.equal(cursor, events.at(-1)?.seq)
})

test('a message is queued once, can be moved and edited, and reaches the agent in its new place', async () => {
  // The running turn keeps messages in the queue, where they can be moved and edited until
  // endTurn.
  const host = startHost({ sessions: [{ id: 's1', status: 'running' }] })
  // The second "a" is also answered with 200 but must not make a second entry, as when a client
  // repeats a request.
  for (const id of ['a', 'b', 'c', 'a']) await ask(host, 'POST /sessions/s1/queue', message(id))
  await ask(host, 'POST /sessions/s1/queue/c/top', {})
  const { queue } = await ask<{ queue: QueueEntry[] }>(host, 'POST /sessions/s1/queue/a/edit', {})
  const { revision } = queue.find(row => row.id === 'a')!
  const change = { ...message('a', 'a, besser'), queue_revision: revision }
  await ask(host, 'PUT /sessions/s1/queue/a', change)
  // Repeats the very same change. The first one used up its revision, so the repeat must be
  // refused.
  const stale = await host.handle({ method: 'PUT', path: '/sessions/s1/queue/a', body: change })
  assert.equal(stale.status, 409)
  await ask(host, 'DELETE /sessions/s1/queue/b')

  host.endTurn('s1')
  await until(host, 's1', 'queue/sent')
  // The queue goes from a, b, c to c, a, b by the move, and to c, a once b is deleted, with a in
  // its edited wording.
  assert.deepEqual(host.queuedTexts('s1'), ['c', 'a, besser'])
})

test('an agent waits for leave, and an interruption ends its wait', async () => {
  const host = startHost({ sessions: [{ id: 's1' }, { id: 's2' }] })
  for (const sid of ['s1', 's2']) {
    await ask(host, `POST /sessions/${sid}/queue`, message(sid, '需要审批'))
    // Polls from the session's latest event until the agent has asked, because a reply sent
    // earlier would have no request to answer.
    while (!host.session(sid).requests.length)
      await ask(host, `GET /sessions/${sid}/events?after=${host.session(sid).seq}&wait_ms=600`)
  }
  const [request] = host.session('s1').requests
  const { requestId } = request!.payload
  await ask(host, 'POST /sessions/s1/respond', { requestId, decision: 'accept', message_id: 'r1' })
  await ask(host, 'POST /sessions/s2/interrupt', {})

  // Both turns reach turn/completed; only the status inside tells the accepted one from the
  // interrupted one.
  const turns = await Promise.all(['s1', 's2'].map(sid => until(host, sid, 'turn/completed')))
  assert.deepEqual(
    turns.map(events => events.at(-1)?.payload.turn.status),
    ['completed', 'interrupted'],
  )
  // The interruption must also take away the open request, or the session would still seem to wait
  // for the user.
  assert.deepEqual(host.session('s2').requests, [])
})

test('every word of the guide has its agent, which comes to its end', async () => {
  // Words that are not listed here are expected to end as completed.
  const endings: Record<string, string> = { 失败: 'failed', 断线: 'disconnected' }
  for (const { word } of scripts) {
    // A new host for each word keeps the scripts apart, and the high speed keeps the long ones
    // within the test's time.
    const host = startHost({ sessions: [{ id: 's1', items: [{ text: '早些时候' }] }], speed: 1e6 })
    const session = host.session('s1')
    await ask(host, 'POST /sessions/s1/queue', message('m1', `请${word}`))
    // The session object is live: run stays set while the agent works, and its requests are read
    // afresh on each round. Accepting whatever is asked lets scripts with several questions reach
    // their end as well.
    while (session.run) {
      const { requestId } = session.requests[0]?.payload ?? {}
      const answer = { requestId, decision: 'accept', message_id: 'r1' }
      if (requestId) await ask(host, 'POST /sessions/s1/respond', answer)
      await ask(host, `GET /sessions/s1/events?after=${session.seq}&wait_ms=600`)
    }
    assert.equal(session.state.status, endings[word] ?? 'completed', word)
  }
})

test('a long poll ends with the first news, and when its caller goes away', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const path = '/sessions/s1/events?after=0&wait_ms=60000'
  // Not awaited, so the poll is already open when the event is pushed. With a wait of 60000 ms,
  // only the event can end it in time.
  const news = host.handle({ method: 'GET', path })
  host.push('s1', 'turn/plan/updated', { plan: [] })
  assert.equal(((await news).body as EventBatch).events.length, 1)

  const leaving = new AbortController()
  // Asks for events after 1 instead of 0. The event pushed above would otherwise answer the poll
  // at once, and there would be nothing left to abort.
  const gone = host.handle({ method: 'GET', path: path.replace('=0&', '=1&'), signal: leaving.signal })
  leaving.abort()
  await assert.rejects(gone, { name: 'AbortError' })
})

test('each fault happens as it was ordered', async () => {
  const host = startHost({ sessions: [{ id: 's1', status: 'running' }] })
  const send = (id: string) => host.handle({ method: 'POST', path: '/sessions/s1/queue', body: message(id) })

  // The faults differ in whether the message gets through: a refused one is not queued, while one
  // whose reply is lost is queued although the caller sees an error.
  host.fail('POST /sessions/s1/queue', 503, 'Wartung')
  assert.deepEqual(await send('refused'), { status: 503, body: { detail: 'Wartung' } })
  host.loseReply('POST /sessions/s1/queue')
  await assert.rejects(send('lost'), TypeError)
  const release = host.hold('POST /sessions/s1/queue')
  const held = send('held')
  // The held request races a timer of 20 ms; the timer's text winning shows that no reply came
  // before the release.
  assert.equal(
    await Promise.race([held, new Promise(resolve => setTimeout(resolve, 20, 'still held'))]),
    'still held',
  )
  release()
  assert.equal((await held).status, 200)
  host.offline = true
  await assert.rejects(send('offline'), TypeError)
  host.offline = false

  // Only the lost and the held message reached the queue; the refused and the offline one left no
  // trace.
  assert.deepEqual(host.queuedTexts('s1'), ['lost', 'held'])
  await host.received('POST /sessions/s1/queue', 3)
  // The reply for an unknown path names the method and the path, so that a misspelt call is easy
  // to find.
  const unknown = await host.handle({ method: 'GET', path: '/moon' })
  assert.match(JSON.stringify(unknown.body), /GET \/moon/)
})
