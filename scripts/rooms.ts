/*
 * Turns the order of the rooms into import bans for Biome. Each room's entry bans the rooms after
 * it in the list, together with the practice, desktop and presentation folders; separate entries
 * cover the slide viewers, the presentation library and the native part. Run as a script, the
 * module writes the result to biome.rooms.json; when imported, it only offers the list and the
 * rules.
 */
import { writeFileSync } from 'node:fs'

/** The rooms of the app, lowest first. A room imports only from those before it. */
export const rooms = [
  'shell',
  'conversation',
  'navigation',
  'servers',
  'runtime',
  'terminal',
  'files',
  'gateway',
  'sharing',
  'agent-config',
  'groups',
  'settings',
]

function ban(folders: string[], message: string) {
  // The first pattern catches an import of the folder itself, such as `../shell`, the second one
  // of something inside it, such as `../shell/store`.
  return { group: folders.flatMap(folder => [`**/${folder}`, `**/${folder}/**`]), message }
}

/** One entry for each room: where two entries match a file, Biome takes the later one's options alone. */
export function roomRules() {
  const practice = ban(['practice'], 'The app must run without the practice host. Only tests may use it.')
  const desktop = ban(['desktop'], 'The page knows the native part by the contract in shell/bridge/ alone.')
  const slides = ban(
    ['presentation'],
    'Only files/viewers/ draws slides. Ask it through a door in shell/hooks.ts.',
  )
  const repeat = {
    group: ['lit-html/directives/repeat.js', 'lit-html/directives/keyed.js'],
    message: 'It leaks: take the one in shell/frame/repeat.ts.',
  }
  const entry = (includes: string[], patterns: object[]) => ({
    includes,
    linter: { rules: { style: { noRestrictedImports: { level: 'error', options: { patterns } } } } },
  })
  const entries = rooms.map((room, index) => {
    const above = rooms.slice(index + 1)
    // The last room has none above it and gets no such ban, rather than one with an empty group.
    const patterns = above.length
      ? [
          ban(
            above,
            `${room}/ lies below this folder: declare a door in shell/hooks.ts and let the higher room provide it.`,
          ),
        ]
      : []
    const files = [`src/${room}/**`, '!**/*.test.ts']
    // The viewers have an entry of their own below, which lacks the ban on slides.
    if (room === 'files') files.push('!src/files/viewers/**')
    return entry(files, [...patterns, practice, desktop, slides, repeat])
  })
  // `files` is at index 6, so this starts with `gateway` at 7.
  const aboveFiles = rooms.slice(rooms.indexOf('files') + 1)
  entries.push(
    entry(
      ['src/files/viewers/**', '!**/*.test.ts'],
      [
        ban(
          aboveFiles,
          'files/ lies below this folder: declare a door in shell/hooks.ts and let the higher room provide it.',
        ),
        practice,
        desktop,
        repeat,
      ],
    ),
  )
  entries.push(
    entry(
      ['src/presentation/**', '!**/*.test.ts'],
      [
        ban(rooms, 'presentation/ is a library of its own and imports nothing of the app.'),
        practice,
        desktop,
      ],
    ),
  )
  entries.push(entry(['desktop/**', '!**/*.test.ts'], [practice]))
  return entries
}

if (process.argv[1]?.endsWith('rooms.ts')) {
  writeFileSync('biome.rooms.json', `${JSON.stringify({ overrides: roomRules() }, null, 2)}\n`)
}
