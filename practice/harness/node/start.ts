import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { freePort } from './openssh'

const script = join(import.meta.dirname, '../../../scripts/start.mjs')

/** What `npm start` runs, with its data in `home`, on two free ports unless one is named. */
export async function npmStart(home: string, wanted?: number) {
  const port = wanted ?? (await freePorts())
  const child = spawn(process.execPath, [script], {
    env: { ...process.env, PORT: String(port), VANTLE_HOME: home },
  })
  const ended = once(child, 'exit')
  let said = ''
  await new Promise((resolve, reject) => {
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding('utf8').on('data', text => (said += text).includes('配对码') && resolve(said))
    }
    void ended.then(() => reject(new Error(`npm start has ended: ${said}`)))
  })
  const [desktop = '', phone = '', browser = ''] = said.match(/http:\S+/g) ?? []
  return {
    ...{ port, desktop, phone, browser, pid: child.pid! },
    key: new URL(desktop).hash.slice(1),
    said: () => said,
    pressEnter: () => child.stdin.write('\n'),
    async stop() {
      child.kill()
      await ended
    },
  }
}

async function freePorts(): Promise<number> {
  const port = await freePort()
  return freePort(port + 1).then(() => port, freePorts)
}
