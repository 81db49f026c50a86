/*
 * Drives the whole app against a practice host and judges touch and mouse in the terminal by the
 * rows on screen, the text copied and the input sent. Both tests begin with `openTerminal`, whose
 * measured cell size turns distances in cells into pixels. Within a test the steps build on each
 * other: the screen, the modes that were printed and the calls recorded so far carry over to the
 * next step.
 */
import { assert, test } from 'vitest'
import {
  hold,
  openShell,
  screenRows,
  terminalShows,
  typeByThumb,
  typeText,
} from '../../../practice/harness/terminal-steps'
import { mouseAt } from '../../../practice/harness/touches'
import { startHost } from '../../../practice/host'
import { practiceNative } from '../../../practice/native'
import { type App, openApp } from '../../../practice/open-app'

const surface = '.xterm-screen'

async function openTerminal() {
  const host = startHost({ sessions: [] })
  const native = practiceNative(host)
  const app = await openApp(host, { native })
  await app.tap('#nav-terminal')
  const shell = await openShell(app, native)
  // The cell size below divides by the column count, so it is measured only after the terminal has
  // been fitted to the narrow screen.
  await app.waitFor(() => shell.columns < 80, 'the fit')
  const { width, height } = app.find(surface).getBoundingClientRect()
  return { app, native, shell, cell: { width: width / shell.columns, height: height / shell.rows } }
}

/** A finger goes down the screen, all within one task: no busy machine makes a long press of it. */
function swipe(app: App, pixels: number, { rest }: { rest: boolean }): void {
  const target = app.find(surface)
  const send = (type: string, clientY: number, timeStamp: number) => {
    const touch = new app.window.Touch({ identifier: 1, target, clientX: 100, clientY })
    const touches = type === 'touchend' ? [] : [touch]
    const event = new app.window.TouchEvent(type, {
      touches,
      changedTouches: [touch],
      bubbles: true,
      cancelable: true,
    })
    // `timeStamp` has only a getter on the prototype, so an own property covers it. The gesture
    // takes its speed and its rest from this value, not from the real clock.
    target.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }))
  }
  send('touchstart', 200, 0)
  send('touchmove', 200 + pixels, 20)
  // The last move was at 20 ms. Lifting at 200 makes a rest of 180 ms, above the limit of 90, so
  // nothing is thrown. Lifting at 30 leaves 10 ms, and a fling follows.
  send('touchend', 200 + pixels, rest ? 200 : 30)
}

test("a finger scrolls the history, or the program that tracks the mouse, and is never that program's click", async () => {
  const { app, native, shell, cell } = await openTerminal()
  const top = () => Number(screenRows(app)[0])
  const hasKeyboard = () => app.document.activeElement?.matches('.xterm textarea')
  shell.print(`${Array.from({ length: 500 }, (_, line) => `\r\n${line}`).join('')}\r\n末尾`)
  await terminalShows(app, '末尾')
  const newest = top()
  await app.tap(surface)
  await app.waitFor(hasKeyboard)

  // Moving down by 5.5 rows gives five whole lines towards older output. The half row keeps
  // rounding of pixels from turning five into four.
  swipe(app, 5.5 * cell.height, { rest: true })
  await app.waitFor(() => top() === newest - 5)
  assert.isFalse(hasKeyboard())
  swipe(app, 5.5 * cell.height, { rest: false })
  // The two swipes by themselves account for ten lines, so more than twenty can only come from the
  // fling.
  await app.waitFor(() => top() < newest - 20, 'the fling')
  await app.tap('#terminal-bottom')
  await app.waitFor(() => top() === newest && !app.find('#terminal-bottom').checkVisibility())

  // Switches to the alternate screen, then turns on mouse tracking and the SGR coding of its
  // reports.
  shell.print('\x1b[?1049h\x1b[?1000h\x1b[?1006h全屏')
  await terminalShows(app, '全屏')
  await app.tap(surface)
  await app.waitFor(hasKeyboard)
  swipe(app, 3.5 * cell.height, { rest: true })
  // Cuts column, row and final letter from each report, which leaves the button code 64, the wheel
  // turned up.
  const reports = () => native.called('sshInput').map(([, text]) => String(text).replace(/\d+;\d+M/g, ''))
  // Three notches in a single call show that the reports leave as one batch. A click reported for
  // the tap above would add another entry.
  assert.deepEqual(reports(), ['\x1b[<64;'.repeat(3)])

  await app.tap('#terminal-scroll-mode')
  await app.tap('终端历史')
  // In history mode the same swipe moves the emulator's own view, so the count of reports stays at
  // one.
  swipe(app, 3.5 * cell.height, { rest: true })
  assert.lengthOf(reports(), 1)
})

