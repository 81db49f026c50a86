import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll } from 'vitest'
import { npmStart } from './start'

/** The built app, for all tests of a file. */
export function servedApp() {
  const home = mkdtempSync(join(tmpdir(), 'vantle-data-'))
  let app: Awaited<ReturnType<typeof npmStart>>
  beforeAll(async () => {
    app = await npmStart(home)
  }, 600_000) // it may have to build the app first
  afterAll(async () => {
    await app?.stop()
    rmSync(home, { recursive: true })
  })
  return () => app
}
