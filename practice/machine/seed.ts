import { blankServer, type Server, tunnelAddress } from '../../desktop/core/server-store'
import type { RemoteSystem } from '../../src/shell/bridge'
import type { ConnectorOptions } from '../connector/connector'
import { pairedToken } from '../connector/system'
import type { SetupRecords } from './setup/records'

/** What a made-up server has, and what the app knows of it. What is left out is filled in. */
export interface ServerSeed {
  id: string
  name?: string
  /** Ends in ".invalid": such a name is never looked up. */
  address?: string
  system?: RemoteSystem
  /** The only password that it takes. Without one it takes any. */
  password?: string
  /** False: the user has not trusted its host key yet. */
  trusted?: boolean
  /** False: nothing answers at its address. */
  reachable?: boolean
  /** Null: it has no connector, and the app no address of one. */
  connector?: ConnectorOptions | null
  /** False: nobody has entered the pairing code yet. */
  paired?: boolean
  /** Its tools, containers, jobs… By default it is ready for agents, and has nothing else. */
  setup?: Partial<SetupRecords>
  /** Fields of its profile. */
  profile?: Partial<Server>
}

export const addressOf = (seed: ServerSeed) => seed.address ?? `${seed.id}.invalid`

/** Looks like a fingerprint, and is the same for the same text. */
export function madeUpFingerprint(text: string): string {
  let hash = 0
  for (const character of text) hash = Math.imul(hash, 31) + character.charCodeAt(0)
  const bytes = Array.from({ length: 32 }, () => (hash = Math.imul(hash, 1_664_525) + 1_013_904_223) >>> 24)
  return `SHA256:${btoa(String.fromCharCode(...bytes)).replace('=', '')}`
}

export function profileOf(seed: ServerSeed): Server {
  const { id, name = id, system = 'linux', password = 'practice', trusted = true, paired = true } = seed
  const connected = seed.connector !== null
  return {
    ...blankServer,
    id,
    name,
    host: addressOf(seed),
    username: 'deploy',
    remoteSystem: system,
    apiUrl: connected ? tunnelAddress(blankServer.agentPort) : '',
    fingerprint: trusted ? madeUpFingerprint(addressOf(seed)) : '',
    secrets: { password, token: connected && paired ? pairedToken : undefined },
    practice: true,
    ...seed.profile,
  }
}
