import assert from 'node:assert/strict'
import { test } from 'vitest'
import { openTestSlide, type TestDeck, type TestSheet, testShape } from '../test-deck'
import { renderSlideToSvg } from './slide'

/** The slide's own shapes as markup, with the numbers of ids left out. */
function draw(shapes: TestSheet, rest: Omit<TestDeck, 'slides'> = {}): string {
  const { presentation, slide } = openTestSlide(shapes, rest)
  const svg = renderSlideToSvg(presentation, slide, { textLayout: 'svg' })
  return svg
    .slice(svg.indexOf('<g data-pptx-shape-id'), svg.lastIndexOf('</svg>'))
    .replace(/vxdef-\w+/g, 'ID')
}

const line = '<a:ln w="19050"><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></a:ln>'
const connector = (preset: string, attrs = '') => `
  <p:cxnSp><p:nvCxnSpPr><p:cNvPr id="5" name="Link"/><p:cNvCxnSpPr/><p:nvPr/></p:nvCxnSpPr><p:spPr>
    <a:xfrm ${attrs}><a:off x="0" y="0"/><a:ext cx="952500" cy="476250"/></a:xfrm>
    <a:prstGeom prst="${preset}"/></p:spPr></p:cxnSp>`
const group = (attrs: string, child: string, scale = 1) => `
  <p:grpSp><p:nvGrpSpPr><p:cNvPr id="7" name="Group"/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr>
    <a:xfrm ${attrs}><a:off x="0" y="0"/><a:ext cx="${952500 * scale}" cy="${952500 * scale}"/>
      <a:chOff x="0" y="0"/><a:chExt cx="952500" cy="952500"/></a:xfrm></p:grpSpPr>${child}</p:grpSp>`

test('a connector runs from corner to corner and always shows', () => {
  const cases: [preset: string, attrs: string, expected: string][] = [
    ['line', 'flipV="1"', 'x1="0.00" y1="50.00" x2="100.00" y2="0.00" stroke="#000000" stroke-width="2.00"'],
    ['bentConnector3', '', 'd="M0.00 0.00 L50.00 0.00 L50.00 50.00 L100.00 50.00"'],
    ['curvedConnector2', 'flipH="1"', 'd="M100.00 0.00 Q0.00 0.00 0.00 50.00"'],
  ]
  for (const [preset, attrs, expected] of cases) {
    assert.ok(
      draw(connector(preset, attrs)).includes(expected),
      `${preset}: ${draw(connector(preset, attrs))}`,
    )
  }
})

test('a shape without height shows its text, and its outline only where that is a line', () => {
  const flat = (preset: string) =>
    draw(
      testShape({ box: [10, 20, 200, 0], properties: `<a:prstGeom prst="${preset}"/>${line}`, text: 'Flat' }),
    )
  assert.match(flat('line'), /<line x1="10.00" y1="20.00" x2="210.00" y2="20.00" stroke="#FF0000"/)
  assert.match(flat('line'), />Flat</)
  assert.doesNotMatch(flat('rect'), /<rect|<line/)
  assert.match(flat('rect'), />Flat</)

  const arrow = line.replace('</a:ln>', '<a:tailEnd type="triangle"/></a:ln>')
  const sloped = draw(testShape({ box: [0, 0, 30, 40], properties: `<a:prstGeom prst="line"/>${arrow}` }))
  assert.match(sloped, /<line x1="0.00" y1="0.00" x2="27.00" y2="36.00"/, 'it ends beneath its arrowhead')
})

test('an upright line that a deck draws by itself keeps its shadow', () => {
  const path =
    '<a:path w="9" h="9"><a:moveTo><a:pt x="4" y="0"/></a:moveTo><a:lnTo><a:pt x="4" y="9"/></a:lnTo></a:path>'
  const shadow = '<a:effectLst><a:outerShdw dist="9525"/></a:effectLst>'
  const properties = `<a:custGeom><a:pathLst>${path}</a:pathLst></a:custGeom>${line}${shadow}`
  const filtered = /<g filter="[^"]+"><rect x="0.00" y="0.00" width="9.00" height="90.00" fill="none"\/><path/
  assert.match(draw(testShape({ box: [0, 0, 9, 90], properties })), filtered)
})

