/*
 * Builds the practice machines, starts the desktop app with them, and serves the same app to a
 * browser on `port`. A browser's request passes the host check, then goes to a page, a file or the
 * connector of `practiceServer`, which it reaches only when paired or as a guest call. All
 * connectors share `power`: Enter aborts it, which cuts their waiting requests, or replaces it.
 * The machines must exist before the desktop starts, since its platform is wrapped around them.
 */
import { setMaxListeners } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { gzipSync } from 'node:zlib'
import { acceptsGzip, answering, htmlType, refuse, serveFile } from '../desktop/node/built-files'
import { giveUp, listen, port, root, startDesktop } from '../desktop/node/start'
import { authorizationPage } from './connector/config/authorization-page'
import {
  type Connector,
  type ConnectorOptions,
  createConnector,
  type HostReply,
  type HostRequest,
  unreachable,
} from './connector/connector'
import { connectorVersion, isGuestCall, pairAnew, pairingCode, refuseUnpaired } from './connector/system'
import { bodyOf } from './machine/http'
import { listenForPractice, useOwnShell } from './machine/local'
import { madeUpMachine } from './machine/machine'
import { withMadeUpMachines } from './machine/platform'
import { profileOf } from './machine/seed'
import { practiceServer, practiceServers, thisComputer } from './machine/seeds'
import { addFolderProject, modelConverter } from './real-files'

// What `npm start` adds to the desktop app: servers to practise on, and on the port before it the first one's
// connector, with the app as a browser meets it.

const base = '/vantle-api'
/** Aborted while the practice connectors are switched off. */
let power = switchedOn()

/**
 * An aborted controller stays aborted, so each switching on needs a new one.
 */
function switchedOn(): AbortController {
  const power = new AbortController()
  setMaxListeners(0, power.signal) // one for each request that waits
  return power
}

// The practice servers

function startConnector(options: ConnectorOptions): Connector {
  // A later start has a higher revision, so that no browser mixes its conversations with those of an earlier one.
  const revision = Math.floor(Date.now() / 1_000)
  const convertModel = modelConverter(join(root, 'viewers'))
  // The options come last, so a machine's own can replace the three values above them.
  const connector = createConnector({
    revision,
    origin: `http://127.0.0.1:${port}`,
    convertModel,
    ...options,
  })
  const handle = (request: HostRequest) =>
    new Promise<HostReply>((resolve, reject) => {
      // Read for each request, since `power` is replaced at every switching on. Whichever comes
      // first settles the promise, the reply or the cut; what follows has no effect.
      const { signal } = power
      const cut = () => reject(unreachable())
      // A signal that is already aborted fires no more events, so the listener alone would miss
      // it.
      if (signal.aborted) return cut()
      signal.addEventListener('abort', cut)
      // The signal outlives the request, so the listener has to go once the reply is there, or
      // they would pile up.
      connector
        .handle(request)
        .then(resolve, reject)
        .finally(() => signal.removeEventListener('abort', cut))
    })
  return { ...connector, handle }
}

const machines = practiceServers.map(seed => madeUpMachine(seed, startConnector))
const machineOf = (seed: typeof practiceServer) => machines.find(machine => machine.seed === seed)!
for (const machine of machines) machine.listen = listenForPractice
process.on('exit', useOwnShell(machineOf(thisComputer)))

const ownFiles = process.env.PRACTICE_FILES
try {
  if (ownFiles) {
    // A folder that can't be read throws in here and ends in the message below.
    addFolderProject(machineOf(practiceServer).connector!.world, ownFiles)
    pairAnew()
  }
} catch {
  giveUp(`PRACTICE_FILES 应是一个可以读取的目录：${ownFiles}`)
}

// The browser mode

async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  signal: AbortSignal,
): Promise<void> {
  const { method = 'GET', url = '/', headers } = request
  // A site whose name leads here could pair with the usual code.
  if (!/^(127\.0\.0\.1|localhost)(:\d+)?$/.test(headers.host ?? '')) {
    return refuse(response, 403, '请打开启动时显示的完整地址')
  }
  const practicePage = authorizationPage(url)
  if (practicePage) return void response.writeHead(200, { 'Content-Type': htmlType }).end(practicePage)
  if (!isHostCall(url)) return servePage(request, response)

  const { authorization } = headers
  const guest = isGuestCall(url)
  // "/vantle-api/sessions" becomes "/sessions"; a guest call keeps its whole address.
  const path = guest ? url : url.slice(base.length)
  const call = { method, path, body: await bodyOf(request, headers['content-type']), signal, authorization }
  const refusal = guest ? null : refuseUnpaired(call, authorization)
  const { connector } = machineOf(practiceServer)
  // A refusal stands in for the reply, and the connector then doesn't get the call.
  sendReply(response, refusal ?? (await connector!.handle(call)), acceptsGzip(request))
}

const isHostCall = (url: string) => url.startsWith(`${base}/`) || isGuestCall(url)

/** Every share has the same page. Its address has no final "/": the page finds its files one folder up. */
async function servePage(request: IncomingMessage, response: ServerResponse): Promise<void> {
  // "/share/abc/" gives the share "/share/abc" and a slash, so it is redirected; "/share/abc"
  // gives an empty slash and gets the page. "/share/abc/app.js" doesn't match and is served by its
  // own address.
  const [, share, slash] = /^(\/share\/[\w-]+)(\/?)(?:\?|$)/.exec(request.url ?? '') ?? []
  if (slash) response.writeHead(308, { Location: share }).end()
  else await serveFile(root, request, response, share && '/share/index.html')
}

function sendReply(response: ServerResponse, { status, body }: HostReply, gzip: boolean): void {
  if (body instanceof Uint8Array) {
    response.writeHead(status, { 'Content-Type': 'application/octet-stream' }).end(body)
    return
  }
  const text = Buffer.from(JSON.stringify(body))
  const headers = { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' }
  // The length is in bytes, not characters. A short reply goes out uncompressed even if the
  // browser accepts gzip.
  if (!gzip || text.length < 2_000) response.writeHead(status, headers).end(text)
  else response.writeHead(status, { ...headers, 'Content-Encoding': 'gzip' }).end(gzipSync(text))
}

const browserMode = createServer(answering(answer, console.error))
// Put before the listener that answers. With the power off a host call gets a broken connection
// instead of a status, while pages and files are still served.
browserMode.prependListener('request', ({ url = '', socket }) => {
  if (power.signal.aborted && isHostCall(url)) socket.destroy()
})

// The start

const desktop = await startDesktop({
  servers: practiceServers.map(profileOf),
  platform(own, connector) {
    for (const { setup } of machines) setup.carried = connector?.version ?? setup.carried
    return withMadeUpMachines(own, machines)
  },
  connectorVersion,
  pageScript: 'practice.js',
})
await listen(browserMode, port)

console.log(`Vantle Agent: ${desktop}`)
// The query has to stand before the "#", or it would be part of the fragment.
console.log(`练习手机: ${desktop.replace('#', '?phone#')}`)
console.log(`浏览器模式: http://127.0.0.1:${port}/`)
console.log(`配对码: ${pairingCode}`)
console.log('按回车关闭或恢复练习连接服务（页面仍可打开），按 Ctrl+C 退出。')

createInterface({ input: process.stdin }).on('line', () => {
  if (power.signal.aborted) power = switchedOn()
  else {
    // Closing the connections breaks off the browsers; the abort then rejects what still waits in
    // the connectors, the desktop's requests included.
    browserMode.closeAllConnections()
    power.abort()
  }
  console.log(power.signal.aborted ? '连接服务已关闭，页面仍可打开。' : '连接服务已恢复。')
})
