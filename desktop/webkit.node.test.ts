/*
 * Drives the built app in WebKit through a relay that stands between the page and the server. The
 * relay delays style sheets and at first makes their requests miss, so the test can see the notice
 * of an incomplete load and then a recovery by refreshing. After that one page goes through a
 * message, a document and a terminal in turn, and later steps rely on what earlier ones left open.
 */
import { connect } from 'node:net'
import { pipeline } from 'node:stream/promises'
import { setTimeout } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { patiently } from '../practice/harness/core-page'
import { servedApp } from '../practice/harness/node/served-app'
import { openWebKit } from '../practice/harness/node/webkit'
import { listen } from './node/network'

// The built app in the engine of every iPhone, which goes its own ways.

const app = servedApp()

/** A way to the app on which no style sheet is found at first, and each comes late from then on. */
async function badLine() {
  const { host, port, href } = new URL(app().desktop)
  // Shared with the relay, so the test can change the line's behaviour while connections are
  // running.
  const line = { address: '', losesStyles: true }
  const relay = await listen(0, socket => {
    async function* toApp(requests: AsyncIterable<Buffer>) {
      for await (const bytes of requests) {
        // Latin-1 gives each byte one character and back again, so bytes that aren't text survive
        // the rewriting.
        let request = bytes.toString('latin1').replaceAll(own, host) // the app answers to its own address alone
        if (/^GET \S+\.css /.test(request)) {
          // This delay stays when styles are no longer lost, so the recovered page still gets them
          // late.
          await setTimeout(1_000)
          if (line.losesStyles) request = request.replace('.css', '.lost')
        }
        yield Buffer.from(request, 'latin1')
      }
    }
    // A closed page breaks the pipeline, and without the catch that would be an unhandled
    // rejection.
    pipeline(socket, toApp, connect(Number(port), '127.0.0.1'), socket).catch(() => {}) // the page has gone
  })
  onTestFinished(relay.close)
  // The port is known only once the relay listens; the generator reads this value later, when a
  // connection brings bytes.
  const own = `127.0.0.1:${relay.port}`
  line.address = href.replace(host, own)
  return line
}

test('over a bad line the app opens whole, and one can write, read a document and use a terminal', async () => {
  const line = await badLine()
  const page = await openWebKit(line.address)
  const isWhole = () =>
    page.run('return document.readyState === "complete" && !document.getElementById("not-started")')
  await page.shows('#not-started', '页面加载不完整')
  // Must come before the refresh, or the style sheets would be lost again.
  line.losesStyles = false
  await page.ask('/refresh', {})
  await expect.poll(isWhole, patiently).toBe(true)

  await page.click('#recent-sessions .row-button', '从这里开始')
  await page.click('#input')
  await page.type('你好')
  await page.click('#send')
  await page.shows('#messages', '收到：你好')

  await page.click('#project-files')
  await page.click('.file-row [title="docs"]')
  await page.click('.file-row [title="发布方案.docx"]')
  await page.shows('#rich-reader:has(#rich-status:empty) iframe')
  await page.ask('/frame', { id: 0 })
  await page.shows('body', '发布方案')
  // Back to the top document, because the buttons clicked next lie outside the frame.
  await page.ask('/frame', { id: null })
  await page.click('#rich-back')
  await page.click('#management-page-back')

  await page.click('#nav-terminal')
  await page.click('#terminal-new')
  await page.click('.row', '练习服务器')
  await page.shows('.xterm-rows', 'deploy@')
  await page.type('ls')
  await page.press('Enter')
  await page.shows('.xterm-rows', 'backup.bin')

  // Whoever comes back to the terminal types at once.
  const back = {
    reload: () => page.ask('/refresh', {}),
    async press() {
      await page.click('#nav-home')
      await page.ask('/refresh', {})
      await page.click('#nav-terminal')
    },
    async files() {
      await page.click('#terminal-files')
      await page.click('[title="返回终端"]')
    },
  }
  for (const [word, comeBack] of Object.entries(back)) {
    await comeBack()
    await page.shows('.xterm-rows', 'backup.bin')
    // No click comes first, so the terminal must have taken the focus by itself. Each way back
    // types its own word, so text from an earlier round can't satisfy the check.
    await page.type(`${word}-`)
    await page.shows('.xterm-rows', `${word}-`)
  }
  await expect.poll(isWhole, patiently).toBe(true)
})
