import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { Language, Parser } from 'web-tree-sitter'

// Reads a JSON list of PowerShell scripts, and fails with those that don't parse.

await Parser.init()
const grammar = createRequire(import.meta.url).resolve('tree-sitter-powershell/tree-sitter-powershell.wasm')
const parser = new Parser().setLanguage(await Language.load(grammar))
const parses = script => !parser.parse(script).rootNode.hasError

if (parses("if ($a) { 'open\n")) throw new Error('The parser accepts anything')
for (const script of JSON.parse(readFileSync(0, 'utf8')).filter(script => !parses(script))) {
  console.error(`This is no PowerShell:\n${script}`)
  process.exitCode = 1
}
