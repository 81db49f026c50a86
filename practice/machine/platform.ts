import { Failure, lineFailure } from '../../desktop/core/failure'
import { newId } from '../../desktop/core/kept'
import type { Credentials, Platform } from '../../desktop/core/platform'
import { answerHttp } from './http'
import type { MadeUpMachine } from './machine'
import { madeUpFingerprint } from './seed'

const isMadeUp = (host: string) => /\.invalid\.?$/i.test(host)

/** A platform on which the hosts that end in ".invalid" are these machines, and are never looked up. */
export function withMadeUpMachines(platform: Platform, machines: MadeUpMachine[]): Platform {
  function reached(host: string): MadeUpMachine {
    const machine = machines.find(({ address }) => address === host)
    if (!machine?.reachable) throw lineFailure(machine ? 'timeout' : 'dns')
    return machine
  }

  function admits({ seed, authorized }: MadeUpMachine, credentials: Credentials): boolean {
    if ('password' in credentials) return credentials.password === (seed.password ?? credentials.password)
    return authorized.has(platform.readKey(credentials.privateKey, credentials.passphrase).publicKey)
  }

  return {
    ...platform,

    async reach(host, port) {
      if (isMadeUp(host)) reached(host)
      else await platform.reach(host, port)
    },

    async request(origin, request) {
      const { hostname } = new URL(origin)
      if (!isMadeUp(hostname)) return platform.request(origin, request)
      const { connector } = reached(hostname)
      if (!connector) throw lineFailure('refused')
      return answerHttp(connector, { ...request, path: request.path.replace(/^\/vantle-api\//, '/') })
    },

    async login(login) {
      if (!isMadeUp(login.host)) return platform.login(login)
      const machine = reached(login.host)
      if (!login.trusts(machine.hostKey)) throw lineFailure('connection')
      if (!admits(machine, login.credentials)) throw lineFailure('ssh-auth')
      return machine.logIn()
    },
  }
}

/** A computer without disk or network. Its keys are made up. */
export function memoryPlatform(): Platform {
  const records = new Map<string, string>()
  const noNetwork = () => Promise.reject(lineFailure('dns'))
  return {
    read: name => JSON.parse(records.get(name) ?? 'null') ?? undefined,
    write: (name, value) => records.set(name, JSON.stringify(value)),
    seal: secret => `sealed ${secret}`,
    unseal: sealed => sealed.slice('sealed '.length),
    makeKey: async () =>
      `-----BEGIN PRACTICE PRIVATE KEY-----\n${newId()}\n-----END PRACTICE PRIVATE KEY-----\n`,
    readKey(privateKey) {
      if (!privateKey.includes('PRIVATE KEY'))
        throw new Failure('无法读取私钥，请核对私钥和口令', 'credentials')
      const fingerprint = madeUpFingerprint(privateKey)
      return { type: 'ssh-rsa', fingerprint, publicKey: `ssh-rsa ${fingerprint.slice('SHA256:'.length)}` }
    },
    reach: noNetwork,
    request: noNetwork,
    login: noNetwork,
    log() {},
  }
}