test('text is neither mirrored nor stretched by its shape and the groups around it', () => {
  const flipped = draw(
    testShape({ text: 'Up', properties: '<a:prstGeom prst="rect"/>' }).replace(
      '<a:xfrm>',
      '<a:xfrm flipV="1">',
    ),
  )
  assert.match(flipped, /<g transform="translate\(0 96.00\) scale\(1 -1\)"><g><rect/)
  assert.match(flipped, /<g transform="rotate\(180 48.00 48.00\)">/)

  const grouped = draw(group('flipH="1"', testShape({ text: 'In' }), 2))
  assert.match(grouped, /<g transform="translate\(200.00 0\) scale\(-1 1\) translate\(0.00 0.00\)">/)
  assert.match(grouped, /<rect x="0.00" y="0.00" width="192.00" height="192.00"/)
  assert.match(grouped, /<g transform="translate\(192.00 0\) scale\(-1 1\)"><g data-pptx-paragraph/)
  const wide = group('', testShape({ box: [10, 10, 40, 20] }).replace('<a:xfrm>', '<a:xfrm rot="5400000">'))
  const onItsSide = draw(wide.replace('<a:ext cx="952500"', '<a:ext cx="1905000"'))
  assert.match(onItsSide, /<rect x="40.00" y="0.00" width="40.00" height="40.00"/)
  const twice = draw(group('flipH="1"', group('flipH="1"', testShape({ text: 'In' }))))
  assert.doesNotMatch(twice, /<g transform="translate\(96.00 0\) scale\(-1 1\)">/)
})

test('a text that is to fit its shape shrinks in steps, down to a quarter', () => {
  const sizes: [lines: number, fontSize: string][] = [
    [3, '24'],
    [4, '20.4'],
    [40, '6'],
  ]
  for (const [lines, fontSize] of sizes) {
    const text = `<a:bodyPr><a:normAutofit/></a:bodyPr>${'<a:p><a:r><a:t>Fit</a:t></a:r></a:p>'.repeat(lines)}`
    const [, size] = /font-size="([^"]*)"/.exec(draw(testShape({ text, box: [0, 0, 96, 110] })))!
    assert.equal(size, fontSize)
  }
})

test('an image fills the outline that its shape brings along, also where a group shows it larger', () => {
  const corner = (x: number, y: number) => `<a:lnTo><a:pt x="${x}" y="${y}"/></a:lnTo>`
  const path = `<a:moveTo><a:pt x="0" y="0"/></a:moveTo>${corner(952500, 0)}${corner(0, 952500)}<a:close/>`
  const properties = `<a:custGeom><a:pathLst><a:path>${path}</a:path></a:pathLst></a:custGeom>
    <a:blipFill><a:blip r:embed="rId9"/></a:blipFill>`
  const shapes = group('', testShape({ box: [0, 0, 100, 100], properties }), 2)
  const image = '/ppt/media/1.gif'
  const svg = draw(
    { shapes, rels: { rId9: ['image', image] } },
    { parts: { [image]: ['image/gif', 'GIF89a'] } },
  )
  assert.match(svg, /<clipPath id="ID"><path d="M0.00,0.00 L200.00,0.00 L0.00,200.00 Z"/)
})

test('what cannot be drawn is a marked box', () => {
  const frame = (content: string) => `
    <p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="9" name="Frame"/></p:nvGraphicFramePr>
      <p:xfrm><a:off x="0" y="0"/><a:ext cx="952500" cy="952500"/></p:xfrm>
      <a:graphic><a:graphicData>${content}</a:graphicData></a:graphic></p:graphicFrame>`
  const cases: [shape: string, expected: RegExp][] = [
    [
      testShape({ properties: '<a:prstGeom prst="foo&lt;"/>' }),
      /data-pptx-preset="foo&lt;"><title>preset: foo&lt;</,
    ],
    [
      testShape({ properties: '<a:custGeom><a:pathLst><a:path><a:lnTo/></a:path></a:pathLst></a:custGeom>' }),
      /data-pptx-fallback="custGeom"><g><g><rect/,
    ],
    [frame('<a:tbl/>'), /data-pptx-fallback="graphicFrame".+table \(0×0\)</],
    [frame(''), /data-pptx-fallback="graphicFrame".+>graphicFrame</],
  ]
  for (const [shape, expected] of cases) assert.match(draw(shape), expected)
})

