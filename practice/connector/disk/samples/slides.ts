/*
 * Builds a presentation about login failures out of XML strings. line makes a paragraph, words and
 * block put paragraphs into boxes through testShape, and deckOf hands the joined shapes of each
 * slide to testPackage. Boxes are given in pixels of a 960 × 540 slide.
 */
import { testPackage, testShape } from '../../../../src/presentation/test-deck'

type Box = [x: number, y: number, width: number, height: number]

/** Four slides; the last one shows each of the typefaces that the reader brings a font for. */
export function reviewDeck(): Uint8Array {
  const rates: [string, number][] = [
    ['Wi-Fi', 0.1],
    ['4G 良好', 0.6],
    ['4G 拥挤', 6.2],
    ['4G 弱信号', 18.3],
  ]
  const bars = rates.flatMap(([network, percent], index) => {
    // A rate of 0.1 would be 2.8 wide and is raised to 4. The largest, 18.3, is 512.4 wide, and
    // its label ends at 890.4, within the 960 of the slide.
    const [y, width] = [150 + 84 * index, Math.max(4, percent * 28)]
    return [
      words([60, y, 180, 52], line(network, 20)),
      block([240, y, width, 52], 'accent1'),
      words([248 + width, y, 130, 52], line(`${percent}%`, 20, 'b="1"')),
    ]
  })
  const steps = ['超时放宽到 10 秒', '重试沿用 state', '发布后观察一周'].map((text, index) =>
    block([60 + 285 * index, 210, 270, 130], 'accent1', 'homePlate', line(text, 18, 'b="1"', 'lt1')),
  )
  const typefaces = ['Calibri', 'Cambria', 'Arial', 'Times New Roman', 'Courier New'].map(typeface =>
    line(`${typeface}: Login in 1.2 seconds`, 26, '', 'dk1', typeface),
  )
  // Later shapes lie over earlier ones, so the block that fills the first slide has to come before
  // its texts.
  const slides = [
    [
      block([0, 0, 960, 540], 'dk2'),
      words([80, 170, 800, 100], line('登录体验回顾', 48, 'b="1"', 'lt1')),
      words([80, 280, 800, 50], line('Acme Web · First quarter', 22, 'i="1"', 'lt2')),
    ],
    [title('失败集中在弱信号下'), ...bars],
    [title('分三步修复'), ...steps],
    [title('附录：品牌字体'), words([60, 140, 840, 330], typefaces.join(''))],
  ]
  return deckOf(slides.map(shapes => shapes.join('')))
}

/** A deck of 960 × 540 px with these shapes on its slides. */
export const deckOf = (slides: string[]) =>
  testPackage({ slides, presentation: '<p:sldSz cx="9144000" cy="5143500"/>' }).save()

const fill = (colour: string) => `<a:solidFill><a:schemeClr val="${colour}"/></a:solidFill>`

/**
 * The size is in points and written in hundredths, 20 as 2000. Text and look go into the XML
 * unescaped, so a bare & or < would break the slide.
 */
const line = (text: string, size: number, look = '', colour = 'dk1', typeface = 'Calibri') =>
  `<a:p><a:r><a:rPr sz="${size * 100}" ${look}>${fill(colour)}<a:latin typeface="${typeface}"/></a:rPr>
    <a:t>${text}</a:t></a:r></a:p>`

/**
 * An empty string comes back as it is, so a block without lines gets no body properties either.
 */
const body = (lines: string) => lines && `<a:bodyPr anchor="ctr"/>${lines}`

const words = (box: Box, lines: string) => testShape({ box, text: body(lines) })

const title = (text: string) => words([60, 40, 840, 70], line(text, 32, 'b="1"', 'dk2'))

const block = (box: Box, colour: string, shape = 'rect', lines = '') =>
  testShape({ box, properties: `<a:prstGeom prst="${shape}"/>${fill(colour)}`, text: body(lines) })
