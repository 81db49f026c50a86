import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { tmpdir, userInfo } from 'node:os'
import { join } from 'node:path'
import ssh2 from 'ssh2'
import { listen } from '../../../desktop/node/network'
import { findProgram, findPython } from '../../../scripts/programs'
import type { ProfileForm } from '../../../src/shell/bridge'

const programs = ['sh', 'bash', 'cat', 'env', 'head', 'id', 'sleep', 'stty', 'tmux', 'uname', 'yes']

export const throwawayKey = () => ssh2.utils.generateKeyPairSync('ecdsa', { bits: 256 })

/** A port that was free a moment ago. */
export async function freePort(wanted = 0): Promise<number> {
  const { port, close } = await listen(wanted, () => {})
  close()
  return port
}

/**
 * A real OpenSSH server for this user, with throwaway keys and a home folder of its own. Commands find only a few
 * programs. It is reached through a relay, which plays the network.
 */
export async function startOpenSsh() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'sshd-')))
  const [home, bin, hostKey] = [join(folder, 'home'), join(folder, 'bin'), join(folder, 'host-key')]
  const clientKey = throwawayKey()
  mkdirSync(join(home, '.ssh'), { recursive: true })
  mkdirSync(bin)
  for (const name of programs) symlinkSync(findProgram(name)!, join(bin, name))
  symlinkSync(findPython()!, join(bin, 'python3'))
  writeFileSync(hostKey, throwawayKey().private, { mode: 0o600 })
  writeFileSync(join(home, '.ssh/authorized_keys'), clientKey.public)
  // Remote setup also looks where a login shell would, and /etc/profile leads to the real package manager.
  for (const name of ['.profile', '.zprofile']) writeFileSync(join(home, name), `export PATH=${bin}\n`)
  if (process.getuid?.() === 0) mkdirSync('/run/sshd', { recursive: true })

  const port = await freePort()
  writeFileSync(
    join(folder, 'config'),
    `ListenAddress 127.0.0.1:${port}
    HostKey ${hostKey}
    PidFile none
    UsePAM no
    StrictModes no
    PasswordAuthentication no
    KbdInteractiveAuthentication no
    AuthorizedKeysFile ${home}/.ssh/authorized_keys
    AcceptEnv LANG
    SetEnv HOME=${home} TMUX_TMPDIR=${folder} PATH=${bin}
    Subsystem sftp internal-sftp -d ${home}\n`,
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
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
