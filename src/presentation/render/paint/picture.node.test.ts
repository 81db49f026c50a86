/*
 * Checks the SVG text that renderPicture returns for pictures on a one-slide test deck. The helper
 * builds the slide, reads bytes and format back through the model, and passes on a paint that is
 * empty unless a test overrides it. The tests then cover cropping, recolouring with an outline,
 * and the labelled box that replaces a picture without a usable image.
 */
import { expect, test } from 'vitest'
import { getBlipFillBytes, getPictureBytes, getPictureFormat } from '../../model/shape/pictures'
import { openTestSlide } from '../../test-deck'
import { renderPicture } from './picture'
import { brightnessCurve } from './recolour'
import type { ShapePaint } from './shape-paint'

/**
 * Six header bytes are enough for the format to be detected, and they encode to eight base64
 * characters without padding.
 */
const gif = Uint8Array.from('GIF89a', letter => letter.charCodeAt(0))
const uri = 'data:image/gif;base64,R0lGODlh'

/** Draws a picture 100 px wide and high. */
function draw(
  blip: string,
  {
    properties = '<a:prstGeom prst="rect"/>',
    paint = {},
    bytes = gif,
    target = '/ppt/media/1.gif',
    text = '',
  }: {
    properties?: string
    paint?: Partial<ShapePaint>
    bytes?: Uint8Array
    target?: string
    text?: string
  } = {},
): string {
  // A target with a leading slash becomes a part of the package holding `bytes`; another target is
  // a plain link, so no part is added and `bytes` goes unused.
  const { shapes } = openTestSlide(
    {
      shapes: `<p:pic><p:nvPicPr><p:cNvPr id="2" name=""/></p:nvPicPr>
        <p:blipFill>${blip}</p:blipFill><p:spPr>${properties}</p:spPr></p:pic>`,
      rels: { rId9: ['image', target] },
    },
    target.startsWith('/') ? { parts: { [target]: ['image/unknown', bytes] } } : {},
  )
  const shape = shapes[0]!
  const none = {
    fill: 'none',
    fillAttrs: '',
    stroke: 'none',
    strokeWidth: 0,
    strokeAttrs: '',
    markerAttrs: '',
  }
  return renderPicture({
    shape,
    box: { x: 0, y: 0, w: 952500, h: 952500 },
    transform: '',
    text,
    bytes: getPictureBytes(shape) ?? getBlipFillBytes(shape),
    format: getPictureFormat(shape),
    paint: { defs: '', hiddenStart: 0, hiddenEnd: 0, ...none, ...paint },
  })
}

test('a cropped picture is enlarged until the rest fills its box', () => {
  // The crop leaves 50% of the width, so the image is drawn 100 / 0.5 = 200 px wide and starts 25%
  // of that, 50 px, left of the box.
  const svg = draw(
    '<a:blip r:embed="rId9"/><a:srcRect l="25000" r="25000"/><a:stretch><a:fillRect/></a:stretch>',
  )
  expect(svg).toMatch(/<clipPath id="(.+)"><rect x="0.00" .*<g clip-path="url\(#\1\)"><image/)
  expect(svg).toContain(`x="-50.00" y="0.00" width="200.00" height="100.00" href="${uri}"`)
})

test('a picture is recoloured, faded and outlined in its shape', () => {
  const svg = draw(
    `<a:blip r:embed="rId9"><a:alphaModFix amt="50000"/><a:grayscl/><a:lum bright="50000"/>
      <a:duotone><a:srgbClr val="000000"/><a:srgbClr val="FF0000"/></a:duotone></a:blip>`,
    { properties: '<a:prstGeom prst="ellipse"/>', paint: { stroke: '"><b', strokeWidth: 9525 } },
  )
  // The brightness gives one element, the grey step one and the duotone two, a grey matrix and a
  // colour ramp.
  expect(svg.match(/<fe(ComponentTransfer|ColorMatrix)/g)).toHaveLength(4)
  expect(svg).toContain('<feFuncR type="linear" slope="1" intercept="0.5"/>')
  expect(svg).toContain('<feFuncR type="table" tableValues="0 1"/><feFuncG type="table" tableValues="0 0"/>')
  expect(svg).toContain('opacity="0.500"/>')
  // The stroke holds a quote and angle brackets to prove that paint values are escaped.
  expect(svg).toMatch(/<g fill="none" stroke="&quot;&gt;&lt;b" stroke-width="1.00"><path d="M0.00,50.00/)
  // 128 / (128 - 63.5) for the positive contrast, and 64.5 / 128 for the negative one below.
  expect(brightnessCurve(0, 0.5).slope).toBeCloseTo(1.98449612)
  expect(brightnessCurve(0, -0.5).slope).toBeCloseTo(0.50390625)
})

test('what cannot be shown says so in a box', () => {
  const embedded = '<a:blip r:embed="rId9"/>'
  const unknown = new Uint8Array(7)
  // The bytes tell nothing here, so the type comes from the extension, whose case must not matter.
  expect(draw(embedded, { bytes: unknown, target: '/ppt/media/1.JPG' })).toContain('data:image/jpeg;base64,')
  expect(draw(embedded, { bytes: unknown, target: '/ppt/media/1.wmf', text: '<g>T</g>' })).toMatch(
    /data-pptx-fallback="image".*>picture \(unknown, 7 B\)<.*<\/g><g>T<\/g>$/,
  )
  expect(draw('<a:blip/>')).toContain('picture (no bytes)')
  const link = `https://example.com/${'x'.repeat(40)}`
  // The link has 60 characters, over the limit of 48, so its first 45 and an ellipsis remain.
  expect(draw('<a:blip r:link="rId9"/>', { target: link })).toContain(`picture (link: ${link.slice(0, 45)}…)`)
})