test('names, links and hidden shapes', () => {
  const named = testShape({ name: 'A &quot;b&quot; &lt;c>' })
  assert.match(draw(named), /^<g data-pptx-shape-id="2"><g data-pptx-shape-name="A &quot;b&quot; &lt;c&gt;">/)
  assert.match(
    draw(
      named.replace(
        '/><p:cNvSpPr',
        '><a:hlinkClick action="ppaction://hlinkshowjump?jump=nextslide"/></p:cNvPr><p:cNvSpPr',
      ),
    ),
    /^<g data-pptx-shape-id="2"><a href="#pptx-next-slide"><g/,
  )
  assert.equal(draw(named.replace('<p:cNvPr', '<p:cNvPr hidden="1"')), '')
})

test('shadows lie under a shape; soft edges take the place of the shape and of its shadow', () => {
  const shape = (effects: string) =>
    draw(testShape({ properties: `<a:prstGeom prst="rect"/><a:effectLst>${effects}</a:effectLst>` }))
  const shadow = '<a:outerShdw dist="38100" dir="2700000"/>'
  const merge = (...layers: string[]) =>
    `<feMerge>${layers.map(layer => `<feMergeNode in="${layer}"/>`).join('')}</feMerge>`

  const plain = shape(shadow)
  assert.match(
    plain,
    /<feDropShadow dx="2.83" dy="2.83" stdDeviation="0.00" flood-color="#000000" flood-opacity="1.000"/,
  )
  assert.ok(plain.includes(merge('shdwOut0', 'SourceGraphic')))
  assert.ok(shape(`${shadow}<a:innerShdw/><a:softEdge rad="9525"/>`).includes(merge('softOut6', 'innerOut1')))

  const endless = shape('<a:glow rad="9525000"/>')
  assert.match(endless, /operator="dilate" radius="100.00"/, 'no glow keeps the browser busy')

  const mirrored = shape('<a:reflection/>')
  assert.match(
    mirrored,
    /<g transform="translate\(0 192.00\) scale\(1 -1\)" mask="url\(#ID\)" data-pptx-reflection="1"><rect/,
  )
  assert.doesNotMatch(mirrored, /<filter/)
})

test('letters are filled with a picture, outlined, reflected, lit and embossed', () => {
  const image = { rels: { image: ['image', '/image.gif'] } } satisfies TestSheet
  const parts: TestDeck['parts'] = { '/image.gif': ['image/gif', 'GIF89a'] }
  const effect = (markup: string) => `<a:effectLst>${markup}</a:effectLst>`
  const cases: [run: string, expected: RegExp, body?: string][] = [
    [
      '<a:blipFill><a:blip r:embed="image"/></a:blipFill>',
      /<pattern id="ID".*image\/gif.*="url\(#ID\)"[^>]*>Word</,
    ],
    [line, /<tspan [^>]*stroke="#FF0000" stroke-width="2"[^>]*>Word</],
    [effect('<a:reflection sy="-100000"/>'), / scale\(1 -1\)[^>]* mask="[^>]*><text.*>Word<.*>Word</],
    [effect('<a:glow rad="9525000"/>'), /operator="dilate" radius="100".*>Word<.*>Word</],
    [
      '',
      />Word<.*<feDiffuseLighting.*<text [^>]*filter="[^>]*><tspan[^>]*>Word</,
      '<a:sp3d><a:bevelT/></a:sp3d>',
    ],
  ]
  for (const [run, expected, body = ''] of cases) {
    const text = `<a:bodyPr>${body}</a:bodyPr><a:p><a:r><a:rPr>${run}</a:rPr><a:t>Word</a:t></a:r></a:p>`
    assert.match(draw({ ...image, shapes: testShape({ text }) }, { parts }), expected)
  }
})

test('a shape shows the image fill that it has from its group, its layout or its master', () => {
  const fill = '<a:blipFill><a:blip r:embed="image"/></a:blipFill>'
  const filled = testShape({ placeholder: 'type="title"', properties: fill })
  const title = testShape({ placeholder: 'type="title"' })
  const member = testShape({ properties: '<a:grpFill/>' })
  const withImage = (shapes: string): TestSheet => ({ shapes, rels: { image: ['image', '/image.gif'] } })
  const parts: TestDeck['parts'] = { '/image.gif': ['image/gif', 'GIF89a'] }
  for (const svg of [
    draw(withImage(group('', member).replace('</a:xfrm>', `</a:xfrm>${fill}`)), { parts }),
    draw(title, { layout: withImage(filled), parts }),
    draw(title, { layout: title, master: withImage(filled), parts }),
  ]) {
    assert.match(svg, /<image [^>]*href="data:image\/gif/)
  }
})
