/*
 * Checks how colours, gradients, patterns, image tiles and text bevels come out, mostly by
 * comparing pieces of the returned markup. Ids come from a counter shared by the render code, so
 * the tests read them from the result or leave them out of the comparison. The theme and the two
 * colour maps at the top serve the colour tests, and the first of them the gradients too.
 */
import { expect, test } from 'vitest'
import { defaultColorMap, type ThemeColors } from '../../model/color/colors'
import type { ThemeContext } from '../../model/color/theme'
import { mixHex, resolvePaintColor } from './colors'
import { buildGradientPaint } from './gradient'
import { buildImageTilePaint } from './image-tile'
import { buildPatternPaint } from './pattern'
import { buildTextBevel } from './text-bevel'

const theme = { dark1: '#111111', light1: '#EEEEEE', accent1: '#4472C4', accent2: '' } as ThemeColors
const context: ThemeContext = { theme, colorMap: defaultColorMap }
/**
 * Turns the text colour over to the light one, as a slide with a dark background does.
 */
const inverted: ThemeContext = { theme, colorMap: new Map([['tx1', 'lt1']]) }

test('colour references resolve through the theme and the colour map', () => {
  // What can't be resolved falls back to #1F2937. The name `constructor` is among the cases
  // because a plain object inherits a property of that name, which must not pass for a colour. Of
  // eight hex digits the first two are dropped.
  const cases: [reference: string | null, where: ThemeContext | null, color: string][] = [
    ['scheme:accent1', context, '#4472C4'],
    ['tx1', context, '#111111'],
    ['tx1', inverted, '#EEEEEE'],
    ['scheme:tx1', null, '#000000'],
    ['scheme:accent2', context, '#1F2937'],
    ['scheme:phClr', context, '#1F2937'],
    ['scheme:constructor', context, '#1F2937'],
    ['', context, '#1F2937'],
    [null, context, '#1F2937'],
    ['FF0000', null, '#FF0000'],
    ['80FF0000', null, '#FF0000'],
  ]
  for (const [reference, where, color] of cases)
    expect(resolvePaintColor(reference, where), `${reference}`).toBe(color)
  // The share belongs to the first colour: 255 * 0.55 is 140.25, which rounds to 140, or 8C.
  expect(mixHex('#FF0000', '#000000', 0.55)).toBe('#8C0000')
})

/**
 * The later stop comes first, so the expected markup also proves the sorting.
 */
const stops = [
  { offset: 1, color: '#00FF00', opacity: 0.5 },
  { offset: 0, color: 'scheme:accent1' },
]

