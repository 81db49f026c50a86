import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'

export interface NeededProgram {
  /** Where it is, if it is there and whole. */
  find(): string | undefined
  /** Debian's packages that bring it. */
  packages: string[]
  beforeInstall?(): void
}

/** What the tests need besides Node. `npm test` installs what is missing, where it may. */
export const neededPrograms: Record<string, NeededProgram> = {
  Chromium: { find: findChromium, packages: ['chromium', 'fonts-noto-cjk'] },
  OpenSSH: { find: () => findProgram('sshd'), packages: ['openssh-server'], beforeInstall: keepSshdOff },
  tmux: { find: () => findProgram('tmux'), packages: ['tmux'] },
  dash: { find: () => findProgram('dash'), packages: ['dash'] },
  fish: { find: () => findProgram('fish'), packages: ['fish'] },
  Git: { find: () => findProgram('git'), packages: ['git'] },
  'Python 3.10 with venv': { find: findPython, packages: ['python3', 'python3-venv'] },
  'ssh-keygen': { find: () => findProgram('ssh-keygen'), packages: ['openssh-client'] },
  // macOS has neither: the tests in WebKit are left out there.
  ...(process.platform === 'linux' && {
    WebKitWebDriver: { find: () => findProgram('WebKitWebDriver'), packages: ['webkit2gtk-driver'] },
    Xvfb: { find: () => findProgram('Xvfb'), packages: ['xvfb'] },
  }),
}

/** Else Debian starts the server as soon as it is installed, and opens port 22. */
function keepSshdOff(): void {
  const file = '/etc/ssh/sshd_not_to_be_run'
  console.log(`Creating ${file}, so that no SSH server starts by itself.`)
  mkdirSync('/etc/ssh', { recursive: true })
  writeFileSync(file, '')
}

/** The path of the first of these programs that is there. Servers lie outside a user's `PATH`. */
export function findProgram(...names: string[]): string | undefined {
  const folders = [...(process.env.PATH ?? '').split(delimiter), '/usr/sbin']
  return names.flatMap(name => folders.map(folder => join(folder, name))).find(existsSync)
}

export function findChromium(): string | undefined {
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome']
  return process.env.CHROMIUM || findProgram(...names)
}

/** The interpreter itself: `python3` may be a version manager's script, which needs its own `PATH`. */
export function findPython(): string | undefined {
  const check = 'import ensurepip, sys; assert sys.version_info >= (3, 10); print(sys.executable)'
  return spawnSync('python3', ['-c', check], { encoding: 'utf8' }).stdout?.trim() || undefined
}
