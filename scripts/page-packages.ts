import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

const root = join(import.meta.dirname, '..')
const nodeOnly = ['@lydell/node-pty', 'ssh2', 'ws']
const imported = /(?:from |import[ (]\s*)'([^'.][^']*)'/g

/** Every module of a package that a page, a worker or a test in the browser imports, however late. */
export function pagePackages(): string[] {
  const { dependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'))
  const packages = Object.keys(dependencies).filter(name => !nodeOnly.includes(name))
  const sources = ['src', 'practice']
    .flatMap(folder =>
      readdirSync(join(root, folder), { recursive: true }).map(file => join(root, folder, String(file))),
    )
    .filter(file => file.endsWith('.ts') && !file.endsWith('.node.test.ts'))
  const modules = sources
    .flatMap(file => [...readFileSync(file, 'utf8').matchAll(imported)].map(match => match[1]!))
    .filter(module => packages.some(name => module === name || module.startsWith(`${name}/`)))
    .filter(module => !/\?|\.(css|json|wasm|woff2)$/.test(module)) // these are served as they are
  return [...new Set(modules)].sort()
}