test('gradients run at their angle, from a point, or from a rectangle', () => {
  const linear = buildGradientPaint({ stops, angleDeg: 90 }, context)
  // The id is taken from the fill, which shows that fill and definition refer to each other.
  const [, id] = /^url\(#(.+)\)$/.exec(linear.fill)!
  expect(linear.defs).toBe(
    `<defs><linearGradient id="${id}" gradientUnits="objectBoundingBox" x1="0.5000" y1="0.0000" x2="0.5000" y2="1.0000">` +
      '<stop offset="0.0000" stop-color="#4472C4"/><stop offset="1.0000" stop-color="#00FF00" stop-opacity="0.5"/>' +
      '</linearGradient></defs>',
  )
  const placed = buildGradientPaint({ stops, angleDeg: 0 }, context, '', { x: 10, y: 20, w: 30, h: 40 })
  expect(placed.defs).toContain('gradientTransform="matrix(30.0000 0.0000 0.0000 40.0000 10.0000 20.0000)"')

  const circle = buildGradientPaint({ stops, angleDeg: 0, path: 'circle' }, context)
  // The centre is 0.5,0.5, and the radius reaches a corner: the square root of 0.25 + 0.25.
  expect(circle.defs).toContain('cx="0.5000" cy="0.5000" r="0.7071"')

  // As insets, a right and bottom of 1 squeeze the focus into the top left corner.
  const corner = { left: 0, top: 0, right: 1, bottom: 1 }
  // Returns the polygons of the rectangular form, or null where the radial form was used instead.
  const sides = (focus?: typeof corner) =>
    buildGradientPaint({ stops, angleDeg: 0, path: 'rect', focus }, context).defs.match(/<polygon [^>]*>/g)
  expect(sides()).toHaveLength(4)
  expect(sides()![0]).toContain('points="0,0 1,0 0.5,0.5 0.5,0.5"')
  expect(sides(corner)).toHaveLength(2) // the sides on which the focus lies have no width
  // A left inset of -1 puts the focus outside the square, and the gradient falls back to a radial
  // one.
  expect(sides({ left: -1, top: 0, right: 0, bottom: 0 })).toBeNull()
})

test('diagonal patterns lean the way their names say', () => {
  // The blank before `d` keeps the `id` attribute out of the matches.
  const draw = (preset: string) =>
    buildPatternPaint({ preset, foreground: '#111111', background: '#EEEEEE' }).defs.match(/ d="[^"]*"/g)
  const [rising, falling] = [' d="M16 0L0 16"', ' d="M0 0L16 16"']
  for (const preset of ['upDiag', 'ltUpDiag', 'dkUpDiag', 'wdUpDiag', 'dashUpDiag']) {
    expect(draw(preset), preset).toEqual([rising])
    // Keeps the case of the replaced letters, so `upDiag` becomes `dnDiag` and `ltUpDiag` becomes
    // `ltDnDiag`.
    expect(draw(preset.replace(/up/i, part => (part === 'up' ? 'dn' : 'Dn'))), preset).toEqual([falling])
  }
  // At 20 percent the tile is 32 * sqrt(0.05 / 0.2) = 16 wide, the same as a plain diagonal.
  expect(draw('pct20')).toEqual([falling])
  expect(draw('constructor')).toEqual([falling, rising])
})

test('mirrored tiles write their image once', () => {
  const tile = {
    mode: 'tile',
    rotateWithShape: true,
    offsetX: 0,
    offsetY: 0,
    scaleX: 0.5,
    scaleY: 1,
  } as const
  const size = { width: 190500, height: 95250 }
  const box = { x: 0, y: 0, w: 952500, h: 952500 }
  const paint = buildImageTilePaint('data:x', { ...tile, alignment: 'ctr', flip: 'x' }, size, box)
  // The image of 190500 EMU at half scale is 10 px wide. Centred in 100 px it starts at 45, and
  // the mirrored pair makes the cell 20 wide.
  expect(paint.defs).toContain('x="45.00" y="45.00" width="20.00" height="10.00"')
  expect(paint.defs).toContain('transform="translate(20.00 0.00) scale(-1 1)"')
  // A photo can be large, so the second copy has to refer to the first instead of repeating its
  // data.
  expect(paint.defs.match(/data:x/g)).toHaveLength(1)

  // The left and right crops meet in the middle and leave no width.
  const nothingLeft = { left: 0.5, top: 0, right: 0.5, bottom: 0 }
  expect(
    buildImageTilePaint('data:x', { ...tile, alignment: 'tl', flip: 'none' }, size, box, nothingLeft),
  ).toEqual({
    defs: '',
    fill: 'none',
  })
})

test('text is lit by the rig and the material of its scene', () => {
  const lit = (material: string, type: string) =>
    buildTextBevel({
      bevelTop: {},
      material,
      scene: { camera: 'orthographicFront', lightRig: { type, direction: 'tl' } },
    })
  // Light from the top left is expected at 225 degrees, and the width is the default, since the
  // bevel gives none.
  expect(lit('metal', 'threePt')).toMatchObject({ azimuthDeg: 225, contrast: 0.78, widthEmu: 76200 })
  expect(lit('metal', 'legacyFlat2')).toBeNull()
  expect(lit('flat', 'threePt')).toBeNull()
  expect(buildTextBevel({ bevelTop: { widthEmu: 0 } })).toBeNull()
  const profile = buildTextBevel({ bevelTop: { preset: 'angle' } })!.profile
  // Nine heights in equal steps of an eighth: this preset rises in a straight line.
  expect(profile).toEqual([0, 0.125, 0.25, 0.375, 0.5, 0.625, 0.75, 0.875, 1])
})
