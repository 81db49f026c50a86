import { lineFailure } from '../../desktop/core/failure'
import type { Listener, Machine } from '../../desktop/core/platform'
import type { Connector, ConnectorOptions } from '../connector/connector'
import { furnishedDisk } from '../connector/disk/contents'
import type { Disk } from '../connector/disk/disk'
import { diskFiles } from './disk-files'
import { answerHttp } from './http'
import { addressOf, madeUpFingerprint, type ServerSeed } from './seed'
import { type MadeUpSetup, madeUpSetup } from './setup/setup'
import type { MadeUpShell } from './terminal/shell'
import { madeUpTerminal, type Terminal } from './terminal/terminal'

/** A server that exists in memory alone. A test may change any of this, at any time. */
export interface MadeUpMachine<Host extends Connector = Connector> {
  seed: ServerSeed
  address: string
  hostKey: string
  reachable: boolean
  /** Null on a bare host. */
  connector: Host | null
  /** Puts a practice connector on it, in place of the one that it has. */
  startConnector(options?: ConnectorOptions): Host
  /** Public keys that may log in. */
  authorized: Set<string>
  setup: MadeUpSetup
  /** It has tmux while `setup.records.tools` has. */
  terminal: Terminal
  /** Every made-up shell that has been opened on it, oldest first. */
  shells: MadeUpShell[]
  /** The same that its connector shows. */
  readonly disk: Disk
  files: Machine['files']
  /** Takes a port of this computer for a forward. */
  listen(port: number): Promise<Listener>
  /** Drops every login, as a network that fails. */
  cut(): void
  /** For whoever has got past host key and credentials. */
  logIn(): Machine
}

/** `start` makes its connectors: a test makes ones that it can hold and fail. */
export function madeUpMachine<Host extends Connector>(
  seed: ServerSeed,
  start: (options: ConnectorOptions) => Host,
  connector = seed.connector === null ? null : start(seed.connector ?? {}),
): MadeUpMachine<Host> {
  const logins = new Set<Machine>()
  let bareDisk: Disk | undefined
  const machine: MadeUpMachine<Host> = {
    seed,
    address: addressOf(seed),
    hostKey: madeUpFingerprint(addressOf(seed)),
    reachable: seed.reachable ?? true,
    connector,
    startConnector: (options = { sessions: [] }) => (machine.connector = start(options)),
    authorized: new Set(),
    setup: madeUpSetup(seed, () => machine),
    terminal: madeUpTerminal({
      host: seed.id,
      disk: () => machine.disk,
      world: () => machine.connector?.world,
      hasTmux: () => seed.system !== 'windows' && Boolean(machine.setup.records.tools.tmux),
      opened: shell => machine.shells.push(shell),
    }),
    shells: [],
    get disk() {
      return machine.connector?.world.disk ?? (bareDisk ??= furnishedDisk(Date.now))
    },
    files: diskFiles(() => machine.disk),
    listen: async port => ({ port: port || ++lastPort, close() {} }),
    cut() {
      for (const login of logins) login.close()
    },
    logIn() {
      const login = loginOn(machine)
      logins.add(login)
      void login.closed.then(() => logins.delete(login))
      return login
    },
  }
  return machine
}

let lastPort = 41_000

function loginOn(machine: MadeUpMachine): Machine {
  const line = new AbortController()
  const closed = new Promise<void>(resolve => line.signal.addEventListener('abort', () => resolve()))

  /** What is under way when the connection goes, fails. */
  function overLine<T>(work: () => T | Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      const lost = () => reject(lineFailure('connection'))
      if (!machine.reachable) line.abort()
      if (line.signal.aborted) return lost()
      line.signal.addEventListener('abort', lost)
      new Promise<T>(begin => begin(work()))
        .then(resolve, reject)
        .finally(() => line.signal.removeEventListener('abort', lost))
    })
  }

  return {
    closed,
    close: () => line.abort(),
    ping: () => overLine(() => {}),

    request: (_port, request) =>
      overLine(() => {
        if (!machine.connector) throw lineFailure('agent-tunnel')
        return answerHttp(machine.connector, request)
      }),
    reach: () => overLine(() => {}),
    forward: localPort => overLine(() => machine.listen(localPort)),

    shell: options =>
      overLine(async () => {
        let over = false
        const ended = (exited: boolean) => {
          if (!over) options.ended(exited)
          over = true
        }
        const shell = await machine.terminal.shell({ ...options, ended })
        void closed.then(() => {
          if (over) return
          ended(false)
          shell.close()
        })
        return shell
      }),
    tmuxSessions: () => overLine(() => machine.terminal.tmuxSessions()),
    stopTmux: target => overLine(() => machine.terminal.stopTmux(target)),

    files: machine.files,
    authorize: publicKey => overLine(() => void machine.authorized.add(publicKey)),

    setup: (action, body, progress) => overLine(() => machine.setup.run(action, body, progress)),
  }
}
