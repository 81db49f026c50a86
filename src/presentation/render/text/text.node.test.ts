/*
 * Checks text drawing from line breaking to markup, on paragraphs made by hand. The helpers build
 * on one another: a run goes into a paragraph, and paragraphs go into a box. The first three tests
 * ask only the layout for line texts, widths and positions, while the later ones search the
 * finished SVG or XHTML. In the layout tests widths come from the estimating measurer, so the
 * expected numbers can be worked out by hand. Each test makes its own input and shares no state
 * with the others.
 */
import { expect, test } from 'vitest'
import { renderPreparedText } from './emit'
import { estimateTextWidth, layoutTextBody } from './layout'
import { buildLayoutInput } from './pieces'
import type { ParagraphData, RunData, TextRenderInput } from './records'
import { renderTextInMode } from './text-body'

/** A run of 18 pt: 24 px high, and by the estimate each Latin letter is 13.2 px wide, each Chinese one 24. */
const run = (text: string, fmt: RunData['fmt'] = {}, more?: Partial<RunData>): RunData => {
  return { text, fmt, sizePt: 18, ...more }
}

/**
 * `more` replaces whole fields and does not merge into them, so an `indent` given there must carry
 * all three of its values.
 */
function paragraph(runs: string | RunData[], more?: Partial<ParagraphData>): ParagraphData {
  return {
    runs: typeof runs === 'string' ? [run(runs)] : runs,
    align: 'left',
    level: 0,
    indent: { leftEmu: 0, rightEmu: 0, firstLineEmu: 0 },
    lineSpacing: null,
    spaceBefore: null,
    spaceAfter: null,
    bulletStyle: 'none',
    bulletDetail: {
      color: null,
      colorFollowText: false,
      sizePct: null,
      sizePts: null,
      sizeFollowText: false,
      font: null,
      fontFollowText: false,
    },
    bulletIsPicture: false,
    bulletImageHref: null,
    ...more,
  }
}

/** A text in a box of 200 × 100 px at the origin. */
function text(paraData: ParagraphData[], more?: Partial<TextRenderInput>): TextRenderInput {
  // `numberLabels` needs one entry for each paragraph, hence the `map`. The inner sizes are EMU,
  // at 9525 to the px.
  return {
    theme: null,
    paraData,
    numberLabels: paraData.map(() => null),
    autoFitScale: 1,
    lineHeightScale: 1,
    defaultPt: 18,
    themeFace: null,
    defaultColor: '#000000',
    anchor: 'top',
    wrap: true,
    innerX: 0,
    innerY: 0,
    innerW: 200 * 9525,
    innerH: 100 * 9525,
    measure: estimateTextWidth,
    vert: 'none',
    columns: null,
    ...more,
  }
}

const layout = (input: TextRenderInput) => layoutTextBody(buildLayoutInput(input), input.measure)

/**
 * A placement without tokens gives an empty string, which is how an empty line shows up in the
 * expected lists.
 */
function lines(input: TextRenderInput): string[] {
  return layout(input).placements.map(({ line }) => line.tokens.map(token => token.text).join(''))
}

