/*
 * Checks how images are found, measured and described, for pictures, for shapes with an image fill
 * and for backgrounds. Each test builds a deck from markup, reads it through the getters and
 * compares plain values. The byte tests share one PNG header, enough for format and pixel size
 * without any image data. An image's relationship id counts only within the part that holds the
 * fill, be it slide, layout or theme, so the tests place relationships at each of these levels.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import { openTestDeck, openTestSlide, testShape } from '../../test-deck'
import { getSlideLayout } from '../deck/layouts'
import { getSlides } from '../deck/presentation'
import { RelationshipType } from '../package/namespaces'
import {
  getBackgroundImageCrop,
  getBackgroundImageDuotone,
  getBackgroundImageNaturalSize,
  getLayoutBackground,
  getLayoutBackgroundImage,
  getMasterBackground,
  getSlideBackground,
  getSlideBackgroundGradient,
  getSlideBackgroundImage,
} from './backgrounds'
import {
  getBlipFillBytes,
  getPictureAlpha,
  getPictureBiLevel,
  getPictureBytes,
  getPictureCrop,
  getPictureDuotone,
  getPictureFillMode,
  getPictureFormat,
  getPictureLink,
  getPictureNaturalSize,
  getPicturePartName,
} from './pictures'

/** The signature and header of a PNG of 960 × 480 pixels. */
const png = Uint8Array.from([
  ...[0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 0, 0, 0, 13, 0x49, 0x48, 0x44, 0x52],
  ...[0, 0, 3, 0xc0, 0, 0, 1, 0xe0, 8, 2, 0, 0, 0, 0, 0, 0, 0],
])
const parts = { '/ppt/media/image1.png': ['image/png', png] as [string, Uint8Array] }
const picture = (fill: string, attrs = '') =>
  `<p:pic><p:nvPicPr/><p:blipFill ${attrs}>${fill}</p:blipFill><p:spPr/></p:pic>`

// The three shapes cover a picture with both an embedded and a linked image, a picture whose
// `r:embed` leads outside the deck, and an ordinary shape filled with the image.
test('an image is found through the relationships of the part that shows it', () => {
  const { shapes } = openTestSlide(
    {
      shapes:
        picture('<a:blip r:embed="rIdIn" r:link="rIdOut"/>', 'dpi="192"') +
        picture('<a:blip r:embed="rIdOut"/>') +
        testShape({ properties: '<a:blipFill><a:blip r:embed="rIdIn"/></a:blipFill>' }),
      rels: { rIdIn: ['image', '/ppt/media/image1.png'], rIdOut: ['image', 'https://example.com/a.png'] },
    },
    { parts },
  )
  const [inside, outside, filled] = shapes.map(shape => ({
    own: getPictureBytes(shape)?.length,
    fill: getBlipFillBytes(shape)?.length,
    part: getPicturePartName(shape),
    link: getPictureLink(shape),
    format: getPictureFormat(shape),
    width: getPictureNaturalSize(shape)?.width,
  }))
  const found = { part: '/ppt/media/image1.png', format: 'png' }
  // The byte getters split by kind: a picture answers only to `own`, a filled shape only to
  // `fill`. The optional chaining turns their null into undefined, whereas part, link and format
  // stay null.
  const nothing = { own: undefined, fill: undefined, part: null, link: null, format: null, width: undefined }
  const link = 'https://example.com/a.png'
  // With the stated `dpi` of 192, 960 pixels make 5 inches, and 5 × 914400 EMU is 4572000.
  assert.deepEqual(inside, { ...nothing, ...found, own: png.length, link, width: 4572000 })
  // An external target reached through `r:embed` gives neither bytes nor part, and the link is
  // null too because only `r:link` is read for it.
  assert.deepEqual(outside, nothing)
  // Without `dpi` in the fill or a density in the PNG, 96 applies: 960 / 96 is 10 inches, or
  // 9144000 EMU.
  assert.deepEqual(filled, { ...nothing, ...found, fill: png.length, width: 9144000 })
})

test('an image is laid, cropped and recoloured as its fill says', () => {
  const colors = '<a:prstClr val="black"/><a:schemeClr val="phClr"/>'
  // The markup mixes both spellings of a percentage, "10%" and 20000 for 20 %, with values that
  // have to fall back: `ty` in pixels becomes 0, the unknown `algn` becomes "tl" and the missing
  // `sy` becomes 1. The trailing space in `flip` does no harm.
  const { shapes } = openTestSlide(
    picture(
      `<a:blip><a:alphaModFix/><a:biLevel thresh="25000"/><a:duotone>${colors}</a:duotone></a:blip>
       <a:srcRect l="10%" b="20000"/><a:tile tx="1in" ty="3px" sx="50%" algn="center" flip="xy "/>`,
      'rotWithShape="0"',
    ) + picture('<a:blip/><a:stretch><a:fillRect t="-5000"/></a:stretch>'),
  )
  const [tiled, stretched] = shapes
  assert.deepEqual(getPictureFillMode(tiled!), {
    mode: 'tile',
    rotateWithShape: false,
    offsetX: 914400,
    offsetY: 0,
    scaleX: 0.5,
    scaleY: 1,
    alignment: 'tl',
    flip: 'xy',
  })
  // A negative side is kept as it is, −5000 giving −0.05, and sides that `a:fillRect` leaves out
  // are 0. Without `rotWithShape` the image turns with its shape.
  const stretch = { mode: 'stretch', rotateWithShape: true, left: 0, top: -0.05, right: 0, bottom: 0 }
  assert.deepEqual(getPictureFillMode(stretched!), stretch)
  assert.deepEqual(getPictureCrop(tiled!), { left: 0.1, top: 0, right: 0, bottom: 0.2 })
  // `a:alphaModFix` without `amt` counts as 100 %, hence 1. The threshold is given in per cent,
  // not as a fraction: 25000 is read as 0.25 and multiplied by 100.
  assert.deepEqual([getPictureAlpha(tiled!), getPictureBiLevel(tiled!)], [1, 25])
  // A picture has no colour to put in for `phClr`, so it resolves to null. Unresolved, it keeps
  // its scheme name, while the preset black, which has no such form, is still turned into hex.
  assert.deepEqual(getPictureDuotone(tiled!), { firstColor: '#000000', secondColor: null })
  assert.deepEqual(getPictureDuotone(tiled!, { resolveColors: false })?.colors, ['#000000', 'scheme:phClr'])
})

