/**
 * Draws the slides of a deck into PNG files. Where LibreOffice is installed, its page of the same slide stands to the
 * right of ours.
 *
 *   npm run slides -- deck.pptx [outDir]
 */

import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { chromium } from 'playwright-core'
import { Package } from '../src/presentation/model/package/package'
import { substituteFontFamily } from '../src/presentation/render/text/fonts'
import { findChromium, findProgram } from './programs'
import { openSlidesPage } from './slides-browser'

/**
 * Both sides use this width in pixels, the image style and the scaling of the PDF pages, so they
 * can be compared at one scale.
 */
const slideWidth = 960

const [deckPath, outArgument] = process.argv.slice(2)
if (!deckPath || !existsSync(deckPath)) {
  console.error(deckPath ? `No such file: ${deckPath}` : 'Usage: npm run slides -- deck.pptx [outDir]')
  process.exit(2)
}
const bytes = readFileSync(deckPath)
const outDir = resolve(outArgument ?? join(tmpdir(), `slides-${basename(deckPath, '.pptx')}`))
mkdirSync(outDir, { recursive: true })

const browser = await chromium.launch({ executablePath: findChromium() })
try {
  const page = await openSlidesPage(browser)
  // As `inline-flex`, the body is only as wide as its pictures, so its screenshot holds them and
  // the gap between them.
  await page.setContent(`<style>
    body { display: inline-flex; margin: 0; gap: 4px; background: #f0f }
    img { width: ${slideWidth}px; background: #fff }
  </style>`)
  // Base64 has no quotes or backslashes, so it can stand inside the quoted string as it is.
  const count = await page.evaluate<number>(`slides.openDeck('${bytes.toString('base64')}')`)
  const references = officePages()
  for (let index = 0; index < count; index++) {
    // With 12 slides the first is 01, so the file names sort in slide order.
    const number = String(index + 1).padStart(String(count).length, '0')
    try {
      await page.evaluate(`slides.showSlide(${index}, ${JSON.stringify(references[index] ?? null)})`)
      await page.locator('body').screenshot({ path: join(outDir, `${number}.png`) })
    } catch (error) {
      // One slide that fails doesn't stop the others, but the command still ends with code 1.
      process.exitCode = 1
      console.error(`slide ${number}: ${(error as Error).message}`)
    }
  }
  console.log(`${count} slides in ${outDir}${references.length ? '' : ' (without LibreOffice)'}`)
} finally {
  await browser.close()
}

/** LibreOffice's pages as data URIs; none where it or `pdftoppm` is missing. */
function officePages(): string[] {
  const office = findProgram('soffice')
  if (!office || !findProgram('pdftoppm')) return []
  const folder = mkdtempSync(join(tmpdir(), 'slides-office-'))
  try {
    writeFileSync(join(folder, 'deck.pptx'), withOurFonts(bytes))
    // References are matched to slides by index: without the hidden slides, later pages would
    // stand beside the wrong ones.
    const hidden = 'pdf:impress_pdf_Export:{"ExportHiddenSlides":{"type":"boolean","value":"true"}}'
    // A profile of its own lets this run beside a LibreOffice that is already open.
    const profile = `-env:UserInstallation=${pathToFileURL(join(folder, 'profile'))}`
    const options = [
      '--headless',
      profile,
      '--convert-to',
      hidden,
      '--outdir',
      folder,
      join(folder, 'deck.pptx'),
    ]
    const { stderr } = spawnSync(office, options, { encoding: 'utf8' })
    if (!existsSync(join(folder, 'deck.pdf'))) {
      console.error(`LibreOffice made no PDF: ${stderr}`) // its exit code says nothing
      return []
    }
    // The -1 derives the height from the width and keeps the page's proportions.
    const scale = ['-scale-to-x', String(slideWidth), '-scale-to-y', '-1']
    spawnSync('pdftoppm', ['-png', ...scale, join(folder, 'deck.pdf'), join(folder, 'page')])
    // `pdftoppm` pads page numbers to one length, so a plain sort gives page order: page-02 comes
    // before page-10.
    return readdirSync(folder)
      .filter(name => name.startsWith('page'))
      .sort()
      .map(name => `data:image/png;base64,${readFileSync(join(folder, name), 'base64')}`)
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/** The deck with the typefaces that we write, so that both sides draw with the same fonts. */
function withOurFonts(deck: Uint8Array): Uint8Array {
  const copy = Package.load(deck)
  for (const part of copy.parts.filter(({ name }) => name.endsWith('.xml'))) {
    const text = Buffer.from(part.data).toString()
    // A typeface that begins with + refers to the theme, as +mn-lt does, and is left alone. The
    // theme's own `a:latin` names stand in an .xml part too, so they are replaced there.
    const substituted = text.replace(
      /(<a:latin\b[^>]*?\btypeface=")([^"+][^"]*)"/g,
      (_, start: string, typeface: string) => `${start}${substituteFontFamily(typeface)}"`,
    )
    // A part without a replacement keeps its original bytes rather than being decoded and encoded
    // again.
    if (substituted !== text) part.data = Buffer.from(substituted)
  }
  return copy.save()
}