test('a held word is selected whole, also in wide characters, and its handles widen it', async () => {
  const { app, native, shell, cell } = await openTerminal()
  const copied = () => native.called('copy').at(-1)?.[0]
  const toolbar = () => app.find('#terminal-context')
  // The middle of the screen, where the finger lands, is in "你好世界".
  shell.print(
    `\x1b[H\x1b[2J${`\r\n${'左边 '.padStart(Math.floor(shell.columns / 2) - 6)}你好世界ab 下一个`.repeat(shell.rows)}`,
  )
  await terminalShows(app, '下一个')

  await hold(app, surface, toolbar)
  await app.tap('#terminal-context-copy')
  assert.equal(copied(), '你好世界ab')

  await hold(app, surface, toolbar)
  await app.tap('#terminal-context-select')
  const dragEnd = async (cells: number) => {
    const finger = await app.press('.selection-handle[data-side="end"]')
    await finger.move(0, 30) // beyond what the browser takes for a tremble
    await finger.move(cells * cell.width, -30)
    await finger.lift()
    await app.tap('#terminal-selection-copy')
  }
  // Behind "ab" come a space and the two cells of "下", so 3.5 cells reach the first half of "一".
  // The selection then takes in its second half as well.
  await dragEnd(3.5) // into the first half of "一"
  assert.equal(copied(), '你好世界ab 下一')
  // Far left of the start the end stops one cell behind it, in the middle of "你", and is widened
  // to the whole character.
  await dragEnd(-20)
  assert.equal(copied(), '你')
  await app.tap('#terminal-selection-close')

  // An address over many rows, at whose ends not every wide character has room.
  const address = `https://vantle.test/${'登录a'.repeat((shell.columns * shell.rows * 0.7) / 5)}`
  // "登录a" is five cells wide, hence the division by 5: the address fills about 70 percent of the
  // screen, and the finger in the middle lands on it.
  shell.print(`\x1b[H\x1b[2J打开 ${address} 继续`)
  await terminalShows(app, '继续')
  await hold(app, surface, toolbar)
  await app.tap('#terminal-context-copy')
  assert.equal(copied(), address)

  // A mouse selects with Shift what a program on the screen would else take for its own.
  shell.print('\x1b[H\x1b[2J\x1b[?1000h\x1b[?1006h两个 词语 末尾')
  await terminalShows(app, '末尾')
  const { left, top } = app.find(surface).getBoundingClientRect()
  const mouse = (type: string, cells: number, button: object) =>
    mouseAt(app.window, left + cells * cell.width, top + 5, type, { clickCount: 1, ...button })
  /** The mouse comes to rest just behind the last of nine cells. */
  async function selectByMouse(): Promise<void> {
    await mouse('mousePressed', 0.1, { button: 'left', modifiers: 8 })
    await mouse('mouseMoved', 9.3, { button: 'left', buttons: 1 })
    await mouse('mouseReleased', 9.3, { button: 'left' })
  }
  // The selection covers columns 0 to 8. A right click at 1 is inside it, and one at 9.3 still
  // counts, because `isSelected` accepts the column just behind the end.
  for (const cells of [9.3, 1]) {
    // Needed in each round, since copying from the toolbar clears the selection outside selection
    // mode.
    await selectByMouse()
    for (const type of ['mousePressed', 'mouseReleased']) await mouse(type, cells, { button: 'right' })
    await app.tap('#terminal-context-copy')
    assert.equal(copied(), '两个 词语')
  }

  // What an input method writes over it deletes nothing, not even where somebody has typed the same.
  await app.tap(surface)
  await typeText('两个 词语')
  await selectByMouse()
  await typeByThumb('', ['n', 'ni'])
  await typeText('你')
  await app.waitFor(() => shell.received.includes('你'))
  // Compares the whole input, so a deletion sent along with the new character would fail here
  // although the wait above has passed.
  assert.equal(shell.received, '两个 词语你')
  shell.received = ''

  await app.tap('#nav-home')
  assert.isNull(app.document.querySelector('.selection-handle'))
  assert.equal(shell.received, '')
})
