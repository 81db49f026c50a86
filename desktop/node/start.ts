import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import type { Server as HttpServer } from 'node:http'
import { join } from 'node:path'
import { createCore } from '../core/core'
import type { Platform } from '../core/platform'
import type { Server } from '../core/server-store'
import { desktopApp } from './app'
import { bridgeServer } from './bridge-server'
import { foldersOf } from './data-folder'
import { claimData } from './data-lock'
import { type ConnectorPackage, readConnectorPackage } from './host-setup'
import { nodePlatform } from './platform'

const project = join(import.meta.dirname, '../..')
/** The built app. */
export const root = join(project, 'dist')

/** The desktop takes the port after it: what the browser keeps belongs to that address. */
export const port = Number(process.env.PORT || 18_866)

/** What a start brings along besides the user's own servers. */
export interface Company {
  /** They are there at each start, and never stored. */
  servers: Server[]
  /** Puts their machines beside the real ones. They carry the user's own connector, where one is named. */
  platform(own: Platform, connector?: ConnectorPackage): Platform
  /** The newest connector that they know. */
  connectorVersion: string
  /** The built script that gives the page its bridge object. */
  pageScript: string
}

/** Serves the desktop app for this computer alone, and gives its address. Its key is new at each start. */
export async function startDesktop(company?: Company): Promise<string> {
  if (!Number.isInteger(port) || port < 1 || port > 65_534) giveUp('PORT 应是 1 到 65534 之间的整数')
  const folders = foldersOf(project)
  const connector = namedPackage()
  await claimData(folders, port + 1).catch(error => giveUp(error.message))

  const own = nodePlatform(folders, connector)
  const platform = company?.platform(own, connector) ?? own
  const { version } = JSON.parse(readFileSync(join(project, 'package.json'), 'utf8'))
  const app = desktopApp(folders, version, connector?.version ?? company?.connectorVersion ?? '')
  const core = createCore(platform, app, company?.servers)
  const { server, key } = bridgeServer(core, root, company?.pageScript)
  await listen(server, port + 1)

  process.on('exit', core.close)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit())
  // Open terminals and forwards are worth more than a clean end. The error's words may hold anything.
  process.on('uncaughtException', error => platform.log('process', '-', error.name))
  return `http://127.0.0.1:${port + 1}/#${key}`
}

function namedPackage(): ConnectorPackage | undefined {
  try {
    return process.env.VANTLE_CONNECTOR ? readConnectorPackage(process.env.VANTLE_CONNECTOR) : undefined
  } catch (error) {
    return giveUp((error as Error).message)
  }
}

export async function listen(server: HttpServer, on: number): Promise<void> {
  await once(server.listen(on, '127.0.0.1'), 'listening').catch(({ code }) => {
    const reason = code === 'EADDRINUSE' ? '已被占用' : '无法使用'
    giveUp(`端口 ${on} ${reason}。请换一组端口：在启动命令前加上 PORT=${port + 10}`)
  })
}

export function giveUp(message: string): never {
  console.error(message)
  process.exit(1)
}
