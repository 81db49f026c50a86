import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { Calls, HostKeyPrompt, SshChannelInfo } from '../../../src/shell/bridge'
import { freePorts } from './openssh'

const script = join(import.meta.dirname, '../../../scripts/start.mjs')

/**
 * What `npm start` runs, with its data in `home`, on two free ports unless one is named. "desktop" makes it
 * `npm run desktop`.
 */
export async function npmStart(home: string, wanted?: number, ...words: string[]) {
  const port = wanted ?? (await freePorts(2))
  const child = spawn(process.execPath, [script, ...words], {
    env: { ...process.env, PORT: String(port), VANTLE_HOME: home },
  })
  const ended = once(child, 'exit')
  let said = ''
  await new Promise((resolve, reject) => {
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', text => (said += text).includes('Ctrl+C') && resolve(said))
    }
    void ended.then(() => reject(new Error(`npm start has ended: ${said}`)))
  })
  const [desktop = '', phone = '', browser = ''] = said.match(/http:\S+/g) ?? []
  return {
    ...{ port, desktop, phone, browser, pid: child.pid! },
    key: new URL(desktop).hash.slice(1),
    said: () => said,
    pressEnter: () => child.stdin.write('\n'),
    async stop(signal?: 'SIGKILL') {
      child.kill(signal)
      await ended
    },
  }
}

/** Calls the bridge object as the app does, and takes the reply before the app would drop it. */
export function callBridge<Name extends keyof Calls>(
  page: Page,
  name: Name,
  ...args: Parameters<Calls[Name]>
) {
  return page.evaluate(`new Promise((resolve, reject) => {
    const [id, before] = [String(Math.random()), nativeReply]
    nativeReply = (to, value, error) => to !== id ? before(to, value, error) : error ? reject(new Error(error)) : resolve(value)
    Native.${name}(id, ...${JSON.stringify(args)})
  })`) as Promise<ReturnType<Calls[Name]>>
}

/** Trusts the server's host key, and opens a shell. */
export async function connect(page: Page, profile: string): Promise<string> {
  const { fingerprint } = (await callBridge(page, 'sshConnect', profile, 80, 24)) as HostKeyPrompt
  await callBridge(page, 'sshTrust', profile, fingerprint)
  return ((await callBridge(page, 'sshConnect', profile, 80, 24)) as SshChannelInfo).id
}
