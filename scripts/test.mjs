import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { installPackages, run } from './setup.mjs'

// Everything that must hold before a change is done. Ends at the first failure, with its exit code.

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome']

function findChromium() {
  if (process.env.CHROMIUM) return process.env.CHROMIUM
  const folders = (process.env.PATH ?? '').split(delimiter)
  return names.flatMap(name => folders.map(folder => join(folder, name))).find(existsSync)
}

/** Debian's package, where we may install it. */
function installChromium() {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return
  const quiet = {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  }
  console.log('Installing Chromium…')
  run('apt-get update -qq', quiet)
  run('apt-get install -y -qq --no-install-recommends chromium', quiet)
}

installPackages()
if (!findChromium()) installChromium()
const chromium = findChromium()
if (!chromium) {
  console.error('The tests need Chromium: install it, or name one with CHROMIUM=/path/to/chromium npm test.')
  process.exit(1)
}

for (const step of ['tsc -b', 'biome check', 'vite build --logLevel warn', 'vitest run']) {
  const code = run(`npx --no-install ${step}`, { env: { ...process.env, CHROMIUM: chromium } })
  if (code) {
    console.error(`Failed: ${step}`)
    process.exit(code)
  }
}
