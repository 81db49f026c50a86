import { invalid, oneOf, segment, text } from './arguments'
import { Connectors, readJson } from './connectors'
import { Failure, failureDetails } from './failure'
import { about } from './families/about'
import { diagnosis } from './families/diagnosis'
import { forwards } from './families/forwards'
import { keys } from './families/keys'
import { notices } from './families/notices'
import { probes } from './families/probes'
import { profiles } from './families/profiles'
import { requests } from './families/requests'
import { setup } from './families/setup'
import { sshFiles } from './families/ssh-files'
import { terminals } from './families/terminals'
import { tmux } from './families/tmux'
import type { App, Family, Ground, Page } from './family'
import { Logins } from './logins'
import type { Bytes, Platform } from './platform'
import { type Server, ServerStore } from './server-store'
import type { Beginning, Blocked, Copy, DownloadSource, Outcome, ToCore, UploadTarget } from './wire'

const allFamilies = [
  about,
  diagnosis,
  forwards,
  keys,
  notices,
  probes,
  profiles,
  requests,
  setup,
  sshFiles,
  terminals,
  tmux,
]

/** The logic of the native part. It knows neither Node nor a page. */
export interface Core {
  begin(): Beginning
  /** Carries out a blocking command. */
  block(command: string, args: unknown[]): Blocked
  join(page: Page): { receive(message: ToCore): void; leave(): void }
  /** Passes a multipart body on to a connector, as it comes. */
  upload(target: UploadTarget, form: Upload, signal: AbortSignal): Promise<Outcome>
  /** Passes the bytes of a project's file to `take`, as they come. */
  download(
    source: DownloadSource,
    take: (bytes: Bytes) => Promise<void>,
    signal: AbortSignal,
  ): Promise<Outcome>
  close(): void
}

interface Upload {
  contentType: string
  length: number
  body: Bytes
}

/** `practice` are servers that are there at each start, and never stored. */
export function createCore(platform: Platform, app: App, practice: Server[] = []): Core {
  const pages = new Set<Page>()
  let copies = 0
  let stale = false

  const servers = new ServerStore(platform, practice, changed)
  const logins = new Logins(platform, servers)
  const connectors = new Connectors(platform, servers, logins)
  const ground: Ground = { platform, app, servers, logins, connectors, pages, changed }
  const families: Family[] = allFamilies.map(family => family(ground))
  const calls = operationsOf(families, 'calls')
  const commands = operationsOf(families, 'commands')
  const blocking = operationsOf(families, 'blocking')
  const getters = operationsOf(families, 'getters')
  const known = new Set([...calls.keys(), ...commands.keys(), ...blocking.keys(), 'upload', 'download'])

  function copy(): Copy {
    return {
      number: ++copies,
      getters: Object.fromEntries([...getters].map(([name, read]) => [name, read()])),
    }
  }

  function changed(): void {
    stale = true
    queueMicrotask(sendCopy)
  }

  function sendCopy(): void {
    if (!stale) return
    stale = false
    const message = { copy: copy() }
    for (const page of pages) page.send(message)
  }

  /** The log learns only names that the core knows: a page could put anything in their place. */
  function failed(operation: string, profile: unknown, error: unknown): Outcome {
    const details = failureDetails(error)
    const name = known.has(operation) ? operation : '-'
    if (details.exception !== 'Cancelled')
      platform.log(name, servers.find(profile)?.id ?? '-', details.exception)
    return { error: details }
  }

  function run(table: Operations, name: string, args: unknown[], ...first: unknown[]): unknown {
    const operation = table.get(name)
    if (!operation || !Array.isArray(args)) throw invalid('操作')
    return operation(...first, ...args)
  }

  async function outcomeOf(name: string, profile: unknown, work: () => unknown): Promise<Outcome> {
    try {
      const value = await work()
      if (isDeeper(value, deepestReply)) {
        throw new Failure('服务器的响应无法处理，请核对地址和连接服务', 'response')
      }
      return { value }
    } catch (error) {
      return failed(name, profile, error)
    }
  }

  function join(page: Page): ReturnType<Core['join']> {
    const running = new Map<unknown, AbortController>()
    const cancel = (id: unknown) => running.get(id)?.abort(new Failure('请求已取消', 'Cancelled'))

    async function call(id: string, name: string, args: unknown[]): Promise<void> {
      const stop = new AbortController()
      running.set(id, stop)
      const outcome = await outcomeOf(name, args?.[0], () =>
        run(calls, name, args, { page, signal: stop.signal }),
      )
      running.delete(id)
      sendCopy()
      if (pages.has(page)) page.send({ reply: id, ...outcome })
    }

    pages.add(page)
    page.send({ copy: copy() })
    for (const family of families) family.pagesChanged?.()
    return {
      receive(message) {
        if ('call' in message) void call(message.id, message.call, message.args)
        else if (message.command === 'cancelRequest') cancel(message.args?.[0])
        else void outcomeOf(message.command, '', () => run(commands, message.command, message.args, page))
      },
      leave() {
        if (!pages.delete(page)) return
        for (const id of running.keys()) cancel(id)
        for (const family of families) family.pagesChanged?.()
      },
    }
  }

  return {
    join,

    begin: () => ({
      calls: [...calls.keys()],
      commands: ['cancelRequest', ...commands.keys()],
      blocking: [...blocking.keys()],
      copy: copy(),
    }),

    block(command, args) {
      try {
        return { value: run(blocking, command, args), copy: copy() }
      } catch (error) {
        return { ...failed(command, args?.[0], error), copy: copy() }
      }
    },

    upload: ({ profile, sid, kind }, { contentType, length, body }, signal) =>
      outcomeOf('upload', profile, () => {
        const end = oneOf(kind, '附件类型', ['image', 'file']) === 'image' ? 'upload' : 'upload-file'
        const path = `/sessions/${segment(sid, '会话编号')}/${end}`
        const headers = { 'Content-Type': contentType, 'Content-Length': String(length) }
        return connectors.exchange(
          servers.get(profile),
          { method: 'POST', path, headers, body, signal },
          readJson,
        )
      }),

    download: ({ profile, project, path: file }, take, signal) =>
      outcomeOf('download', profile, () => {
        const query = `path=${encodeURIComponent(text(file, '文件路径'))}`
        const path = `/projects/${segment(project, '项目编号')}/files/download?${query}`
        const request = { method: 'GET', path, headers: {}, signal }
        return connectors.exchange(servers.get(profile), request, reply => take(reply.body))
      }),

    close() {
      for (const family of families) family.close?.()
      logins.close()
    },
  }
}

/** In levels. What is nested without end breaks whoever walks through it, here or in the page. */
const deepestReply = 500

const isDeeper = (value: unknown, levels: number): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (!levels || Object.values(value).some(inner => isDeeper(inner, levels - 1)))

type Operations = Map<string, (...args: unknown[]) => unknown>

/** A map, so that a page can name nothing that every object has. */
function operationsOf(families: Family[], kind: 'calls' | 'commands' | 'blocking' | 'getters'): Operations {
  return new Map(families.flatMap(family => Object.entries(family[kind] ?? {}))) as Operations
}