test('lines end where the language allows it', () => {
  // 100 px hold seven Latin letters (92.4 px, eight need 105.6) or four Chinese ones (96 px).
  const narrow = { innerW: 100 * 9525 }
  // In the case of two styles, "a onetwo" has eight letters and is too wide, so the word moves
  // down whole although two runs make it up. Before "。" four characters would fit, but the stop
  // may not begin a line and takes the one before it along.
  const cases: [name: string, runs: string | RunData[], lines: string[], more?: Partial<ParagraphData>][] = [
    ['between words', 'one two three', ['one two', 'three']],
    ['never inside a word of two styles', [run('a one'), run('two', { bold: true })], ['a', 'onetwo']],
    ['between Chinese characters', '我们今天开会', ['我们今天', '开会']],
    ['not before closing punctuation', '我们今天。开会', ['我们今', '天。开会']],
    ['not after opening punctuation', '我们今「天开」会', ['我们今', '「天开」会']],
    ['behind a hyphen', 'a well-known-word', ['a well-', 'known-', 'word']],
    ['anywhere in a word wider than the line', 'abcdefghij', ['abcdefg', 'hij']],
    ['at breaks, each of which begins a line', 'a\n\nb\n', ['a', '', 'b', '']],
    ['anywhere in Latin words if the deck says so', 'ab cdefgh', ['ab cdef', 'gh'], { latinLineBreak: true }],
  ]
  for (const [name, runs, expected, more] of cases) {
    // The group in the pattern keeps each break as a run of its own. `filter` drops the empty
    // strings that `split` leaves between two breaks and behind the last one.
    const split =
      typeof runs === 'string'
        ? runs
            .split(/(\n)/)
            .filter(Boolean)
            .map(part => run(part))
        : runs
    expect(lines(text([paragraph(split, more)], narrow)), name).toEqual(expected)
  }
  expect(lines(text([paragraph('one two three')], { ...narrow, wrap: false }))).toEqual(['one two three'])
})

test('tabs lead to their stops', () => {
  const stops = (alignment: 'left' | 'center' | 'right' | 'decimal') => ({
    tabStops: [{ positionEmu: 150 * 9525, alignment }],
  })
  // The first line begins at 0 and the later ones at 36 px. One letter ends at 13.2, so its tab
  // stops at that margin; three end at 39.6, past it, and go on to the stop at 150.
  const hanging = { leftEmu: 36 * 9525, rightEmu: 0, firstLineEmu: -36 * 9525 }
  const cases: [name: string, text: string, more: Partial<ParagraphData>, startOfField: number][] = [
    ['the next inch without stops', 'a\tb', {}, 96],
    ['left', 'a\tb', stops('left'), 150],
    ['centre', 'a\tbb', stops('center'), 150 - 13.2],
    ['right', 'a\tbb', stops('right'), 150 - 26.4],
    ['decimal', 'a\t12.5', stops('decimal'), 150 - 26.4],
    ['the margin of the later lines', 'a\tb', { ...stops('left'), indent: hanging }, 36],
    ['a stop behind the margin', 'aaa\tb', { ...stops('left'), indent: hanging }, 150],
    ['a field too wide for its stop', 'aaaa\tbbbbbbbbbbbb', stops('right'), 52.8],
  ]
  for (const [name, content, more, start] of cases) {
    const [first] = layout(text([paragraph(content, more)], { wrap: false })).placements
    // The first line begins at 0 in all cases, so the widths of the text and the tab add up to the
    // start of the field. Twelve letters need 158.4 px and cannot end at 150, so there the tab
    // shrinks to nothing and the field starts at 52.8.
    const [before, tab] = first!.line.tokens
    expect(before!.width + tab!.width, name).toBeCloseTo(start)
  }
})

