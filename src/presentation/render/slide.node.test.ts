import assert from 'node:assert/strict'
import { test } from 'vitest'
import { getSlides } from '../model/deck/presentation'
import { Namespaces } from '../model/package/namespaces'
import { parseXml } from '../model/package/xml-parser'
import { decodeUtf8, encodeUtf8 } from '../platform'
import { openTestDeck, openTestSlide, type TestDeck, testPackage, testShape } from '../test-deck'
import { type RenderOptions, renderSlideToSvg } from './slide'

function draw(deck: TestDeck, options: RenderOptions = {}): string {
  const presentation = openTestDeck({ slides: [''], ...deck })
  return renderSlideToSvg(presentation, getSlides(presentation)[0]!, { textLayout: 'svg', ...options })
}

const background = (fill: string) => `<p:bg><p:bgPr>${fill}</p:bgPr></p:bg>`
const solid = (color: string, inner = '') =>
  background(`<a:solidFill><a:srgbClr val="${color}">${inner}</a:srgbClr></a:solidFill>`)
const rect = (attributes: string) => `<rect width="1280.00" height="720.00" ${attributes}/>`

test('the nearest background shows: of the slide, else the layout, else the master', () => {
  const master = { background: solid('111111') }
  const layout = { background: solid('222222') }
  assert.ok(
    draw({ master, layout, slides: [{ background: solid('333333') }] }).includes(rect('fill="#333333"')),
  )
  assert.ok(draw({ master, layout }).includes(rect('fill="#222222"')))
  assert.ok(draw({ master }).includes(rect('fill="#111111"')))
  assert.ok(draw({}).includes(rect('fill="#FFFFFF"')))
  assert.ok(
    draw({ master: { background: solid('444444', '<a:alpha val="50000"/>') } }).includes(
      rect('fill="#FFFFFF"') + rect('fill="#444444" fill-opacity="0.5"'),
    ),
  )
})

test('a cropped background picture is enlarged until its visible part fills the slide', () => {
  const fill =
    '<a:blipFill><a:blip r:embed="image"/><a:srcRect l="25000" r="25000"/><a:stretch/></a:blipFill>'
  const markup = draw({
    slides: [{ background: background(fill), rels: { image: ['image', '/ppt/media/a.png'] } }],
    parts: { '/ppt/media/a.png': ['image/png', Uint8Array.of(137, 80, 78, 71)] },
  })
  const position = 'x="-640.00" y="0.00" width="2560.00" height="720.00"'
  assert.ok(markup.includes(`<image opacity="1" ${position} href="data:image/png;base64,iVBORw=="`), markup)
})

test('the shapes of master and layout lie below those of the slide, unless they are hidden', () => {
  const named = (name: string, placeholder = '') => testShape({ name, placeholder })
  const deck = (slideAttrs = '', layoutAttrs = ''): TestDeck => ({
    master: named('master') + named('prompt', 'type="title"'),
    layout: { shapes: named('layout'), attrs: layoutAttrs },
    slides: [{ shapes: named('own'), attrs: slideAttrs }],
  })
  const shown = (markup: string) =>
    [...markup.matchAll(/data-pptx-shape-name="(\w+)"/g)].map(match => match[1])
  assert.deepEqual(shown(draw(deck())), ['master', 'layout', 'own'])
  assert.deepEqual(shown(draw(deck('showMasterSp="0"'))), ['own'])
  assert.deepEqual(shown(draw(deck('', 'showMasterSp="false"'))), ['layout', 'own'])
  assert.deepEqual(shown(draw(deck(), { background: false })), ['own'])
})

test('no text of a deck can break the document or bring elements into it', () => {
  const evil = '&quot;/&gt;&lt;script&gt;&#1;&#xD800;'
  const fill = `<a:solidFill><a:srgbClr val="${evil}"/></a:solidFill>`
  const run = `<a:r><a:rPr>${fill}<a:latin typeface="${evil}"/></a:rPr><a:t>${evil}</a:t></a:r>`
  const shape = testShape({
    name: evil,
    properties: `<a:prstGeom prst="rect"/>${fill}<a:ln>${fill}</a:ln>`,
    text: `<a:bodyPr/><a:p>${run}</a:p>`,
  })
  for (const textLayout of ['svg', 'foreignObject'] as const) {
    const { presentation, slide } = openTestSlide({ shapes: shape, background: solid(evil) })
    const markup = renderSlideToSvg(presentation, slide, { textLayout })
    assert.doesNotThrow(() => parseXml(markup))
    assert.ok(!markup.includes('<script') && !markup.includes('\u0001'))
  }
})

