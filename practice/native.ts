import { createCore } from '../desktop/core/core'
import { Failure } from '../desktop/core/failure'
import { desktopOperations } from '../desktop/page/desktop-operations'
import { Link, type PageWindow } from '../desktop/page/link'
import { bridgeOf, type Operations } from '../desktop/page/operations'
import type { Calls, Commands, Getters, NativeBridge } from '../src/shell/bridge'
import { connectorVersion } from './connector/system'
import { type Choosers, practiceChoosers } from './harness/choosers'
import { noteNotifications } from './harness/notifications'
import { type PracticeHost, startHost } from './host'
import { type MadeUpMachine, madeUpMachine } from './machine/machine'
import { memoryChannel } from './machine/memory-channel'
import { memoryPlatform, withMadeUpMachines } from './machine/platform'
import { profileOf, type ServerSeed } from './machine/seed'
import { type PhoneMemory, phoneMemory } from './phone/family'
import { phoneOperations } from './phone/phone'
import type { PendingFiles } from './phone/shared-files'

/** Other answers than the native part's own. They need not be whole: a host's seldom are. */
type Answers<Table> = {
  [Name in keyof Table]?: Table[Name] extends (...args: infer Args) => unknown
    ? (...args: Args) => unknown
    : never
}

export interface NativeOptions {
  /** It is a phone unless this says otherwise. */
  desktop?: boolean
  /** Operations that this native part does not know yet. */
  without?: (keyof NativeBridge)[]
  /** Of the first server, which is active and has the test's host. */
  profileId?: string
  paired?: boolean
  server?: Partial<ServerSeed>
  /** Further servers. Each gets a practice host of its own, which is empty unless its seed says otherwise. */
  servers?: ServerSeed[]
  /** For calls. A thrown error reaches the page. */
  answers?: Answers<Calls>
  /** For getters and commands. A record becomes its JSON text. */
  direct?: Answers<Getters & Commands>
}

/**
 * The native part as a test meets it: the desktop's own core and page half, over made-up machines. It outlives a
 * reload. A call is named by its operation and as many of its arguments as matter: 'remoteSetup b deploy'.
 */
export interface PracticeNative extends Pick<Choosers, 'picks' | 'saved'> {
  /** The active server. */
  readonly profileId: string
  /** Its connector, if it has one. */
  readonly activeHost: PracticeHost | undefined
  machine(profile: string): MadeUpMachine<PracticeHost>
  /** The connector of a server. */
  host(profile: string): PracticeHost
  phone: PhoneMemory
  /** The browser allows them, and shows none. */
  notifications: Notification[]
  /** Files from outside the page that wait for a destination. */
  sharedFiles: PendingFiles | null
  /** Those of the options. They may be changed at any time, for the operations that the page has got. */
  answers: Answers<Calls>
  direct: Answers<Getters & Commands>

  /** Everything that the page has asked of it. */
  calls: { operation: string; arguments: unknown[] }[]
  /** The arguments of each such call. */
  called(call: string): unknown[][]
  /** Waits until so many such calls have arrived since the start. */
  received(call: string, count?: number): Promise<void>
  /** Does what the calls ask (or the next `times` of them), but keeps the replies until the returned function is called. */
  hold(call: string, times?: number): () => void
  /** Refuses the next such call (or the next `times`) and does nothing of it. A getter or command throws. */
  fail(call: string, message: string, times?: number): void
  /** Does what the next such call asks; the page hears that its time is up. */
  loseReply(call: string): void

  /** Gives the bridge object for a page, which is told the answers. */
  attach(page: Window): NativeBridge
}

interface Fault {
  call: string
  times: number
  refusal?: string
  /** Settles when the reply may go. */
  reply?(): Promise<void>
}

