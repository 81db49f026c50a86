import { existsSync } from 'node:fs'
import { installPackages, run } from './setup.mjs'

// Everything that must hold before a change is done. Ends at the first failure, with its exit code.

const steps = [
  'npx --no-install tsc -b',
  'npx --no-install biome check',
  'npx --no-install vite build --logLevel warn',
  'npx --no-install vitest run',
  'python3 -B src/servers/provisioning/run_tests.py',
]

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
  const code = run(step)
  if (code) {
    console.error(`Failed: ${step}`)
    process.exit(code)
  }
}