test('each level tells its own background, in the colours of the slide', () => {
  const background = (fill: string) => `<p:bg><p:bgPr>${fill}</p:bgPr></p:bg>`
  const accent = '<a:schemeClr val="bg1"><a:alpha val="50000"/></a:schemeClr>'
  const stop = '<a:gsLst><a:gs pos="0"><a:schemeClr val="phClr"/></a:gs></a:gsLst>'
  // Index 1001 picks the first entry of the theme's background fills, the gradient, and 1002 the
  // second, `a:noFill`. The slide maps bg1 to accent2, which shows whose colour map is used.
  const { slide } = openTestSlide(
    {
      background: `<p:bg><p:bgRef idx="1001"><a:schemeClr val="bg1"/></p:bgRef></p:bg>`,
      after: '<p:clrMapOvr><a:overrideClrMapping bg1="accent2"/></p:clrMapOvr>',
    },
    {
      theme: { formats: `<a:bgFillStyleLst><a:gradFill>${stop}</a:gradFill><a:noFill/></a:bgFillStyleLst>` },
      layout: { background: '<p:bg><p:bgRef idx="1002"><a:srgbClr val="FF0000"/></p:bgRef></p:bg>' },
      master: { background: background(`<a:solidFill>${accent}</a:solidFill>`) },
    },
  )
  const layout = getSlideLayout(slide)!
  assert.deepEqual(getSlideBackground(slide), { kind: 'gradient' })
  // `phClr` in the gradient becomes the bg1 of the slide's `p:bgRef`, which the override turns
  // into accent2.
  assert.equal(getSlideBackgroundGradient(slide)?.stops[0]?.resolvedColor, '#ED7D31')
  assert.deepEqual(getLayoutBackground(layout), { kind: 'inherit' })
  // The layout was reached from the slide, so the master's bg1 also comes out as the slide's
  // accent2. The alpha of 50000 is told apart from the colour, as 0.5.
  assert.deepEqual(getMasterBackground(layout), {
    kind: 'solid',
    color: '#ED7D31',
    opacity: 0.5,
  })
})

test('the details of a background image come from the nearest background', () => {
  const image = `<p:bg><p:bgPr><a:blipFill><a:blip r:embed="rIdImage"/><a:srcRect l="50000"/></a:blipFill></p:bgPr></p:bg>`
  const layout = {
    background: image,
    rels: { rIdImage: ['image', '/ppt/media/image1.png'] as ['image', string] },
  }
  // The slide has no background of its own, so crop and size have to come from the layout's image.
  const { slide } = openTestSlide('', { layout, parts })
  assert.equal(getLayoutBackgroundImage(getSlideLayout(slide)!)?.length, png.length)
  assert.equal(getBackgroundImageCrop(slide)?.left, 0.5)
  assert.deepEqual(getBackgroundImageNaturalSize(slide), { width: 9144000, height: 4572000 })

  // A plain fill on the slide hides the layout's image, and its crop must not show through.
  const white = '<p:bg><p:bgPr><a:solidFill><a:srgbClr val="FFFFFF"/></a:solidFill></p:bgPr></p:bg>'
  const covered = openTestSlide({ background: white }, { layout, parts })
  assert.equal(getBackgroundImageCrop(covered.slide), null)

  const duotone = '<a:duotone><a:schemeClr val="phClr"/><a:srgbClr val="FFFFFF"/></a:duotone>'
  const themed = openTestDeck({
    slides: [{ background: '<p:bg><p:bgRef idx="1001"><a:schemeClr val="accent2"/></p:bgRef></p:bg>' }],
    theme: {
      formats: `<a:bgFillStyleLst><a:blipFill><a:blip r:embed="rId1">${duotone}</a:blip></a:blipFill></a:bgFillStyleLst>`,
    },
    parts,
  })
  const ofTheme = { id: 'rId1', type: RelationshipType.image, target: '/ppt/media/image1.png' }
  // The relationship belongs to the theme part, because the `r:embed` stands in the theme's fill
  // and would find nothing among those of the slide.
  themed.package.setRels('/ppt/theme/theme1.xml', { items: [{ ...ofTheme, targetMode: 'Internal' }] })
  const [inTheme] = getSlides(themed)
  assert.equal(getSlideBackgroundImage(inTheme!)?.length, png.length, 'the theme keeps its images itself')
  // The duotone's `phClr` takes the accent2 that the slide's `p:bgRef` passes to the theme's fill.
  assert.equal(getBackgroundImageDuotone(inTheme!)?.firstColor, '#ED7D31')
})
