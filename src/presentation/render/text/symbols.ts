/**
 * The signs that decks use of fonts whose letters are pictures, each behind the letter that stands for it.
 * Hardly any phone has these fonts, but every one has the signs.
 */
const symbolFonts: [name: RegExp, signs: string][] = [
  [/^wingdings 2/i, '\x50✓\x52☑\x95•\x96•\x97●\x98●\x99○\x9a○\x9f▪\xa0▪\xa1■\xa2■\xa3□\xa4□\xae◆\xaf◆'],
  [/^wingdings 3/i, '\x70▲\x71▼\x74◀\x75▶\x7c◀\x7d▶\x84◀\x85▶\x9f→\xe2→'],
  [
    /^wingdings/i,
    'J☺l●m❍n■o□p□q❑r❒s◆t◆u◆v❖w◆x☒\x9f•\xa1○\xa7▪\xa8□\xab★\xd8➢\xdf←\xe0→\xe1↑\xe2↓\xe8➔\xf0⇨\xfb✗\xfc✓\xfd☒\xfe☑',
  ],
  [/^webdings/i, '3◀4▶5▲6▼a✓c□g■n●r✗'],
  [/^symbol/i, '\x2d−\xa8♦\xae→\xb7•\xde⇒'],
  [/^(star|open)symbol/i, '\x2d–\x6c●\x6e■\x75◆\xa7▪\xb7•\xfc✓'],
]

const signTables = new Map<string, Map<number, string>>()

function signsOf(font: string): Map<number, string> | undefined {
  const signs = symbolFonts.find(([name]) => name.test(font))?.[1]
  if (!signs) return undefined
  let table = signTables.get(signs)
  if (!table) {
    const characters = [...signs]
    table = new Map()
    for (let i = 0; i < characters.length; i += 2) table.set(characters[i]!.charCodeAt(0), characters[i + 1]!)
    signTables.set(signs, table)
  }
  return table
}

/** The text with ordinary signs for the letters of a symbol font, which files also write as U+F0xx. */
export function replaceSymbols(text: string, font: string | null | undefined, unknown?: string): string {
  const own = signsOf(font ?? '')
  if (!own && !/[\uf020-\uf0ff]/.test(text)) return text
  const table = own ?? signsOf('wingdings')!
  return Array.from(text, character => {
    const code = character.charCodeAt(0)
    const isSymbol = (code >= 0xf020 && code <= 0xf0ff) || (own && code > 0x20 && code <= 0xff)
    return isSymbol ? (table.get(code & 0xff) ?? unknown ?? character) : character
  }).join('')
}
