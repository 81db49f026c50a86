import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

export const root = join(import.meta.dirname, '..')

/** Runs a command in the project's folder and gives its exit code. */
export function run(command, options = {}) {
  const [program, ...words] = command.split(' ')
  const windows = process.platform === 'win32' // npm and npx are scripts there
  const result = spawnSync(program, words, { cwd: root, stdio: 'inherit', shell: windows, ...options })
  if (result.error) console.error(result.error.message)
  return result.status ?? 1
}

/** Installs the packages, unless just these versions are there already. */
export function installPackages() {
  const read = file =>
    existsSync(join(root, file)) ? JSON.parse(readFileSync(join(root, file), 'utf8')) : {}
  const wanted = Object.entries(read('package-lock.json').packages)
  const { packages: installed = {} } = read('node_modules/.package-lock.json')
  // Optional packages are for other machines.
  const missing = ([path, { version, optional }]) => path && !optional && installed[path]?.version !== version
  if (!wanted.some(missing)) return
  console.error('Installing packages…')
  const code = run('npm ci --no-audit --no-fund --loglevel=error', { stdio: ['ignore', 2, 2] })
  if (code) process.exit(code)
}
