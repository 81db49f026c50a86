import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { patiently } from '../core-page'
import { freePorts } from './openssh'

/**
 * A screen that nobody sees, and on it the browser's driver. Both live as long as our end of the pipe that the last
 * `read` waits at: also a test that is killed leaves nothing behind.
 */
const programs = `
  mkfifo display
  Xvfb -displayfd 3 -screen 0 1600x1200x24 -nolisten tcp 3>display &
  read -r display <display
  DISPLAY=:$display WebKitWebDriver --port=$1 &
  read -r end
  trap : TERM
  kill 0
  wait
  rm -rf "$2"
`

/** The window has a bar, which would make it wider than a phone. */
const narrow = '* { min-width: 0; padding: 0; border-width: 0; -gtk-icon-source: none }'

/** The keys that write nothing, as the WebDriver standard numbers them. */
const keys: Record<string, string> = {
  Backspace: '\uE003',
  Tab: '\uE004',
  Enter: '\uE006',
  Shift: '\uE008',
  Control: '\uE009',
  Alt: '\uE00A',
  Escape: '\uE00C',
  PageUp: '\uE00E',
  PageDown: '\uE00F',
}

/** The first element that can be seen, has this text and fits the selector. */
const seen = `
  const [selector, text] = arguments
  return [...document.querySelectorAll(selector)].find(element =>
    element.checkVisibility({ checkVisibilityCSS: true }) && element.textContent.includes(text))
`

/** Whether the element is where it was two frames ago. */
const standsStill = `
  const [element, tell] = arguments
  const place = () => JSON.stringify(element.getBoundingClientRect())
  const before = place()
  requestAnimationFrame(() => requestAnimationFrame(() => tell(place() === before)))
`

/** Opens a page in Safari's engine, which ends with the test. Clicks and keys come as a person's do. */
export async function openWebKit(url: string, { width, height } = { width: 390, height: 844 }) {
  const home = mkdtempSync(join(tmpdir(), 'webkit-'))
  const look = join(home, '.config/gtk-3.0')
  mkdirSync(look, { recursive: true })
  writeFileSync(join(look, 'gtk.css'), narrow)
  const port = await freePorts()
  const child = spawn('sh', ['-c', programs, 'sh', String(port), home], {
    cwd: home,
    detached: true, // a group of its own, which ends as a whole
    stdio: ['pipe', 'ignore', 'ignore'],
    env: {
      PATH: process.env.PATH,
      LANG: 'C.UTF-8',
      HOME: home,
      DBUS_SESSION_BUS_ADDRESS: 'disabled:', // else GTK may start a bus that nobody ends
      WEBKIT_DISABLE_COMPOSITING_MODE: '1',
      WEBKIT_DISABLE_SANDBOX_THIS_IS_DANGEROUS: '1', // root can have none, and the pages are our own
    },
  })
  onTestFinished(async () => {
    child.stdin.end()
    await once(child, 'exit')
  })

  /** Speaks WebDriver. */
  async function ask<T>(path: string, body?: object): Promise<T> {
    const reply = await fetch(`http://127.0.0.1:${port}${path}`, {
      method: body ? 'POST' : 'GET',
      body: JSON.stringify(body),
    })
    const { value } = await reply.json()
    if (!reply.ok) throw new Error(`${value.error}: ${value.message}`)
    return value
  }

  await expect.poll(() => ask('/status').then(Boolean, () => false), patiently).toBe(true)
  const { sessionId } = await ask<{ sessionId: string }>('/session', { capabilities: {} })
  const session = `/session/${sessionId}`
  const run = <T>(script: string, ...args: unknown[]) => ask<T>(`${session}/execute/sync`, { script, args })
  const pressKeys = (actions: object[]) =>
    ask(`${session}/actions`, { actions: [{ type: 'key', id: 'keyboard', actions }] })

  const page = {
    run,
    /** Speaks WebDriver in this session: `ask('/refresh', {})`. */
    ask: <T>(path: string, body?: object) => ask<T>(session + path, body),

    /** Waits until it can be seen. */
    shows: (selector: string, text = '') =>
      expect
        .poll(() => run(seen, selector, text), { ...patiently, message: `${selector} ${text}` })
        .toBeTruthy(),

    /** Waits until it stands still and nothing else lies over it. */
    async click(selector: string, text = ''): Promise<void> {
      const press = async () => {
        const element = await run<Record<string, string> | null>(seen, selector, text)
        if (!element) return 'is not there'
        const still = await ask(`${session}/execute/async`, { script: standsStill, args: [element] })
        if (!still) return 'moves'
        return ask(`${session}/element/${Object.values(element)[0]}/click`, {})
      }
      await expect.poll(press, { ...patiently, message: `${selector} ${text}` }).toBeNull()
    },

    /** Into whatever has the focus. */
    type: (text: string) =>
      pressKeys(
        [...text].flatMap(value => [
          { type: 'keyDown', value },
          { type: 'keyUp', value },
        ]),
      ),

    /** "Escape", "Control+a" */
    press(chord: string) {
      const pressed = chord.split('+').map(key => keys[key] ?? key)
      return pressKeys([
        ...pressed.map(value => ({ type: 'keyDown', value })),
        ...pressed.toReversed().map(value => ({ type: 'keyUp', value })),
      ])
    },
  }

  const size = (rect: object) => ask(`${session}/window/rect`, rect)
  await size({ width, height })
  const [innerWidth, innerHeight] = await run<[number, number]>('return [innerWidth, innerHeight]')
  await size({ width: 2 * width - innerWidth, height: 2 * height - innerHeight })
  await page.ask('/url', { url })
  return page
}
