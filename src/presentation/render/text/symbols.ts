/**
 * The signs that documents use of fonts whose letters are pictures, each behind the letter that stands for it.
 * Hardly any phone has these fonts, but every one has the signs.
 */
const symbolFonts: [name: RegExp, signs: string][] = [
  [
    /^wingdings 2/i,
    '\x4f✗\x50✓\x51☒\x52☑\x53☒\x54☒\x95•\x96•\x97●\x98●\x99○\x9a○\x9f▪\xa0▪\xa1■\xa2■\xa3□\xa4□\xae◆\xaf◆',
  ],
  [/^wingdings 3/i, '\x70▲\x71▼\x74◀\x75▶\x7c◀\x7d▶\x84◀\x85▶\x9f→\xe2→'],
  [
    /^wingdings/i,
    '"✂#✁(☎)✆*✉6⌛?✍A✌B👌C👍D👎E☜F☞G☝H☟I✋J☺L☹N☠Q✈R☼T❄V✞X✠Y✡Z☪[☯l●m❍n■o□p□q❑r❒s◆t◆u◆v❖w◆x☒{❀|✿}❝~❞\x80⓪\x81①\x82②\x83③\x84④\x85⑤\x86⑥\x87⑦\x88⑧\x89⑨\x8a⑩\x8b⓿\x8c❶\x8d❷\x8e❸\x8f❹\x90❺\x91❻\x92❼\x93❽\x94❾\x95❿\x9e·\x9f•\xa1○\xa4◉\xa5◎\xa7▪\xa8□\xaa✦\xab★\xac✶\xad✴\xae✹\xaf✵\xb5✪\xb6✰\xd8➢\xdf←\xe0→\xe1↑\xe2↓\xe3↖\xe4↗\xe5↙\xe6↘\xe8➔\xef⇦\xf0⇨\xf1⇧\xf2⇩\xfb✗\xfc✓\xfd☒\xfe☑',
  ],
  [/^webdings/i, '3◀4▶5▲6▼a✓c□g■n●r✗'],
  [
    /^symbol/i,
    '"∀$∃\x27∋*∗-−@≅AΑBΒCΧDΔEΕFΦGΓHΗIΙJϑKΚLΛMΜNΝOΟPΠQΘRΡSΣTΤUΥVςWΩXΞYΨZΖ\x5c∴^⊥aαbβcχdδeεfφgγhηiιjϕkκlλmμnνoοpπqθrρsσtτuυvϖwωxξyψzζ~∼\xa0€\xa1ϒ\xa2′\xa3≤\xa4⁄\xa5∞\xa6ƒ\xa7♣\xa8♦\xa9♥\xaa♠\xab↔\xac←\xad↑\xae→\xaf↓\xb0°\xb1±\xb2″\xb3≥\xb4×\xb5∝\xb6∂\xb7•\xb8÷\xb9≠\xba≡\xbb≈\xbc…\xbf↵\xc0ℵ\xc1ℑ\xc2ℜ\xc3℘\xc4⊗\xc5⊕\xc6∅\xc7∩\xc8∪\xc9⊃\xca⊇\xcb⊄\xcc⊂\xcd⊆\xce∈\xcf∉\xd0∠\xd1∇\xd2®\xd3©\xd4™\xd5∏\xd6√\xd7⋅\xd8¬\xd9∧\xda∨\xdb⇔\xdc⇐\xdd⇑\xde⇒\xdf⇓\xe0◊\xe1〈\xe2®\xe3©\xe4™\xe5∑\xf1〉\xf2∫',
  ],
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
