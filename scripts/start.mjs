import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { installPackages, root } from './setup.mjs'

// Serves the desktop app on this machine, with the practice servers unless "desktop" is asked for. Needs nothing but
// Node.

const [entry = 'practice'] = process.argv.slice(2)

const changed = path => statSync(join(root, path)).mtimeMs

/** The app has been built, and nothing that it is made of has changed since. */
function isBuilt() {
  if (!existsSync(join(root, 'dist/index.html'))) return false
  const sources = ['src', 'public', 'desktop/core', 'desktop/page', 'practice/phone'].flatMap(folder =>
    readdirSync(join(root, folder), { recursive: true }).map(file => join(folder, file)),
  )
  const files = [...sources, 'index.html', 'practice/native-script.ts', 'vite.config.ts', 'package-lock.json']
  return Math.max(...files.map(changed)) < changed('dist/index.html')
}

/**
 * Vite allows one build at a time: while another start is at it, this one waits for what it makes. A build takes the
 * place of the old one when it is whole, and not if another start has been quicker: that one serves its own already.
 */
async function build() {
  console.error('Building the app…')
  const vite = join(root, 'node_modules/vite/bin/vite.js')
  const env = { ...process.env, NODE_ENV: 'production' } // whatever the user's shell says
  const fresh = join(root, '.vite/dist')
  while (!isBuilt()) {
    const words = ['build', '--outDir', fresh, '--emptyOutDir']
    const run = spawnSync(process.execPath, [vite, ...words], { cwd: root, encoding: 'utf8', env })
    if (run.status === 0) {
      const old = isBuilt() ? fresh : join(root, 'dist')
      rmSync(old, { recursive: true, force: true, maxRetries: 5 })
      if (old !== fresh) renameSync(fresh, old)
      return
    }
    if (!run.stderr.includes('Found another Vite build')) {
      console.error(run.stdout + run.stderr)
      process.exit(run.status ?? 1)
    }
    await setTimeout(1_000)
  }
}

installPackages()
if (!isBuilt()) await build()

// npm can be ended without a word to us: then the port must be free again.
const parent = process.ppid
setInterval(() => process.ppid !== parent && process.exit(), 1_000).unref()

const { register } = await import('tsx/esm/api')
register()
await import(`../${entry}/serve.ts`)