test('lines stand where the box, the spacing and the alignment put them', () => {
  const baselines = (input: TextRenderInput) => layout(input).placements.map(place => place.baselineY)
  const [first] = baselines(text([paragraph('a')]))
  expect(first).toBeCloseTo(23.52768)
  const space = { spaceBefore: { kind: 'pct' as const, value: 0.5 } }
  const spaced = baselines(text([paragraph('a', space), paragraph('b', space)]))
  expect(spaced[0], 'a text begins at the top of its box').toBeCloseTo(23.52768)
  // A line is 28.8 px high, and half of the 24 px font size comes on top.
  expect(spaced[1]! - spaced[0]!, 'per cent of the font size').toBeCloseTo(28.8 + 12)
  const double = baselines(text([paragraph('a\nb', { lineSpacing: { kind: 'pct', value: 2 } })]))
  expect(double[1]! - double[0]!).toBeCloseTo(57.6)
  const [bottom] = baselines(text([paragraph('a')], { anchor: 'bottom' }))
  expect(bottom! - first!).toBeCloseTo(100 - 28.8)
  const [flat] = baselines(text([paragraph('a')], { anchor: 'center', innerH: 0 }))
  // Half of the 28.8 px line stands above the middle of the empty box.
  expect(flat! - first!, 'a box without height').toBeCloseTo(-14.4)

  const { placements } = layout(text([paragraph('aa', { align: 'center', bulletStyle: 'bullet' })]))
  const { anchorX, bullet } = placements[0]!.line
  // `anchorX` is the middle of the 26.4 px wide text, so taking off 13.2 gives its left edge.
  expect(anchorX - 13.2 - bullet!.x, 'a bullet keeps its distance to centred text').toBeCloseTo(26.4)

  // Each column is (200 - 10) / 2 = 95 px wide, so the second begins at 105. Three lines take 86.4
  // px of the height of 100, and a fourth would need 115.2.
  const columns = { count: 2, gapPx: 10 }
  const words = text([paragraph('a\nb\nc\nd\ne')], { columns })
  expect(layout(words).placements.map(place => place.dx)).toEqual([0, 0, 0, 105, 105])
})

test('what the deck says about letters reaches the picture, and nothing else does', () => {
  // The quote would end an attribute, the bracket would open an element, and XML 1.0 does not
  // allow the control character at all.
  const hostile = '"/><script>\u0001'
  const markup = renderPreparedText(
    text(
      [
        paragraph([
          run('Ab', {
            cap: 'small',
            color: hostile,
            highlight: hostile,
            underline: 'dbl',
            strike: 'dblStrike',
          }),
          run(
            hostile,
            { font: hostile, outline: { color: hostile } },
            { href: `#${hostile}`, hrefTip: hostile },
          ),
          run('wave', {
            underline: 'wavy',
            shadow: { color: hostile, blurEmu: 0, distEmu: 0, angleDeg: 0 },
          }),
          run('up', { baseline: 0.3, textFill: { kind: 'none' } }),
        ]),
      ],
      { wrap: false },
    ),
  )
  expect(markup).not.toContain('<script')
  expect(markup).not.toContain('\u0001')
  expect(markup).toContain('font-size="24" fill="&quot;/&gt;&lt;script&gt;"')
  expect(markup).toContain('font-size="19.2"')
  // Raised text has 0.65 of its size, 15.6 px, and is lifted by 0.3 of the full 24 px, which is
  // 7.2.
  expect(markup).toMatch(/font-size="15.6" fill="none"[^>]* baseline-shift="7.2">up</)
  expect(markup.match(/<line /g)).toHaveLength(8)
})

test('a hostile width does not make an endless line', () => {
  const wide = renderPreparedText(
    text([paragraph([run('a', { underline: 'wavy', spc: 0 })])], { measure: () => ({ widthPx: 1e9 }) }),
  )
  // `match` gives null when no wave is drawn, so the test also fails if the underline goes
  // missing.
  expect(wide.match(/Q/g)!.length).toBeLessThanOrEqual(1001)
})

test('text that the browser lays out keeps to its own declarations', () => {
  // The semicolon would end a declaration and let the rest begin a new one.
  const hostile = 'x;background:url(http://example.com)'
  const markup = renderTextInMode(
    text([
      paragraph([run('plain'), run('\n'), run('two words', { underline: 'words' })]),
      paragraph([run('bad', { font: hostile, color: hostile, highlight: hostile })]),
    ]),
    'foreignObject',
    { vert: 'eaVert' },
  )
  expect(markup).toContain('<span style="font-size:24.00px;line-height:1.05">plain</span>')
  expect(markup).toContain('line-height:0;vertical-align:top"><br/></span>')
  // One underline for each of the two words, none for the space between them.
  expect(markup.match(/text-decoration:underline/g)).toHaveLength(2)
  expect(markup).toContain('writing-mode:vertical-rl')
  expect(markup).not.toMatch(/url\(|;background:/)
})
