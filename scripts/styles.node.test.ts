/*
 * Reads the stylesheets as plain text, without a CSS parser, so both checks depend on how the
 * rules are laid out in lines and blocks.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { assert, test } from 'vitest'

// Chromium can't tell which new element such a rule concerns, so each one has its parent's subtree styled again.
test('no rule looks at a sibling that has neither class nor id', () => {
  // Matches `.list > li + li {`, where a bare `li` comes before the sign, but not `.row + .row {`.
  const bareSibling = /(^|[\s>])(\*|[a-z]+\d?) [+~] .*[{,]$/
  const rules = readdirSync('src', { recursive: true, encoding: 'utf8' })
    .filter(file => file.endsWith('.css'))
    .flatMap(file => readFileSync(`src/${file}`, 'utf8').split('\n'))
  assert.deepEqual(
    rules.filter(line => bareSibling.test(line)),
    [],
  )
})

test('the dark colours are the same, whether the person or the system asks for them', () => {
  const tokens = readFileSync('src/shell/frame/look/tokens.css', 'utf8')
  const colours = (selector: string) => {
    const [, block = ''] = tokens.split(`${selector} {`)
    return block.slice(0, block.indexOf('}')).match(/\S+:.*;/g)
  }
  const chosen = colours(':root[data-theme="dark"]')
  // A selector that isn't found gives null, and two nulls would count as equal below.
  assert.isNotNull(chosen)
  assert.deepEqual(colours(':root:not([data-theme="light"])'), chosen)
})
