/*
 * Drives the option picker through the whole app on a practice host. One test follows a choice by
 * long press, tap and keys; the other follows a notice as dialogs open and close around it.
 */
import { assert, test } from 'vitest'
import { makeOlder } from '../../../practice/harness/older-browser'
import { startHost } from '../../../practice/host'
import { practiceNative } from '../../../practice/native'
import { openApp } from '../../../practice/open-app'

test('a choice shows its full path when it is held, and is taken by a tap or found by keys', async () => {
  const projects = ['acme-web', 'billing', 'data-import'].map(name => {
    return { id: name, name, path: `/srv/apps/customers/north/${name}` }
  })
  const host = startHost({ projects, sessions: [{ id: 's1' }] })
  const native = practiceNative(host)
  native.sharedFiles = { id: 'b1', count: 1, busy: false, largest: 1 }
  const app = await openApp(host, { native })
  const trigger = () => app.find('#share-target + .select-trigger')
  const picker = app.find<HTMLDialogElement>('#option-picker')
  const path = () => app.document.querySelector('#project-path-preview')?.textContent

  await app.tap('服务器目录')
  await app.tap(trigger())
  const finger = await app.press('.option-choice[data-full-path$=billing]')
  await app.waitFor(() => path() === projects[1]!.path)
  await finger.lift()
  assert.isTrue(picker.open, 'a long press chooses nothing')

  await app.tap('.option-choice[data-full-path$=billing]')
  assert.isFalse(picker.open)
  // The path bubble goes with the picker: its `close` handler hides it.
  assert.isUndefined(path())
  assert.include(trigger().textContent, 'billing')
  assert.equal(app.document.activeElement, trigger())

  await app.tap(trigger())
  const focused = () => app.document.activeElement as HTMLElement
  const press = (key: string) =>
    focused().dispatchEvent(new app.window.KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  // The picker opens with the focus on the chosen option, so the keys start from there.
  assert.include(focused().textContent, 'billing')
  press('End')
  // From the last of n choices, ArrowDown gives n % n, which is 0.
  press('ArrowDown')
  assert.equal(focused(), app.find('.option-choice'), 'the first follows the last')
})

test('a notice stands in the topmost dialog, where it is read out, and does not go with it', async () => {
  for (const prepare of [undefined, makeOlder]) {
    const host = startHost({ sessions: [{ id: 's1' }] })
    const native = practiceNative(host)
    native.sharedFiles = { id: 'b1', count: 1, busy: false, largest: 1 }
    const app = await openApp(host, { native, prepare })
    await app.tap('服务器目录')
    await app.choose('#share-target', '指定其他目录')
    await app.sees('选择上传目录', '#modal-title')
    app.window.handleBack()
    const wait = app.window.setTimeout.bind(app.window)
    // Only the timer with the notice's own 4,200 ms is stretched, to a minute, so that the notice
    // can't go away while the test looks for it. The number must stay equal to `toastTime` in
    // notices.ts, or nothing is stretched.
    const setTimeout = (run: () => void, ms: number) => wait(run, ms === 4_200 ? 60_000 : ms)
    Object.assign(app.window, { setTimeout }) // however busy the machine is
    await app.tap('#share-submit')
    await app.tap('#share-target + .select-trigger')
    const place = () => app.find('#toast:not([hidden])').closest('dialog')?.id
    // `positionToast` takes the last open dialog in document order, so the picker must stand after
    // `modal` in the page.
    assert.equal(place(), 'option-picker')
    app.window.handleBack()
    // A dialog's `close` event comes a little after the closing, and only then does the notice
    // move: hence the wait.
    await app.waitFor(() => place() === 'modal', 'the notice in the dialog below')
    app.close()
  }
})
