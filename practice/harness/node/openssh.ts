import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { connect, type Socket } from 'node:net'
import { tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import ssh2 from 'ssh2'
import { listen } from '../../../desktop/node/network'
import { findProgram, findPython } from '../../../scripts/programs'
import type { ProfileForm } from '../../../src/shell/bridge'

const programs = 'sh bash cat env grep head id mkdir ps sleep stty tail tmux uname yes'.split(' ')
const python = findPython() // slow to ask

const sftpServer = ['/usr/lib/openssh', '/usr/lib/ssh', '/usr/libexec/openssh', '/usr/libexec']
  .map(folder => join(folder, 'sftp-server'))
  .find(existsSync)

export const throwawayKey = () => ssh2.utils.generateKeyPairSync('ecdsa', { bits: 256 })

/**
 * The first of so many ports that were free a moment ago. They lie below those that the system gives to connections
 * and to whoever takes any: on a busy machine one of these would soon be taken again.
 */
export async function freePorts(count = 1): Promise<number> {
  const first = randomInt(20_000, 32_000)
  try {
    for (let port = first; port < first + count; port++) (await listen(port, () => {})).close()
    return first
  } catch {
    return freePorts(count)
  }
}

export interface SshdOptions {
  /** Lines of `sshd_config`. They count before our own: `['MaxSessions 10', 'AcceptEnv LANG']`. */
  config?: string[]
  /** The login shell, by its name or path, in place of this user's own: "fish". */
  shell?: string
}

/**
 * A real OpenSSH server for this user, with throwaway keys and a home folder of its own. Commands find only a few
 * programs. It is reached through a relay, which plays the network.
 *
 * It is as unkind as a hardened server: it takes no environment, and only two sessions on one connection. Everything
 * runs in the login shell, SFTP too, so what `.bashrc` in `home` prints or waits for is in the way. With
 * `ForceCommand` among the `config`, a login gets that alone, be it a menu or a refusal.
 */
export async function startOpenSsh({ config = [], shell }: SshdOptions = {}) {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'sshd-')))
  const [home, bin, hostKey] = [join(folder, 'home'), join(folder, 'bin'), join(folder, 'host-key')]
  const clientKey = throwawayKey()
  mkdirSync(join(home, '.ssh'), { recursive: true })
  mkdirSync(bin)
  for (const name of programs) symlinkSync(findProgram(name)!, join(bin, name))
  symlinkSync(python!, join(bin, 'python3'))
  writeFileSync(hostKey, throwawayKey().private, { mode: 0o600 })
  writeFileSync(join(home, '.ssh/authorized_keys'), clientKey.public)
  // Remote setup also looks where a login shell would, and /etc/profile leads to the real package manager.
  for (const name of ['.profile', '.zprofile']) writeFileSync(join(home, name), `export PATH=${bin}\n`)
  if (process.getuid?.() === 0) mkdirSync('/run/sshd', { recursive: true })
  if (shell) {
    writeFileSync(join(folder, 'shell'), shellScript(findProgram(shell) ?? shell), { mode: 0o755 })
    mkdirSync(join(home, '.config/fish'), { recursive: true }) // fish has its own word on the PATH
    writeFileSync(join(home, '.config/fish/config.fish'), `set -gx PATH ${bin}\n`)
    mkdirSync(join(home, '.local/share/fish/generated_completions'), { recursive: true }) // else it reads all manuals
  }

  const port = await freePorts()
  writeFileSync(
    join(folder, 'config'),
    `${config.join('\n')}
    ${shell ? `ForceCommand ${join(folder, 'shell')}` : ''}
    ListenAddress 127.0.0.1:${port}
    HostKey ${hostKey}
    PidFile none
    UsePAM no
    StrictModes no
    PasswordAuthentication no
    KbdInteractiveAuthentication no
    AuthorizedKeysFile ${home}/.ssh/authorized_keys
    MaxSessions 2
    MaxAuthTries 2
    SetEnv HOME=${home} TMUX_TMPDIR=${folder} PATH=${bin} ${shell ? 'SHLVL=1' : ''}
    Subsystem sftp ${sftpServer} -d ${home}\n`,
  )
  const sshd = spawn(findProgram('sshd')!, ['-D', '-e', '-f', join(folder, 'config')], { stdio: 'pipe' })
  await new Promise((resolve, reject) => {
    let log = ''
    sshd.stderr.on('data', text => (log += text).includes('Server listening') && resolve(log))
    sshd.on('exit', () => reject(new Error(`sshd has ended: ${log}`)))
  })

  const lines = new Set<Socket>()
  const relay = await listen(0, socket => {
    const onward = connect({ port, host: '127.0.0.1', noDelay: true }).on('error', () => socket.destroy())
    socket.pipe(onward).pipe(socket)
    lines.add(socket.on('close', () => onward.destroy()))
  })
  const socket = join(folder, `tmux-${process.getuid?.()}`, 'default')
  const tmux = (...words: string[]) =>
    spawnSync('tmux', ['-u', '-S', socket, ...words], { encoding: 'utf8' }).stdout

  return {
    home,
    form: {
      host: '127.0.0.1',
      port: relay.port,
      username: userInfo().username,
      auth: 'key',
      privateKey: clientKey.private,
    } satisfies Partial<ProfileForm>,
    /** In OpenSSH's own words. */
    fingerprint: () => execFileSync('ssh-keygen', ['-lf', hostKey], { encoding: 'utf8' }).split(' ')[1],
    tmux,
    /** Every connection breaks. New ones get through. */
    cut() {
      for (const line of lines) line.destroy()
    },
    /** Every connection falls silent, and nobody is told. New ones get through. */
    stall() {
      for (const line of lines) line.unpipe()
    },
    async stop() {
      relay.close()
      tmux('kill-server')
      sshd.kill()
      await once(sshd, 'exit')
      // A shell that ends writes its history. Unlike `rmSync`, this looks for new files at each try.
      await rm(folder, { recursive: true, force: true, maxRetries: 20 })
    },
  }
}

/** Runs a login shell as sshd does. The user's own one comes first, and reads no `.bashrc` at this SHLVL. */
const shellScript = (program: string) => `#!/bin/sh
command=$SSH_ORIGINAL_COMMAND
unset SSH_ORIGINAL_COMMAND SHLVL
export SHELL=${program}
[ -z "$command" ] && exec $SHELL -l
exec $SHELL -c "$command"
`
