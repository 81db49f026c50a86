/*
 * Plays touches with one and two fingers on a running app and checks who acts on them: the text
 * size, the browser or the drawer. Results are read from computed styles, classes and positions on
 * the page, so the style sheet is tested along with the listeners.
 */
import { assert, test } from 'vitest'
import { touch } from '../../../practice/harness/touches'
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
  // The distance would ask for a far larger font, so this shows the upper limit, which the bubble
  // must name too.
  await one.move(0, apart.height) // farther than any hand
  assert.equal(size(), '28px')
  assert.equal(app.text('.font-size-bubble'), '28 px')
  await other.lift()
  await one.lift()

  host.push('s1', 'item/completed', { item: { id: 'new', type: 'agentMessage', text: '已经改好' } })
  await app.waitFor(() => app.text('#message-list').includes('已经改好'), 'the next message')
  // After a reload the size can only come from what was stored.
  await app.reload('s1')
  await app.waitFor(() => size() === '28px', 'the size that was chosen')
})

test('what two fingers are on stays there while the text grows and shrinks', async () => {
  const code = Array.from({ length: 200 }, (_, line) => `这是代码的第 ${line} 行`).join('\n')
  const text = `${'先说原因。\n\n'.repeat(60)}\`\`\`\n${code}\n\`\`\`\n\n|表格|\n|-|\n${'|表格里的一行|\n'.repeat(60)}`
  const app = await openApp(startHost({ sessions: [{ id: 's1', items: [{ text }] }] }), { session: 's1' })
  const { document, window } = app
  await app.sees('表格里的一行')
  const [x, y] = [60, 400]

  // The last row puts the list at its end, where a view might follow the text; the others lie in
  // the middle of paragraphs, code and table.
  for (const selector of ['tr:last-child', 'p:nth-child(30)', 'pre', 'tr:nth-child(30)']) {
    app.find(`.bubble ${selector}`).scrollIntoView({ block: 'center' })
    const isAtEnd = selector === 'tr:last-child'
    // The button for scrolling down is hidden at the end and visible elsewhere, so it tells when
    // the list has arrived.
    await app.waitFor(() => app.find('#scroll-down').checkVisibility() !== isAtEnd, 'the list to have moved')
    // The caret is taken halfway between the fingers, at 400 between 300 and 500. It stays bound
    // to its character, so its top shows how far the text has drifted.
    const read = document.caretPositionFromPoint(x, y)!
    const place = () => read.getClientRect()!.top
    const before = place()
    const one = touch(window, x, y - 100)
    const other = touch(window, x, y + 100)
    // The fingers start 200 px apart. Moving each 80 px outwards makes 360, and 14 * 360 / 200 =
    // 25.2 gives 25 px; moving them back gives 14 again.
    for (const apart of [80, -80]) {
      await one.move(0, -apart)
      await other.move(0, apart)
      assert.equal(window.getComputedStyle(app.find('.bubble')).fontSize, apart > 0 ? '25px' : '14px')
      await new Promise(requestAnimationFrame)
      await new Promise(requestAnimationFrame) // by then a view that follows its end would have moved
      assert.closeTo(place(), before, 20, `${selector}, ${apart}`)
    }
    await one.lift()
    await other.lift()
  }
})

test('on an enlarged page the fingers are left to the browser', async () => {
  const app = await openApp(startHost({ sessions: [{ id: 's1', items: [{ text: '好。' }] }] }), {
    session: 's1',
  })
  const taken: boolean[] = []
  // A pinch that is taken stops at the document and never reaches the window, so the three entries
  // expected below also prove that none was taken.
  app.window.addEventListener('touchstart', event => taken.push(event.defaultPrevented))
  const enlarge = (scale: number) => {
    const viewport = app.window.visualViewport!
    // The scale is read again at a resize event, so it must be replaced before the event is sent.
    Object.defineProperty(viewport, 'scale', { value: scale, configurable: true })
    viewport.dispatchEvent(new Event('resize'))
  }
  const touchAction = () => app.window.getComputedStyle(app.find('#messages')).touchAction

  enlarge(1.5)
  assert.equal(touchAction(), 'auto')
  const finger = await app.press('.assistant .bubble')
  // On a page of normal size these flat 60 px would open the drawer.
  await finger.move(60, 0)
  await finger.lift()
  assert.isFalse(app.find('#sidebar').classList.contains('open'))
  const one = await app.press('.assistant .bubble')
  const other = await app.press('#messages')
  await other.lift()
  await one.lift()
  assert.deepEqual(taken, [false, false, false])

  enlarge(1)
  assert.equal(touchAction(), 'pan-x pan-y')
  await (await app.press('.assistant .bubble')).lift()
  assert.isTrue(taken.at(-1))
})

test('a flat swipe of some length opens and closes the drawer', async () => {
  const app = await openApp(startHost({ sessions: [{ id: 's1', items: [{ text: '好。' }] }] }), {
    session: 's1',
  })
  const isOpen = () => app.find('#sidebar').classList.contains('open')
  // The cases build on each other: 47 is too short, 60 by 50 too steep since 1.3 * 50 = 65, and
  // -60 cannot open a closed drawer. Then 48 opens it, 60 cannot open it again, and -60 closes it.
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
    // An open drawer can be swiped shut only from itself or its shade, so the finger starts there.
    const finger = await app.press(before ? '#sidebar-history' : '.bubble')
    await finger.move(across / 2, along / 2)
    await finger.move(across / 2, along / 2)
    await finger.lift()
    assert.equal(isOpen() !== before, acts, `${across}, ${along}`)
    await new Promise(resolve => setTimeout(resolve, 200)) // it slides
  }
})
