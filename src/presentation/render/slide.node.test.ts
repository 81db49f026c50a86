import assert from 'node:assert/strict'
import { test } from 'vitest'
import { getSlides } from '../model/deck/presentation'
import { parseXml } from '../model/package/xml-parser'
import { openTestDeck, openTestSlide, type TestDeck, testShape } from '../test-deck'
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
