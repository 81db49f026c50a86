import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { type Browser, chromium, type Page } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import { isGuestCall, pairedToken } from '../../../practice/connector/system'
import type { PracticeHost } from '../../../practice/host'
import { findChromium } from '../../programs'

declare global {
  /** In a page of `openApp`: the time at which the first frame with something in it is painted. */
  const whenPainted: (isThere: () => boolean) => Promise<number>
  /** In a page of `openApp`: that time for the `awaited` selectors. */
  const awaitedPainted: Promise<number>
}

/** The mark that each of the app's scripts sets when it begins. */
export const firstLine = 'first line'
const address = 'http://localhost/'

let browser: Promise<Browser> | undefined
let built: Promise<string> | undefined

export function benchBrowser(): Promise<Browser> {
  browser ??= chromium.launch({ executablePath: findChromium() })
  return browser
}

/** The folder of the built app. */
export function builtApp(): Promise<string> {
  built ??= buildApp()
  return built
}

interface AppOptions {
  /** A phone's, if absent. */
  viewport?: { width: number; height: number }
  /** The selectors that `awaitedPainted` waits for. */
  awaited?: string[]
  /** A `….page.ts` that runs before the app, to give it a `Native`, say. Its exports are `calls`. */
  before?: string
  /** The id of a share: its guest's page opens in the app's place. */
  share?: string
}

/** The app in a browser profile of its own. Its files and the host's replies come from this process. */
export async function openApp(host: PracticeHost, options: AppOptions = {}): Promise<Page> {
  const { viewport = { width: 390, height: 844 }, awaited = [], before, share } = options
  const folder = await builtApp()
  const context = await (await benchBrowser()).newContext({ viewport })
  await context.route(`${address}**`, async route => {
    const request = route.request()
    const { pathname, search } = new URL(request.url())
    if (!isHostCall(request.url())) {
      await route.fulfill({ path: fileOf(folder, request.url()) })
      return
    }
    const body = request.postDataJSON()
    const path = pathname.replace('/vantle-api', '') + search
    const { authorization } = request.headers()
    const reply = await host.handle({ method: request.method(), path, body, authorization })
    await route.fulfill({ status: reply.status, json: reply.body }).catch(() => {}) // the page has gone on
  })
  // The loader of this script marks each function by a helper that the page lacks.
  const values = JSON.stringify([pairedToken, awaited])
  await context.addInitScript(`globalThis.__name = value => value; (${preparePage})(...${values})`)
  if (before) await context.addInitScript(await bundle(before))
  const page = await context.newPage()
  page.on('pageerror', error => console.error(error))
  await page.goto(share ? `${address}share/${share}` : address)
  if (!share && !awaited.length) await latePagesFetched(page) // unless the start itself is measured
  return page
}

/** The app fetches them once, at idle time: that work would be counted to whatever is measured first. */
export async function latePagesFetched(page: Page): Promise<void> {
  const marks = () => performance.getEntriesByName('late pages fetched').length
  await page.waitForFunction(marks, null, { polling: 200, timeout: 120_000 })
}

export async function openSession(page: Page, title: string): Promise<void> {
  // Not by a mouse: its pointer would hover over the list, which a finger doesn't.
  await page.locator('#recent-sessions .row-button', { hasText: title }).dispatchEvent('click')
}

/** An empty page in which `calls` holds the exports of a `….page.ts`: the app's functions by themselves. */
export async function openFunctions(file: string): Promise<Page> {
  const page = await (await benchBrowser()).newPage()
  await page.addScriptTag({ content: await bundle(file) })
  return page
}

/** What a page has fetched before its `awaited` were painted: compressed, without fonts, in KB. */
export async function firstLoad(page: Page): Promise<number> {
  const urls = await page.evaluate(async () => {
    const painted = await awaitedPainted
    const fetched = performance.getEntriesByType('resource').filter(({ startTime }) => startTime < painted)
    return [location.href, ...fetched.map(({ name }) => name)]
  })
  const folder = await builtApp()
  const code = [...new Set(urls)].filter(
    url => url.startsWith(address) && !isHostCall(url) && !url.endsWith('.woff2'),
  )
  return code.reduce((sum, url) => sum + gzipSync(readFileSync(fileOf(folder, url))).length, 0) / 1_000
}

export async function closePages(): Promise<void> {
  await (await browser)?.close()
  browser = undefined
}

export async function removeApp(): Promise<void> {
  if (built) rmSync(await built, { recursive: true })
}

async function buildApp(): Promise<string> {
  const outDir = mkdtempSync(join(tmpdir(), 'bench-'))
  const banner = `performance.mark('${firstLine}');`
  await build({ logLevel: 'error', build: { outDir, rolldownOptions: { output: { banner } } } })
  return outDir
}

function isHostCall(url: string): boolean {
  const { pathname } = new URL(url)
  return pathname.startsWith('/vantle-api/') || isGuestCall(pathname)
}

function fileOf(folder: string, url: string): string {
  return join(folder, new URL(url).pathname.replace(/^(\/share)\/.*|\/$/, '$1/index.html'))
}

async function bundle(file: string): Promise<string> {
  const lib = { entry: join(import.meta.dirname, '..', file), formats: ['iife' as const], name: 'calls' }
  const [result] = (await build({
    configFile: false,
    logLevel: 'error',
    build: { write: false, minify: false, lib },
  })) as Rolldown.RolldownOutput[]
  return `${result!.output[0].code}\nif (typeof calls !== 'undefined') globalThis.calls = calls`
}

/** Runs in each new page before the app. */
function preparePage(token: string, awaited: string[]): void {
  if (window !== top) return // a document's frame has no storage
  sessionStorage.setItem('token', token)
  const whenPainted = (isThere: () => boolean) =>
    new Promise<number>(resolve => {
      const look = () => {
        if (isThere())
          setTimeout(() => resolve(performance.now())) // this frame is painted by then
        else requestAnimationFrame(look)
      }
      requestAnimationFrame(look)
    })
  const awaitedPainted = whenPainted(() => awaited.every(selector => document.querySelector(selector)))
  Object.assign(globalThis, { whenPainted, awaitedPainted })
}
