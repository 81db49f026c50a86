/*
 * Bundles slides-page.ts in memory with Vite, as one script that sets the global `slides`, and
 * puts it into a new page of the given browser.
 */
import { fileURLToPath } from 'node:url'
import type { Browser, Page } from 'playwright-core'
import { build } from 'vite'

/** Opens a page in which `slides` holds the functions of `slides-page.ts`. */
export async function openSlidesPage(browser: Browser): Promise<Page> {
  const entry = fileURLToPath(new URL('slides-page.ts', import.meta.url))
  const built = await build({
    configFile: false,
    logLevel: 'error',
    build: { write: false, minify: false, lib: { entry, formats: ['iife'], name: 'slides' } },
  })
  // One entry in one format gives one bundle, whose first output is the script.
  const [{ output }] = built as { output: { code: string }[] }[] as [{ output: { code: string }[] }]
  const page = await browser.newPage()
  await page.addScriptTag({ content: output[0]!.code })
  return page
}