const box = '<a:xfrm><a:off x="0" y="0"/><a:ext cx="952500" cy="952500"/></a:xfrm>'
const picture = (id: string) =>
  `<p:pic><p:blipFill><a:blip r:embed="${id}"/></p:blipFill><p:spPr>${box}</p:spPr></p:pic>`
const count = (markup: string, part: string) => markup.split(part).length - 1

test('what is never drawn refuses no deck', () => {
  const deck = testPackage({ slides: [testShape({ text: 'shown' })], presentation: '<p:notesSz cy="1"/>' })
  const part = deck.getPart('/ppt/presentation.xml')!
  part.data = encodeUtf8(decodeUtf8(part.data).replace('<p:sldMasterId id="1"', '<p:sldMasterId'))
  const presentation = { package: deck }
  assert.match(renderSlideToSvg(presentation, getSlides(presentation)[0]!), /shown/)
})

test('past what a slide can show, its further texts, tables and charts are boxes', () => {
  const frame = (content: string) => `<p:graphicFrame>${box.replaceAll('a:xfrm', 'p:xfrm')}
    <a:graphic><a:graphicData>${content}</a:graphicData></a:graphic></p:graphicFrame>`
  const row = `<a:tr>${'<a:tc/>'.repeat(60)}</a:tr>`
  const chart = `<c:chartSpace xmlns:c="${Namespaces.chart}"><c:chart><c:plotArea><c:pieChart><c:ser><c:val><c:numLit>
    <c:ptCount val="15000"/></c:numLit></c:val></c:ser></c:pieChart></c:plotArea></c:chart></c:chartSpace>`
  const cases: [shape: string, drawn: number, label: RegExp][] = [
    [testShape({ text: 'word '.repeat(3_000) }), 2, />text \(15000 characters\)</],
    [
      frame(`<a:tbl><a:tblGrid><a:gridCol w="1"/></a:tblGrid>${row.repeat(40)}</a:tbl>`),
      2,
      />table \(40×60\)</,
    ],
    [frame('<c:chart r:id="c"/>'), 2, />chart/],
  ]
  for (const [shape, drawn, label] of cases) {
    const markup = draw({
      slides: [{ shapes: shape.repeat(4) + testShape(), rels: { c: ['chart', '/c.xml'] } }],
      parts: { '/c.xml': ['application/xml', chart] },
    })
    assert.equal(count(markup, 'data-pptx-fallback'), 4 - drawn)
    assert.match(markup, label)
  }
})

test('past what a slide can show, its further shapes are bare boxes, and effects are left out', () => {
  const glow = '<a:effectLst><a:glow rad="1905000"/></a:effectLst>'
  const glowing = testShape({ box: [0, 0, 1280, 720], properties: `<a:prstGeom prst="rect"/>${glow}` })
  const markup = draw({ slides: [glowing.repeat(4) + testShape().repeat(5_000)] })
  assert.deepEqual(
    [count(markup, '<feMorphology'), count(markup, '<rect data-pptx-fallback="shape"')],
    [2, 4],
  )
})

test('a link, a bullet picture or a format that leads out of the deck costs only itself', () => {
  const paragraphs = [
    '<a:r><a:rPr><a:hlinkClick r:id="c" action="ppaction://hlinksldjump"/></a:rPr><a:t>shown</a:t></a:r>',
    '<a:pPr><a:buBlip><a:blip r:embed="c"/></a:buBlip></a:pPr><a:r><a:t>shown</a:t></a:r>',
    '<a:r><a:rPr><a:blipFill><a:blip r:embed="c"/></a:blipFill></a:rPr><a:t>shown</a:t></a:r>',
  ]
  for (const paragraph of paragraphs) {
    const text = `<a:bodyPr/><a:p>${paragraph}</a:p>`
    const table = `<p:graphicFrame>${box.replaceAll('a:xfrm', 'p:xfrm')}<a:graphic><a:graphicData><a:tbl>
      <a:tblGrid><a:gridCol w="1"/></a:tblGrid><a:tr><a:tc><a:txBody>${text}</a:txBody></a:tc></a:tr>
      </a:tbl></a:graphicData></a:graphic></p:graphicFrame>`
    const shapes = testShape({ text, box: [0, 0, 300, 96] }) + table.replace('cx="952500"', 'cx="2857500"')
    const markup = draw({ slides: [{ shapes, rels: { c: ['slide', '../../../x.xml'] } }] })
    assert.equal(count(markup, '>shown<'), 2, paragraph)
    assert.doesNotMatch(markup, /<a |<image/)
  }
})

