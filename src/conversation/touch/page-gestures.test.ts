import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

test('two fingers set the size of the text, and the conversation goes on', async () => {
  const host = startHost({ sessions: [{ id: 's1', status: 'running', items: [{ text: '原因找到了。' }] }] })
  const app = await openApp(host, { session: 's1' })
  const size = () => app.window.getComputedStyle(app.find('.assistant .bubble')).fontSize
  await app.waitFor(() => size() === '14px')

  const one = await app.press('#messages')
  const other = await app.press('.assistant .bubble')
  const apart = app.find('#messages').getBoundingClientRect()
  await one.move(0, 20)
  assert.notEqual(size(), '14px')
  await one.move(0, apart.height) // farther than any hand
  assert.equal(size(), '28px')
  assert.equal(app.text('.font-size-bubble'), '28 px')
  await other.lift()
  await one.lift()

  host.push('s1', 'item/completed', { item: { id: 'new', type: 'agentMessage', text: '已经改好' } })
  await app.waitFor(() => app.text('#message-list').includes('已经改好'), 'the next message')
  await app.reload('s1')
  await app.waitFor(() => size() === '28px', 'the size that was chosen')
})

test('a flat swipe of some length opens and closes the drawer', async () => {
  const app = await openApp(startHost({ sessions: [{ id: 's1', items: [{ text: '好。' }] }] }), {
    session: 's1',
  })
  const isOpen = () => app.find('#sidebar').classList.contains('open')
  const cases: [across: number, along: number, opensOrCloses: boolean][] = [
    [47, 0, false],
    [60, 50, false],
    [-60, 0, false],
    [48, 0, true],
    [60, 0, false],
    [-60, 5, true],
  ]
  for (const [across, along, acts] of cases) {
    const before = isOpen()
    const finger = await app.press(before ? '#sidebar-history' : '.bubble')
    await finger.move(across / 2, along / 2)
    await finger.move(across / 2, along / 2)
    await finger.lift()
    assert.equal(isOpen() !== before, acts, `${across}, ${along}`)
    await new Promise(resolve => setTimeout(resolve, 200)) // it slides
  }
})
