import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'
import { findProgram, findPython } from '../../scripts/programs'
import type { SetupAction } from '../../src/shell/bridge'
import { type Exec, runHostSetup } from './host-setup'

const python = findPython()

/**
 * For tests: a host on which the setup script really runs. It has a home folder of its own, and on its `PATH`
 * only the `real` programs named and stand-ins, so that nothing reaches this computer's package manager.
 */
export function scratchHost(real = ['python3']) {
  const folder = mkdtempSync(join(tmpdir(), 'vantle-host-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const home = join(folder, '家 home')
  const bin = join(folder, 'bin')
  const record = join(folder, 'calls')
  for (const made of [home, bin]) mkdirSync(made)
  for (const name of ['sh', 'env', 'cat', 'ln', ...real]) {
    symlinkSync((name === 'python3' ? python : findProgram(name))!, join(bin, name))
  }

  function write(path: string, text: string, mode = 0o644): string {
    mkdirSync(dirname(path), { recursive: true })
    rmSync(path, { force: true }) // never through a link: it may lead to a real program
    writeFileSync(path, text, { mode })
    return path
  }

  /** A program that notes its call and then runs `script`. Outside `bin` it waits to be "installed". */
  function standIn(name: string, script = '', place = bin): string {
    return write(join(place, name), `#!/bin/sh\necho "${name} $*" >>${record}\n${script}\n`, 0o755)
  }
  write(join(bin, 'sudo'), '#!/bin/sh\nshift\n[ "$1" = true ] || exec "$@"\n', 0o755)

  const exec: Exec = (command, input, onOutput) =>
    new Promise(resolve => {
      // No locale, as over most SSH connections; and no newer Python makes up for that.
      const strict = { PYTHONUTF8: '0', PYTHONCOERCECLOCALE: '0' }
      const env = { HOME: home, PATH: bin, SHELL: join(bin, 'login'), ...strict }
      const child = spawn('/bin/sh', ['-c', `printf 'Welcome!'; ${command}`], { env, cwd: home })
      const said = { stdout: '', stderr: '' }
      child.stdout.setEncoding('utf8').on('data', text => {
        said.stdout += text
        onOutput?.(text)
      })
      child.stderr.setEncoding('utf8').on('data', text => (said.stderr += text))
      child.on('close', code => resolve({ code: code ?? 255, ...said }))
      child.stdin.on('error', () => {}).end(input)
    })

  return {
    folder,
    home,
    bin,
    exec,
    standIn,
    write: (name: string, text: string, mode?: number) => write(join(home, name), text, mode),
    read: (name: string) => readFileSync(join(home, name), 'utf8'),
    /** The calls of the stand-ins since the last look. */
    calls(matching = /./) {
      const calls = existsSync(record) ? readFileSync(record, 'utf8').split('\n') : []
      rmSync(record, { force: true })
      return calls.filter(call => matching.test(call))
    },
    setup: (action: SetupAction, body: object = {}) =>
      runHostSetup({ exec, windows: false }, action, body, () => {}),
  }
}