export function practiceNative(host: PracticeHost, options: NativeOptions = {}): PracticeNative {
  const { desktop, without = [], profileId: id = 'phone', paired, servers = [] } = options
  const start = (connector: Parameters<typeof startHost>[0]) => startHost({ sessions: [], ...connector })
  const machines = [
    madeUpMachine({ id, name: '练习服务器', paired, ...options.server }, start, host),
    ...servers.map(seed => madeUpMachine(seed, start)),
  ]
  for (const { setup } of machines) setup.lifelike = false
  const info = {
    version: '0.1.0',
    connectorVersion,
    desktop: {
      pid: 4_242,
      processes: [],
      executable: '/usr/bin/node',
      logFile: '/home/me/.vantle/native.log',
    },
  }
  const core = createCore(
    withMadeUpMachines(memoryPlatform(), machines),
    { info, openData() {}, quit() {} },
    machines.map(({ seed }) => profileOf(seed)),
  )
  const kept = new Map<string, string>()
  const phone = phoneMemory({
    getItem: key => kept.get(key) ?? null,
    setItem: (key, text) => kept.set(key, text),
  })
  const choosers = practiceChoosers()
  const faults: Fault[] = []
  const arrivals = new Set<() => void>()

  /** Notes a call, and gives the fault that waits for it. */
  function arrive(operation: string, args: unknown[]): Fault | undefined {
    const call = { operation, arguments: args }
    native.calls.push(call)
    for (const arrived of arrivals) arrived()
    const fault = faults.find(fault => fault.times > 0 && isCall(fault.call, call))
    if (fault) fault.times--
    if (fault?.refusal !== undefined) throw new Error(fault.refusal)
    return fault
  }

  function watched(own: Operations): Operations {
    const answering = (name: string, [call, answer]: Pair) =>
      async function answerCall(id: string, ...args: unknown[]) {
        const fault = arrive(name, args)
        try {
          return await (answer() ? answer()?.(...args) : call?.(id, ...args))
        } finally {
          await fault?.reply?.()
        }
      }
    const direct = (name: string, [operation, answer]: Pair) =>
      function answerAtOnce(...args: unknown[]) {
        arrive(name, args)
        const value = (answer() ?? operation)?.(...args)
        return typeof value === 'object' ? JSON.stringify(value) : value
      }
    return {
      calls: table(own.calls, () => native.answers, answering),
      direct: table(own.direct, () => native.direct, direct),
    }
  }

  function table(own: object, answers: () => object, wrap: (name: string, pair: Pair) => unknown) {
    const names = Object.keys({ ...own, ...answers() }).filter(name => !without.includes(name as never))
    const find = (operations: object, name: string) => (operations as Record<string, Operation>)[name]
    return Object.fromEntries(
      names.map(name => [name, wrap(name, [find(own, name), () => find(answers(), name)])]),
    )
  }

  const native: PracticeNative = {
    get profileId() {
      return (core.begin().copy.getters.settings as { profileId: string }).profileId
    },
    get activeHost() {
      return machines.find(({ seed }) => seed.id === native.profileId)?.connector ?? undefined
    },
    machine(profile) {
      const machine = machines.find(({ seed }) => seed.id === profile)
      if (!machine) throw new Error(`there is no server ${profile}`)
      return machine
    },
    host(profile) {
      const { connector } = native.machine(profile)
      if (!connector) throw new Error(`the server ${profile} has no connector`)
      return connector
    },
    phone,
    notifications: [],
    get sharedFiles() {
      return phone.get('shared-files', null)
    },
    set sharedFiles(batch) {
      phone.set('shared-files', batch)
    },
    picks: choosers.picks,
    saved: choosers.saved,
    answers: { ...options.answers },
    direct: { ...options.direct },

    calls: [],
    called: call => native.calls.filter(seen => isCall(call, seen)).map(seen => seen.arguments),
    received: (call, count = 1) =>
      new Promise(resolve => {
        const look = () => native.called(call).length >= count && arrivals.delete(look) && resolve()
        arrivals.add(look)
        look()
      }),
    hold(call, times = Number.POSITIVE_INFINITY) {
      let release = () => {}
      const released = new Promise<void>(resolve => (release = resolve))
      const fault = { call, times, reply: () => released }
      faults.push(fault)
      return () => {
        fault.times = 0
        release()
      }
    },
    fail: (call, refusal, times = 1) => void faults.push({ call, times, refusal }),
    loseReply(call) {
      faults.push({
        call,
        times: 1,
        reply: () => Promise.reject(new Failure('请求超时，请重试', 'BridgeTimeout')),
      })
    },

    attach(window) {
      const page = window as PageWindow
      choosers.attach(page)
      noteNotifications(page, native.notifications)
      if (desktop) page.VantleDesktop = {}
      const link = new Link(page, memoryChannel(core, page))
      const operations = desktopOperations(link)
      return bridgeOf(page, watched(desktop ? operations : phoneOperations(link, operations, phone)))
    },
  }
  return native
}

type Operation = ((...args: unknown[]) => unknown) | undefined
/** The native part's own operation, and what a test has put in its place. */
type Pair = [own: Operation, answer: () => Operation]

function isCall(name: string, call: PracticeNative['calls'][number]): boolean {
  const [operation, ...args] = name.split(' ')
  return call.operation === operation && args.every((word, index) => String(call.arguments[index]) === word)
}
