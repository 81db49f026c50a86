import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { openSlidesPage } from '../slides-browser'
import { benchBrowser } from './rig/pages'
import { repeat, report } from './rig/report'

/** The deck whose opening is measured: many slides with much in them. */
const largeDeck = 'customGeo.pptx'

/** Measures opening a deck and drawing slides, each once in a freshly opened deck. */
export async function measure(deckFolder?: string): Promise<void> {
  if (!deckFolder) {
    console.log('Slides: skipped, for want of a folder with PowerPoint files')
    return
  }
  const page = await openSlidesPage(await benchBrowser())
  await page.evaluate('slides.loadFonts()')
  const time = (name: string) =>
    page.evaluate<{ open: number; slides: number[] }>(
      `slides.timeDeck('${readFileSync(join(deckFolder, name), 'base64')}')`,
    )
  const drawn: { name: string; time: number }[] = []
  const decks = readdirSync(deckFolder).filter(name => name.endsWith('.pptx'))
  for (const name of decks) {
    const { slides } = await time(name).catch(() => ({ slides: [] })) // some decks are there to be refused
    drawn.push(...slides.map((value, index) => ({ name: `${name}, slide ${index + 1}`, time: value })))
  }
  if (decks.includes(largeDeck)) {
    report(`Opening ${largeDeck}`, await repeat(5, async () => (await time(largeDeck)).open), '100 ms')
  }
  drawn.sort((a, b) => a.time - b.time)
  const slowest = drawn.at(-1)
  if (!slowest) return
  report(`Drawing a slide, median of ${drawn.length}`, [drawn[drawn.length >> 1]!.time], '5 ms')
  report(`Drawing the slowest (${slowest.name})`, [slowest.time], '100 ms')
}
