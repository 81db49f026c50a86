/*
 * Runs the theme script of the public folder from its text, without a browser, and checks what it
 * leaves on the root element. Small objects stand in for the page's globals, over a `stored`
 * record that the test owns. The table covers stored choices, unusable values and the native
 * part's word; the last check reads `stored` again after a run.
 */
import { readFileSync } from 'node:fs'
import { assert, test } from 'vitest'

const loader = readFileSync(new URL('../../public/assets/theme.js', import.meta.url), 'utf8')

/** Runs the loader in a page of its own, and gives what it has set on the root element. */
function load(stored: Record<string, string>, systemDark: boolean, native?: object) {
  const style = new Map<string, string>()
  const dataset: Record<string, string> = {}
  const documentElement = {
    dataset,
    style: { setProperty: (name: string, value: string) => style.set(name, value) },
  }
  const localStorage = {
    getItem: (key: string) => stored[key] ?? null,
    setItem: (key: string, value: string) => (stored[key] = value),
  }
  const matchMedia = () => ({ matches: systemDark, addEventListener: () => {} })
  // The parameters shadow globals of the same names, so a bare `document` or `localStorage` in the
  // script reaches the objects passed below.
  const run = new Function('window', 'document', 'localStorage', 'matchMedia', loader)
  run({ Native: native, addEventListener: () => {} }, { documentElement }, localStorage, matchMedia)
  const { theme, accent } = dataset
  return { theme, accent, color: style.get('--green'), glass: style.get('--glass-opacity') }
}

test('the first frame has the theme, the accent and the glass of the user', () => {
  const phone = { systemDark: () => false, themePreference: () => 'dark' }
  const cases: [
    stored: Record<string, string>,
    systemDark: boolean,
    native: object | undefined,
    look: object,
  ][] = [
    [{}, true, undefined, { theme: undefined, accent: 'blue', color: '#8bb8ff', glass: '0.62' }],
    [
      { theme: 'light', accent: 'rose' },
      true,
      undefined,
      { theme: 'light', accent: 'rose', color: '#b53d66' },
    ],
    [{ accent: 'purple', glassTransparency: '150' }, false, undefined, { accent: 'blue', glass: '0' }],
    [{ glassTransparency: 'abc' }, false, undefined, { glass: '0.62' }],
    [{ theme: '{"a":1}' }, true, undefined, { theme: undefined, color: '#8bb8ff' }],
    [{ theme: 'system' }, true, phone, { theme: 'light', color: '#2463d4' }],
  ]
  for (const [stored, systemDark, native, look] of cases) {
    // `include` compares only the keys that a case names, so the rose case says nothing of the
    // glass. A `glassTransparency` of 150 must end at opacity 0, and `abc` at 0.62, as with
    // nothing stored.
    assert.include(load(stored, systemDark, native), look, JSON.stringify(stored))
  }

  const stored: Record<string, string> = {}
  assert.equal(load(stored, false, phone).theme, 'dark')
  assert.equal(stored.theme, 'dark', "the native part's choice is taken over")
})
