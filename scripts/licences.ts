import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Plugin, Rolldown } from 'vite'

const root = join(import.meta.dirname, '..')
const monoFont = 'src/shell/frame/look/vantle-mono.licence.txt'

/** What pages and workers are made of. A worker has a build of its own, which ends before that of its page. */
const packages = new Set<string>()

export const licencesOfWorkers = (): Plugin => ({
  name: 'licences-of-workers',
  generateBundle: (_options, bundle) => collect(bundle),
})

/** Puts the licence texts of all that the build hands on into `licences.txt`. */
export const licences = (): Plugin => ({
  name: 'licences',
  generateBundle(_options, bundle) {
    collect(bundle)
    this.emitFile({ type: 'asset', fileName: 'licences.txt', source: allTexts() })
  },
})

function collect(bundle: Rolldown.OutputBundle): void {
  for (const chunk of Object.values(bundle)) {
    for (const id of chunk.type === 'chunk' ? chunk.moduleIds : []) {
      const name = /\/node_modules\/((?:@[^/]+\/)?[^/]+)/.exec(id)?.[1]
      if (name) add(name)
    }
  }
}

/** With its dependencies: a package may carry them in its own file. */
function add(name: string): void {
  if (packages.has(name) || !existsSync(folderOf(name))) return
  packages.add(name)
  for (const dependency of Object.keys(manifestOf(name).dependencies ?? {})) add(dependency)
}

const folderOf = (name: string) => join(root, 'node_modules', name)
const manifestOf = (name: string) => JSON.parse(readFileSync(join(folderOf(name), 'package.json'), 'utf8'))

function allTexts(): string {
  /** Many packages of one maker have the same text. */
  const names = new Map([
    [readFileSync(join(root, monoFont), 'utf8'), ['Vantle Mono and Vantle Signs, which are JetBrains Mono']],
  ])
  for (const name of [...packages].sort()) {
    const { version, license } = manifestOf(name)
    const text = readdirSync(folderOf(name))
      .filter(file => /^(licen[cs]e|copying|notice|third.party)/i.test(file))
      .map(file => readFileSync(join(folderOf(name), file), 'utf8').trim())
      .join('\n\n')
    names.set(text, [...(names.get(text) ?? []), `${name} ${version} (${license})`])
  }
  return [...names].map(([text, names]) => `${names.join('\n')}\n\n${text}\n`).join(`\n${'-'.repeat(80)}\n\n`)
}
