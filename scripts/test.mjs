import { existsSync } from 'node:fs'
import { installPackages, run } from './setup.mjs'

// Everything that must hold before a change is done. Ends at the first failure, with its exit code.

const steps = [
  'npx --no-install tsc -b',
  'npx --no-install biome check',
  'npx --no-install vite build --logLevel warn',
  'node node_modules/vitest/vitest.mjs run', // npx would leave it running when it is ended
  'python3 -B src/servers/provisioning/run_tests.py',
]

/** No step takes so long, however busy the machine is. One that does stands still: a page may wait for ever. */
const minutes = 45

/** Debian's packages, where we may install them. */
function install(programs) {
  if (!programs.length || process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return
  const quiet = {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  }
  const packages = programs.flatMap(([, program]) => program.packages).join(' ')
  console.log(`Installing ${packages}…`)
  for (const [, program] of programs) program.beforeInstall?.()
  run('apt-get update -qq', quiet)
  run(`apt-get install -y -qq --no-install-recommends ${packages}`, quiet)
}

installPackages()
const { tsImport } = await import('tsx/esm/api')
const { neededPrograms } = await tsImport('./programs.ts', import.meta.url)
const missing = () => Object.entries(neededPrograms).filter(([, program]) => !program.find())

install(missing())
for (const [name, { packages }] of missing()) {
  console.error(`The tests need ${name}. On Debian: apt-get install ${packages.join(' ')}`)
  if (name === 'Chromium') console.error('Or name one: CHROMIUM=/path/to/chromium npm test')
  process.exitCode = 1
}
if (process.exitCode) process.exit()

for (const step of steps) {
  const begun = performance.now()
  const code = run(step, { timeout: minutes * 60_000 })
  if (code) {
    const late = performance.now() - begun >= minutes * 60_000
    console.error(late ? `Ended after ${minutes} minutes: ${step}` : `Failed: ${step}`)
    process.exit(code)
  }
}
