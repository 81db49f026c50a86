import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, test } from 'vitest'
import { npmStart } from '../practice/harness/node/start'
import { openWebKit } from '../practice/harness/node/webkit'

// The built app in the engine of every iPhone, which goes its own ways.

const home = mkdtempSync(join(tmpdir(), 'vantle-data-'))
let app: Awaited<ReturnType<typeof npmStart>>

beforeAll(async () => {
  app = await npmStart(home)
}, 600_000) // it may have to build the app first

afterAll(async () => {
  await app?.stop()
  rmSync(home, { recursive: true })
})

test('a typed message gets its answer', async () => {
  const page = await openWebKit(app.desktop)
  await page.click('#recent-sessions .row-button', '从这里开始')
  await page.click('#input')
  await page.type('你好')
  await page.click('#send')
  await page.shows('#messages', '收到：你好')
})
