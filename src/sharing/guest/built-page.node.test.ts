/*
 * Starts the built app and a real browser side by side, and follows one share from its making to a
 * guest's login. The owner's part goes over plain HTTP: pairing with the printed code gives the
 * token that creates the share. The browser then opens the share's address, loses one script on
 * purpose, logs in and sits through a broken connection. Page errors and bad responses gather in
 * one list, which has to be empty at the end.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { assert, onTestFinished, test, vi } from 'vitest'
import { pairedToken, pairingCode } from '../../../practice/connector/system'
import { demoId } from '../../../practice/connector/worlds/demo-id'
import { patiently } from '../../../practice/harness/core-page'
import { npmStart } from '../../../practice/harness/node/start'
import { findChromium } from '../../../scripts/programs'
import type { CreatedShare } from '../records'

/** It may have to build the app first. */
const timeout = 600_000

test('the built page finds its files from the address of a share, and says when one has not come', {
  timeout,
}, async () => {
  const home = mkdtempSync(join(tmpdir(), 'vantle-data-'))
  vi.stubEnv('PRACTICE_FILES', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const [app, browser] = await Promise.all([
    npmStart(home),
    chromium.launch({ executablePath: findChromium() }),
  ])
  onTestFinished(async () => {
    await Promise.all([browser.close(), app.stop()])
    rmSync(home, { recursive: true })
  })
  const ask = (path: string, body: object, token = pairedToken) =>
    fetch(`${app.browser}vantle-api${path}`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    })
  // With files of one's own, the code that everybody knows opens nothing.
  assert.equal((await ask('/pair', { code: pairingCode })).status, 403)
  // The valid code is read from what the app has printed. Without a match `code` is undefined, and
  // the pairing below has nothing to offer.
  const [, code] = /配对码: (\S+)/.exec(app.said()) ?? []
  const owner = await (await ask('/pair', { code })).json()

  const wanted = { name: '评审', role: 'collaborate', expires_hours: 1, max_controllers: 1 }
  const shares = `/sessions/${demoId('guide')}/shares`
  // The default token of `ask` is refused here, so the share can only be made with the token from
  // the pairing.
  assert.equal((await ask(shares, wanted)).status, 401)
  const created = await ask(shares, wanted, owner.token)
  const { url, token } = (await created.json()) as CreatedShare

  const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
  const faults: string[] = []
  page.setDefaultTimeout(patiently.timeout)
  page.on('pageerror', error => faults.push(error.message))
  page.on('response', response => response.status() >= 400 && faults.push(response.url()))
  // Only the first request for the share script is aborted; the reload gets it. An aborted request
  // has no response, so it adds nothing to `faults`.
  await page.route(/share-[^/]*\.js$/, route => route.abort(), { times: 1 })
  await page.goto(`${url}/`)
  await page.click('text=重新加载')
  await page.waitForSelector('#not-started', { state: 'detached' })
  // The page was opened with a slash at the end, and has to settle on the address without it.
  assert.equal(page.url(), url)
  await page.fill('#shared-token', token)
  await page.keyboard.press('Enter')
  await page.click('#quick-context')
  await page.click('#close-modal')

  app.pressEnter()
  await page.waitForSelector('#connection')
  app.pressEnter()
  await page.waitForSelector('#connection', { state: 'hidden' })
  assert.isEmpty(faults)
  assert.notInclude(app.said(), token)
  assert.notInclude(app.said(), 'Error')
})
