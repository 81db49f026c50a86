/**
 * Measures what must be fast, in a real Chromium: the built app, with the practice host behind it.
 *
 *   npm run bench [-- room… folder with documents]
 *
 * Each file beside this folder is one room's, and exports `measure`. A `….page.ts` is its half in the browser.
 */

import { existsSync, readdirSync } from 'node:fs'
import { availableParallelism, loadavg } from 'node:os'
import { closePages, removeApp } from './pages'

interface Room {
  measure(documents?: string): Promise<void>
}

const rooms = readdirSync(new URL('..', import.meta.url))
  .filter(file => /^[\w-]+\.ts$/.test(file))
  .map(file => file.slice(0, -'.ts'.length))
const words = process.argv.slice(2)
const named = words.filter(word => rooms.includes(word))
const documents = words.find(word => !rooms.includes(word))
if (documents && !existsSync(documents)) {
  console.error(`${documents} is neither a folder nor one of these: ${rooms.join(', ')}`)
  process.exit(1)
}

console.log(`${availableParallelism()} cores, load ${loadavg()[0]!.toFixed(1)}. Median, worst, aim:`)
for (const name of named.length ? named : rooms) {
  console.log(`\n${name}`)
  try {
    const room: Room = await import(`../${name}.ts`)
    await room.measure(documents)
  } catch (error) {
    console.error(error)
    process.exitCode = 1
  }
  await closePages()
}
await removeApp()
