/*
 * Follows one image from a failed load through a retry, the preview, a pinch in full screen and a
 * long press that saves it. Another session's images hang all the while, so the test also shows
 * that they don't hold this one up.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { practiceNative } from '../../../practice/native'
import { openApp } from '../../../practice/open-app'

const name = `${'0a'.repeat(16)}.png`
const drawing = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100" width="100" height="100"/>'

test('an image that failed comes at a touch, grows under the fingers, and is saved after a long press', async () => {
  const content = [{ type: 'localImage' as const, path: `/uploads/${name}` }]
  // Two different names of the same shape: '1' and '2', each repeated 32 times.
  const lost = [1, 2].map(digit => `${`${digit}`.repeat(32)}.png`)
  const host = startHost({
    sessions: [
      { id: 's1', items: [{ type: 'userMessage', text: '看图', content }] },
      {
        id: 's2',
        items: lost.map(path => ({ type: 'userMessage', content: [{ type: 'localImage', path }] })),
      },
    ],
  })
  // The bytes are an SVG drawing despite the .png name, and the type given here says so.
  host.world.uploads.set(name, { name, type: 'image/svg+xml', bytes: new TextEncoder().encode(drawing) })
  host.fail(`GET /sessions/s1/image-data/${name}`, 500)
  const calls = lost.map(image => `GET /sessions/s2/image-data/${image}`)
  for (const call of calls) host.hold(call) // for ever
  const native = practiceNative(host)
  const app = await openApp(host, { native, session: 's2' })
  // Both requests must be hanging before s1 is opened, or they would block nothing.
  await Promise.all(calls.map(call => host.received(call)))
  await app.window.openSession('s1')

  await app.tap('图片加载失败，点击重试')
  await app.waitFor(() => app.document.querySelector('.image-reference img'), 'the image')
  await app.tap('.image-reference button')
  await app.tap('.preview-image')
  // Waits for the unzoomed state, so that the first width is a sound base for the pinch.
  const image = await app.waitFor(() =>
    app.document.querySelector<HTMLElement>('#fullscreen-image img[style*="scale(1)"]'),
  )
  const width = () => Math.round(image.getBoundingClientRect().width)
  assert.equal(width(), 390) // as wide as the screen

  const first = await app.press('.fullscreen-image-stage')
  await first.move(-40, 0)
  // The first finger is 40 to the left when the second lands. Moving that one 40 to the right
  // makes the distance 80, so the scale is 80 / 40 = 2 and the width 390 * 2 = 780.
  const second = await app.press('.fullscreen-image-stage')
  await second.move(40, 0)
  await first.lift()
  await second.lift()
  assert.equal(width(), 780) // twice as far apart

  await app.tap('关闭全屏')
  assert.isNull(app.document.querySelector('#fullscreen-image'))
  assert.isTrue(app.find<HTMLDialogElement>('#modal').open)

  const finger = await app.press('.preview-image')
  await app.waitFor(() => app.document.querySelector('.image-save-menu'), 'the menu that saves')
  // Lifting the finger after the menu has come must not count as a tap, which would open the full
  // screen.
  await finger.lift()
  assert.isNull(app.document.querySelector('#fullscreen-image'))
  await app.tap('保存到本地')
  await app.sees('已保存到 Pictures/Vantle', '#toast')
  // The list must match whole: one call, with the image's name and the source that the preview
  // shows.
  assert.deepEqual(native.called('savePreviewImage'), [
    [name, app.find<HTMLImageElement>('.preview-image').src],
  ])
})
