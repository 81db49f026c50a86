import { copyFileSync, cpSync, createReadStream, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { build, type Plugin } from 'vite'

const root = join(import.meta.dirname, '..')
const pdfPackage = join(root, 'node_modules/pdfjs-dist')
const pdfFolders = ['cmaps', 'standard_fonts', 'wasm', 'iccs']

/**
 * What the viewers need beside their modules: the PDF library's data folders, in the build and on the dev
 * server, and the host's model converter.
 */
export function viewerFiles(): Plugin {
  let out = ''
  return {
    name: 'viewer-files',
    configResolved(config) {
      out = resolve(config.root, config.build.outDir)
    },
    configureServer(server) {
      server.middlewares.use('/pdf', (request, response, next) => {
        const file = join(pdfPackage, new URL(request.url ?? '/', 'http://localhost').pathname)
        if (!statSync(file, { throwIfNoEntry: false })?.isFile()) return next()
        createReadStream(file).pipe(response)
      })
    },
    async writeBundle() {
      for (const folder of pdfFolders) {
        cpSync(join(pdfPackage, folder), join(out, 'assets/pdf', folder), { recursive: true })
      }
      await buildConverter(join(out, 'viewers'))
    },
  }
}

/** Makes `remote-step.cjs`, which runs under plain Node with the importer's binary beside it. */
export async function buildConverter(outDir: string): Promise<void> {
  await build({
    root,
    configFile: false,
    publicDir: false,
    logLevel: 'error',
    ssr: { noExternal: true },
    build: {
      ssr: 'src/files/viewers/model/remote-step.ts',
      outDir,
      rolldownOptions: { output: { format: 'cjs', entryFileNames: 'remote-step.cjs' } },
    },
  })
  const wasm = 'occt-import-js.wasm'
  copyFileSync(join(root, 'node_modules/occt-import-js/dist', wasm), join(outDir, wasm))
}