test('content that we do not know is shown by its fallback, once, also in a group', () => {
  const either = (
    name: string,
  ) => `<mc:AlternateContent><mc:Choice Requires="zz">${testShape({ name: 'choice' })}
    </mc:Choice><mc:Fallback>${testShape({ name })}</mc:Fallback></mc:AlternateContent>`
  const markup = draw({
    slides: [`${either('alone')}<p:grpSp><p:grpSpPr>${box}</p:grpSpPr>${either('member')}</p:grpSp>`],
  })
  assert.deepEqual(markup.match(/(?<=shape-name=")\w+/g), ['alone', 'member'])
})

test('an equation without a fallback is written in a line, with the text around it', () => {
  const run = (text: string) => `<m:r><m:t>${text}</m:t></m:r>`
  const square = (letter: string) => `<m:sSup><m:e>${run(letter)}</m:e><m:sup>${run('2')}</m:sup></m:sSup>`
  const root = `<m:rad><m:radPr/><m:deg/><m:e>${square('b')}${run('−1')}</m:e></m:rad>`
  const fraction = `<m:f><m:num>${root}</m:num><m:den>${run('2')}</m:den></m:f>`
  const lines = `<m:eqArr><m:e>${run('x&amp;=1')}</m:e><m:e>${run('y&amp;=2')}</m:e></m:eqArr>`
  const equation = run('𝐸=𝑚') + square('𝑐') + run('=') + fraction + run('，') + lines
  const text = `<a:bodyPr/><a:p><a:r><a:t>质能</a:t></a:r>
    <a14:m><m:oMathPara><m:oMath>${equation}</m:oMath></m:oMathPara></a14:m></a:p>`
  const shape = testShape({ text, box: [0, 0, 960, 96] })
  const markup = draw({
    slides: [`<mc:AlternateContent><mc:Choice Requires="a14">${shape}</mc:Choice></mc:AlternateContent>`],
  })
  assert.equal(markup.replace(/<[^>]+>/g, ''), '质能E=mc2=(√(b2−1))/2，x=1; y=2')
  assert.equal(count(markup, 'baseline-shift="7.2">2</tspan>'), 2)
})

test('an image that a slide shows many times stands in it once, under an id that no other slide has', () => {
  const large = new Uint8Array(1_000_000)
  large.set(encodeUtf8('GIF89a'))
  const deck: TestDeck = {
    slides: [
      {
        shapes: picture('a').repeat(600) + picture('b'),
        rels: { a: ['image', '/a.gif'], b: ['image', '/b.gif'] },
      },
    ],
    parts: { '/a.gif': ['image/gif', large], '/b.gif': ['image/gif', encodeUtf8('GIF87a')] },
  }
  const markup = draw(deck)
  const id = /<symbol id="([^"]+)"/.exec(markup)?.[1]
  assert.equal(count(markup, 'base64,R0lGODlh'), 1)
  assert.equal(count(markup, `<use x="0.00" y="0.00" width="100.00" height="100.00" href="#${id}"/>`), 600)
  assert.match(markup, /<image x="0.00" y="0.00" width="100.00" height="100.00" href="[^"]*R0lGODdh"/)
  assert.ok(!draw(deck).includes(`"${id}"`))
})

test('a TIFF, which browsers do not show, is a box that says so', () => {
  const markup = draw({
    slides: [{ shapes: picture('a'), rels: { a: ['image', '/a.tif'] } }],
    parts: { '/a.tif': ['image/tiff', Uint8Array.of(0x49, 0x49, 0x2a, 0)] },
  })
  assert.match(markup, /data-pptx-fallback="image".*picture \(tiff, 4 B\)/)
})

test('a gradient without stops takes the stops or the colour of its style', () => {
  const shape = testShape({
    properties: '<a:prstGeom prst="rect"/><a:gradFill><a:lin ang="0"/></a:gradFill>',
    after: '<p:style><a:fillRef idx="1"><a:srgbClr val="123456"/></a:fillRef></p:style>',
  })
  const formats = `<a:fillStyleLst><a:gradFill><a:gsLst><a:gs pos="0"><a:schemeClr val="phClr"/></a:gs>
    <a:gs pos="100000"><a:srgbClr val="654321"/></a:gs></a:gsLst><a:lin ang="5400000"/></a:gradFill></a:fillStyleLst>`
  assert.match(draw({ slides: [shape] }), /fill="#123456"/)
  assert.match(draw({ slides: [shape], theme: { formats } }), /stop-color="#123456".*stop-color="#654321"/)
})
