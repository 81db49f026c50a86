import type { NativeBridge } from '../src/shell/bridge'
import type { PracticeHost } from './host'

/** A recording stand-in for the bridge object `Native`. */
export interface PracticeNative {
  profileId: string
  /** Files from outside the page that wait for a destination. */
  sharedFiles: { id: string; count: number; busy: boolean; largest: number } | null
  /** Everything that the page has asked of it. */
  calls: { operation: string; arguments: unknown[] }[]
  /** The calls of one operation. */
  called(operation: string): unknown[][]
  /** Gives the bridge object for a page, which is told the answers. */
  attach(page: Window): NativeBridge
}

interface NativeOptions {
  /** Operations that this native part does not know yet. */
  without?: string[]
  paired?: boolean
  profileId?: string
  /** Answers of operations that have no answer here, or another one. A thrown error reaches the page. */
  answers?: Record<string, (...args: string[]) => unknown>
}

type Hooks = Window & { nativeReply(id: string, value: unknown, error?: string | null): void }

export function practiceNative(host: PracticeHost, options: NativeOptions = {}): PracticeNative {
  const { without = [], profileId = 'phone', answers = {} } = options
  let { paired = true } = options
  const calls: PracticeNative['calls'] = []
  const reads: Record<string, number> = {}
  const pending = new Map<string, AbortController>()

  /** Answer at once. */
  const getters: Record<string, (...args: never[]) => unknown> = {
    settings: () => JSON.stringify({ profileId, paired, server: 'https://practice.example.net' }),
    appSecurity: () => JSON.stringify({ locked: false }),
    bottomInset: () => 0,
    targetSession: () => '',
    conversationReads: () => JSON.stringify(reads),
    conversationRead: (profile: string, id: string, seq: number) => {
      reads[`conversation-read:${JSON.stringify([profile, id])}`] = seq
    },
    lightMode: () => false,
    copy: () => undefined,
    hideKeyboard: () => undefined,
    navigationHaptic: () => undefined,
    refreshHaptic: () => undefined,
    logout: () => {
      paired = false
    },
    pendingSharedFiles: () => JSON.stringify(native.sharedFiles ?? {}),
    dismissSharedFiles: (id: string) => {
      if (native.sharedFiles?.id === id) native.sharedFiles = null
    },
    globalUploads: () => '[]',
    cancelRequest: (id: string) => pending.get(id)?.abort(),
  }

  /** Answer later, through `nativeReply`. */
  const operations: Record<string, (id: string, ...args: string[]) => unknown> = {
    request: (id, method = '', path = '', body) => ask(id, method, path, body),
    requestForProfile: (id, _profile, method = '', path = '', body) => ask(id, method, path, body),
    pair: async (id, _server, code) => {
      await ask(id, 'POST', '/pair', JSON.stringify({ code }))
      paired = true
    },
    profiles: () => ({ profiles: [{ id: profileId, name: '练习服务器', paired }] }),
    startSharedUpload: () => null,
    cancelGlobalUpload: () => null,
    clearGlobalUploads: () => null,
    savePreviewImage: () => ({ folder: 'Pictures/Vantle' }),
  }
  for (const [name, answer] of Object.entries(answers)) operations[name] = (_id, ...args) => answer(...args)

  async function ask(id: string, method: string, path: string, body = '{}'): Promise<unknown> {
    const stop = new AbortController()
    pending.set(id, stop)
    try {
      const reply = await host.handle({ method, path, body: JSON.parse(body), signal: stop.signal })
      if (reply.status < 400) return reply.body
      const message = (reply.body as { detail?: string }).detail
      const details = { status: reply.status, contentType: 'application/json', message }
      throw new Error(`VANTLE_REQUEST_ERROR:${JSON.stringify(details)}`)
    } finally {
      pending.delete(id)
    }
  }

  const native: PracticeNative = {
    profileId,
    sharedFiles: null,
    calls,
    called: operation => calls.filter(call => call.operation === operation).map(call => call.arguments),
    attach(page) {
      const bridge: Record<string, (...args: string[]) => unknown> = {}
      for (const [operation, answer] of Object.entries(getters)) {
        bridge[operation] = (...args) => {
          calls.push({ operation, arguments: args })
          return answer(...(args as never[]))
        }
      }
      for (const [operation, answer] of Object.entries(operations)) {
        bridge[operation] = (id: string, ...args: string[]) => {
          calls.push({ operation, arguments: args })
          const reply = (page as Hooks).nativeReply
          void Promise.resolve()
            .then(() => answer(id, ...args))
            .then(
              value => reply(id, value),
              (error: Error) => reply(id, null, error.message),
            )
        }
      }
      for (const operation of without) delete bridge[operation]
      return bridge
    },
  }
  return native
}
