import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { playwright } from '@vitest/browser-playwright'
import { build, type Plugin, type Rolldown } from 'vite'
import { defineConfig } from 'vitest/config'
import { licences, licencesOfWorkers } from './scripts/licences.ts'
import { pagePackages } from './scripts/page-packages.ts'
import { findChromium } from './scripts/programs.ts'
import { viewerFiles } from './scripts/viewer-files.ts'
import { guestMarkup } from './src/sharing/guest/markup.ts'
import { fillIcons } from './src/shell/frame/icons.ts'

/** Leaves out the .woff and .ttf copies of each font (1 MB). */
const woff2Only: Plugin = {
  name: 'woff2-only',
  enforce: 'pre',
  transform: {
    filter: { id: /node_modules.*\.css$/ },
    handler: css => css.replace(/,\s*url\([^)]*\.(?:woff|ttf)["']?\)\s*format\(["']?\w+["']?\)/g, ''),
  },
}

/** Draws the icons of index.html, so that they stand in the first frame. */
const frameIcons: Plugin = { name: 'frame-icons', transformIndexHtml: { order: 'pre', handler: fillIcons } }

const guestHtml = join(import.meta.dirname, 'share/index.html')

/** The second page of the build. It has no file of its own: its markup is the app's. */
const guestPage: Plugin = {
  name: 'guest-page',
  resolveId: { filter: { id: /share[/\\]index\.html$/ }, handler: () => guestHtml },
  load: {
    filter: { id: /share[/\\]index\.html$/ },
    handler: () => guestMarkup(readFileSync(join(import.meta.dirname, 'index.html'), 'utf8')),
  },
}

/** The bridge object must stand before the theme and all modules: a classic script, and so a build of its own. */
const nativeScript = (fileName: string, entry: string): Plugin => ({
  name: `native-script-${fileName}`,
  async generateBundle() {
    const lib = { entry, formats: ['iife' as const], name: 'native' }
    const built = await build({ configFile: false, logLevel: 'error', build: { write: false, lib } })
    const [{ output }] = built as [Rolldown.RolldownOutput]
    this.emitFile({ type: 'asset', fileName, source: output[0].code })
  },
})

export default defineConfig({
  base: './', // the app works at any path
  plugins: [
    frameIcons,
    guestPage,
    nativeScript('native.js', 'desktop/page/native.ts'),
    nativeScript('practice.js', 'practice/native-script.ts'),
    woff2Only,
    viewerFiles(),
    licences(),
  ],
  worker: { format: 'es', plugins: () => [licencesOfWorkers()] },
  // A package that Vite discovers while a page runs makes it reload that page, in the middle of a test.
  optimizeDeps: { include: pagePackages(), noDiscovery: true },
  server: {
    proxy: { '/vantle-api': `http://127.0.0.1:${process.env.PORT || 18_866}` }, // `npm start` beside it
    // Each story opens the app anew, with its two hundred modules; during one run of the tests none changes.
    headers: process.env.VITEST && process.argv.includes('run') ? { 'Cache-Control': 'max-age=3600' } : {},
  },
  build: {
    // The oldest that the app is meant for. iOS and the desktop have the same Safari.
    target: ['safari16.4', 'chrome111', 'firefox128'],
    chunkSizeWarningLimit: Infinity, // the large ones are libraries that come when they are needed
    assetsInlineLimit: 0, // the page's policy blocks fonts in data: addresses
    rolldownOptions: {
      input: { main: 'index.html', share: guestHtml },
      onLog(level, log, print) {
        // The CAD importer names Node's modules, and does without them in a browser.
        if (!/"(path|crypto)" has been externalized .*occt-import-js\.js/.test(log.message)) print(level, log)
      },
      // Vite's default compression makes the sanitiser three times slower
      output: { minify: { compress: false, mangle: true, codegen: true } },
    },
  },
  test: {
    maxWorkers: 4,
    testTimeout: 240_000, // a busy machine is slow, not wrong
    hookTimeout: 120_000,
    onConsoleLog: log => !log.includes('Lit is in dev mode'),
    projects: [
      {
        extends: true,
        test: {
          name: 'node',
          include: ['{src,desktop,practice,scripts}/**/*.node.test.ts'],
          exclude: process.platform === 'linux' ? [] : ['desktop/webkit.node.test.ts'], // see scripts/programs.ts
        },
      },
      {
        extends: true,
        test: {
          name: 'web',
          include: ['{src,desktop,practice}/**/*.test.ts'],
          exclude: ['**/*.node.test.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            instances: [{ browser: 'chromium' }],
            provider: playwright({
              launchOptions: {
                executablePath: findChromium(),
                // A Word document's frame would get a process of its own, and once in a while Playwright trips over that.
                args: ['--disable-site-isolation-trials'],
              },
            }),
          },
        },
      },
    ],
  },
})
