/*
 * Opens each deck of a folder in a Chromium page and reports how long the slides take to draw. The
 * page does the timing and returns the numbers; this side passes the decks in, one at a time, and
 * picks out the medians and the slowest slide.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { findChromium } from './programs'
import { openSlidesPage } from './slides-browser'

/** The deck whose opening is measured: many slides with much in them. */
const largeDeck = 'customGeo.pptx'

/** Measures opening a deck and drawing slides, each once in a freshly opened deck. */
export async function benchSlides(deckFolder?: string): Promise<void> {
  if (!deckFolder) {
    console.log('Slides: skipped, for want of a folder with PowerPoint files')
    return
  }
  const browser = await chromium.launch({ executablePath: findChromium() })
  try {
    const page = await openSlidesPage(browser)
    await page.evaluate('slides.loadFonts()')
    // The deck travels inside the script's text. Base64 has no quotes or backslashes, so it needs
    // no escaping there.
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
      const opened: number[] = []
      // Five openings, of which the third in order is the median.
      while (opened.length < 5) opened.push((await time(largeDeck)).open)
      report(`Opening ${largeDeck}`, opened.sort((a, b) => a - b)[2]!, 100)
    }
    drawn.sort((a, b) => a.time - b.time)
    // None if no slide was drawn; there is no median to report then either.
    const slowest = drawn.at(-1)
    if (!slowest) return
    report(`Drawing a slide, median of ${drawn.length}`, drawn[drawn.length >> 1]!.time, 5)
    report(`Drawing the slowest (${slowest.name})`, slowest.time, 100)
  } finally {
    await browser.close()
  }
}

/**
 * 7.24 is printed as 7.2 and 38.6 as 39. The aim is only printed beside the value: a slower one
 * doesn't fail the run.
 */
function report(name: string, value: number, aim: number): void {
  console.log(
    `${name.padEnd(54)}${value.toFixed(value < 10 ? 1 : 0).padStart(7)}${''.padEnd(7)} ms  ≤ ${aim}`,
  )
}
