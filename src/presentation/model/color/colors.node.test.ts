/*
 * Pins down how colour markup becomes a hex value, an opacity or a list of transforms, how a slide
 * finds its colour map, and which colour tokens are accepted. The value tests parse small snippets
 * and compare exact results, so rounding and the order of transforms count too. The colour map
 * test builds a deck in which master, layout and slides each set something different.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import { openTestDeck, openTestSlide, testShape } from '../../test-deck'
import { getLayoutDecorationShapes, getSlideLayout } from '../deck/layouts'
import { getSlides } from '../deck/presentation'
import { Namespaces } from '../package/namespaces'
import { parseXml } from '../package/xml-parser'
import { checkColorToken, parseColorToken } from '../vocabularies'
import { readColorAlpha, readColorTransforms, resolveColor } from './colors'
import { getDefaultTextColor, getThemeContext } from './theme'

/**
 * Puts the drawing namespace on the outermost element, and its children inherit it; without it the
 * colour would be turned down.
 */
const parse = (markup: string) => parseXml(markup.replace(/^<(\w+)/, `<$1 xmlns="${Namespaces.dml}"`)).root

test('every way to write a colour gives its value, with the transforms in order', () => {
  const { slide } = openTestSlide('')
  const { theme, colorMap } = getThemeContext(slide)
  // White at shade 50% is 0.5 in linear light, which is 0.735 in sRGB and so BC. Black at tint 0.5
  // ends at the same value; the alpha after it leaves the colour alone, and the lumMod without a
  // value is dropped. A hue of -7200000 is -120 degrees, the same as 240, hence blue twice. Names
  // such as "constructor" and "__proto__" must not find what plain objects inherit.
  const cases: [markup: string, color: string | null][] = [
    ['<srgbClr val="4472c4"/>', '#4472C4'],
    ['<srgbClr val="4472C4"><lumMod val="75000"/></srgbClr>', '#2F5597'],
    ['<srgbClr val="4472C4"><lumMod val="60000"/><lumOff val="40000"/></srgbClr>', '#8FAADC'],
    ['<srgbClr val="FFFFFF"><shade val="50%"/></srgbClr>', '#BCBCBC'],
    ['<srgbClr val="000000"><tint val="0.5"/><alpha val="1"/><lumMod/></srgbClr>', '#BCBCBC'],
    ['<srgbClr val="FF0000"><comp/><greenOff val="0"/></srgbClr>', '#00FFFF'],
    ['<scrgbClr r="100000" g="0" b="0.5"/>', '#FF00BC'],
    ['<hslClr hue="-7200000" sat="100000" lum="50000"/>', '#0000FF'],
    ['<hslClr hue="14400000" sat="100000" lum="50000"/>', '#0000FF'],
    ['<sysClr val="windowText" lastClr="00ff00"/>', '#00FF00'],
    ['<sysClr val="windowText"/>', null],
    ['<prstClr val="dkSeaGreen"/>', '#8FBC8B'],
    ['<prstClr val="medVioletRed"/>', '#C71585'],
    ['<prstClr val="constructor"/>', null],
    ['<schemeClr val="bg1"/>', '#FFFFFF'],
    ['<schemeClr val="dk1"/>', '#000000'],
    ['<schemeClr val="phClr"/>', null],
    ['<schemeClr val="__proto__"/>', null],
  ]
  for (const [markup, color] of cases)
    assert.equal(resolveColor(parse(markup), theme, colorMap), color, markup)
  assert.equal(resolveColor(parse('<schemeClr val="accent1"/>')), null, 'a theme colour needs a theme')
})

test('opacity is set, multiplied and shifted in order, and clamped', () => {
  const alpha = (...transforms: string[]) =>
    readColorAlpha(parse(`<prstClr>${transforms.join('')}</prstClr>`))
  assert.equal(alpha(), null)
  assert.equal(alpha('<alpha val="50000"/>', '<alphaMod val="50000"/>'), 0.25)
  // With no opacity set before, the shift starts from 1.
  assert.equal(alpha('<alphaOff val="-25%"/>'), 0.75)
  assert.equal(alpha('<alphaMod val="200000"/>'), 1)
})

test('records keep transforms read leniently', () => {
  const transforms = '<lumMod val="50% "/><hueOff val="60000x"/><satMod val="x"/><gray/>'
  // "50% " loses its blank and is divided by 100, "60000x" is read up to the letter and makes one
  // degree, and "x" is no number, so that transform is left out.
  assert.deepEqual(readColorTransforms(parse(`<prstClr>${transforms}</prstClr>`)), [
    { kind: 'lumMod', value: 0.5 },
    { kind: 'hueOff', value: 1 },
    { kind: 'gray' },
  ])
})

test('a slide draws everything under its own colour map', () => {
  const override = (attrs: string) => `<p:clrMapOvr><a:overrideClrMapping ${attrs}/></p:clrMapOvr>`
  const presentation = openTestDeck({
    master: { after: '<p:clrMap bg1="dk1" tx1="lt1"/>' },
    layout: { shapes: testShape(), after: override('tx2="accent2"') },
    slides: [
      '',
      { after: '<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>' },
      { after: override('tx1="accent1"') },
    ],
  })
  const slides = getSlides(presentation)
  const maps = slides.map(slide =>
    ['bg1', 'tx1', 'tx2'].map(slot => getThemeContext(slide).colorMap.get(slot)),
  )
  // The first two slides have the master's dk1 and lt1 together with the layout's accent2. The
  // third sets only tx1, and its other two slots have their default values, not those of master or
  // layout.
  assert.deepEqual(maps, [
    ['dk1', 'lt1', 'accent2'],
    ['dk1', 'lt1', 'accent2'],
    ['lt1', 'accent1', 'dk2'],
  ])
  // Its tx1 leads to accent1, so default text takes that colour.
  assert.equal(getDefaultTextColor(slides[2]!), '#4472C4')
  for (const slide of slides) {
    const [decoration] = getLayoutDecorationShapes(getSlideLayout(slide)!)
    // Compares identity: both must get the very same context object.
    assert.equal(
      getThemeContext(decoration!.slide),
      getThemeContext(slide),
      'also the decoration of its layout',
    )
  }
})

test('a colour token is a scheme colour or three or six hex digits', () => {
  // Three digits are doubled one by one, so 0f0 becomes 00FF00.
  assert.deepEqual(['accent1', 'scheme:phClr', '0f0', '#a1b2c3'].map(parseColorToken), [
    { kind: 'scheme', token: 'accent1' },
    { kind: 'scheme', token: 'phClr' },
    { kind: 'srgb', hex: '00FF00' },
    { kind: 'srgb', hex: 'A1B2C3' },
  ])
  // A checked token comes back as written, so "#abc" is not expanded. There is no slot accent7,
  // and hex digits after "scheme:" are not a slot either.
  assert.deepEqual(['scheme:accent7', 'scheme:FF0000', '#12345', '#abc'].map(checkColorToken), [
    null,
    null,
    null,
    '#abc',
  ])
})
