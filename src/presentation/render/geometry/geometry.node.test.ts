/*
 * Checks the geometry code from single formulas up to SVG markup. Two helpers build the inputs,
 * presets in a square box and custom XML in a box of 200 × 100, so expected coordinates can be
 * worked out by hand. The tests share nothing that changes, so their order doesn't matter.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import { Namespaces } from '../../model/package/namespaces'
import { parseXml } from '../../model/package/xml-parser'
import { readCustomGeometry } from './custom-geometry'
import { builtinGuides, evaluateGuide, GeometryError } from './guides'
import { arcToBeziers, emitGeometryPaths, type PathPaint, pathToSvgData } from './path-data'
import { getPresetGeometryForBox } from './preset-geometry'
import { sketchGeometry } from './sketch'

const inch = 914400
const paint: PathPaint = {
  fill: '#4472C4',
  fillAttrs: '',
  stroke: '#000000',
  strokeWidth: 9525,
  strokeAttrs: '',
  markerAttrs: '',
}

const preset = (name: string, adjustValues = {}) =>
  getPresetGeometryForBox(name, { w: inch, h: inch }, adjustValues)!
const custom = (content: string) =>
  readCustomGeometry(
    parseXml(`<a:custGeom xmlns:a="${Namespaces.dml}">${content}</a:custGeom>`).root,
    200,
    100,
  )

test('formulas follow the standard, also where they divide by zero', () => {
  // Only the chosen operand of ?: is looked up, so the unknown name in the last case does no harm.
  // In "pin 10 5 0" the bounds are crossed and the lower one wins, being tested first.
  const cases: [formula: string, value: number][] = [
    ['*/ w 0 0', 0],
    ['+/ 5 5 0', 0],
    ['pin 0 150000 100000', 100000],
    ['pin 10 5 0', 10],
    ['at2 0 1', 5400000],
    ['at2 1 -1', -2700000],
    ['cat2 10 1 1', 7.0711],
    ['sin 2 cd4', 2],
    ['mod 2 3 6', 7],
    ['  val   3cd4 ', 16200000],
    ['?: 1 1 nosuchname', 1],
  ]
  const guides = builtinGuides(200, 100)
  for (const [formula, value] of cases) {
    assert.ok(Math.abs(evaluateGuide(formula, guides) - value) < 0.001, formula)
  }
  // Numbers take no plus sign, a missing operand isn't read as 0, and guides sit in a Map, where
  // __proto__ is no key.
  for (const formula of ['?: 0 1 nosuchname', 'val +5', '*/ w 1', 'eval 1', '', 'val __proto__']) {
    assert.throws(() => evaluateGuide(formula, guides), GeometryError, formula)
  }
})

test('preset shapes are worked out for their box', () => {
  const diamond = preset('diamond')
  const data = 'M0.00,48.00 L48.00,0.00 L96.00,48.00 L48.00,96.00 Z'
  assert.equal(pathToSvgData(diamond.paths[0]!, 0, 0, inch, inch), data)
  assert.deepEqual(diamond.textRect, { l: 228600, t: 228600, r: 685800, b: 685800 })
  // This one is written in a space of 2 × 2, which is stretched over the box
  assert.equal(pathToSvgData(preset('flowChartDecision').paths[0]!, 0, 0, inch, inch), data)

  // The can reads adj and has no adj1: a value under a name that the preset doesn't declare is
  // ignored.
  assert.notDeepEqual(preset('can', { adj: 50000 }), preset('can'))
  assert.deepEqual(preset('can', { adj1: 50000 }), preset('can'))
  for (const name of ['Diamond', 'nosuchshape', 'constructor', '__proto__'])
    assert.equal(preset(name), null, name)
})

test('shaded faces lie over the fill, and holes stay open', () => {
  const can = emitGeometryPaths(preset('can'), 0, 0, inch, inch, paint)
  assert.match(
    can,
    /fill="#4472C4" stroke="none" fill-rule="evenodd"\/><path d="[^"]+" fill="#fff" fill-opacity="0.4"/,
  )
  // Without a fill there must be no veil either. The pattern would catch both, since the veil's
  // colour begins with # too.
  const hollow = emitGeometryPaths(preset('can'), 0, 0, inch, inch, { ...paint, fill: 'none' })
  assert.doesNotMatch(hollow, /fill="#/)
  assert.doesNotMatch(emitGeometryPaths(preset('rect'), 0, 0, 0, inch, paint), /./)
})

test('an arc has one piece for each quarter turn, and no file can ask for more than one turn', () => {
  // One unit past a quarter turn costs a second piece, 1e300 is cut to a full turn, and a sweep
  // that is no number still gives one piece.
  const cases: [sweep: number, pieces: number][] = [
    [0, 1],
    [5400000, 1],
    [-5400000, 1],
    [5400001, 2],
    [21600000, 4],
    [1e300, 4],
    [Number.NaN, 1],
  ]
  for (const [sweep, pieces] of cases) {
    assert.equal(arcToBeziers(10, 5, 10, 10, 0, sweep).length, pieces, `sweep ${sweep}`)
  }
  // The centre is (0, 5), so a quarter turn ends at (0, 5 + 5) = (0, 10).
  const [quarter] = arcToBeziers(10, 5, 10, 5, 0, 5400000)
  assert.ok(Math.abs(quarter!.ex) < 1e-9 && Math.abs(quarter!.ey - 10) < 1e-9)
})

test('a sketched shape looks the same each time and ends where it began', () => {
  const sketch = (seed: number) => sketchGeometry(preset('diamond'), 'freehand', inch, inch, seed)
  assert.deepEqual(sketch(7), sketch(7))
  assert.notDeepEqual(sketch(7), sketch(8))
  // A side is 0.707 of the box and a stroke 0.12, so 5.9 rounds to 6 strokes. Four sides, the last
  // added on closing, make 24; moveTo and close bring it to 26.
  const { commands } = sketch(7).paths[0]!
  assert.deepEqual([commands.length, commands.at(-1)], [26, { kind: 'close' }])

  // In a space of 1 × 1 this line would take some 8 million million strokes without the limit.
  const endless = custom(
    '<a:pathLst><a:path w="1" h="1"><a:lnTo><a:pt x="999999999999" y="0"/></a:lnTo></a:path></a:pathLst>',
  )
  assert.equal(sketchGeometry(endless!, 'curved', 200, 100, 0).paths[0]!.commands.length, 1000)
})

test('a shape can bring its own geometry, or is refused as a whole', () => {
  // Here adj is 40, so x1 = 200 + 0 - 40 = 160. The absent h becomes the box's height and the
  // absent y becomes 0.
  const geometry = custom(`
    <a:avLst><a:gd name="adj" fmla="val 40"/></a:avLst>
    <a:gdLst><a:gd name="x1" fmla="+- r 0 adj"/></a:gdLst>
    <a:rect l="l" t="t" r="x1" b="b"/>
    <a:pathLst>
      <a:path w="21600" stroke="false" fill="darken">
        <a:moveTo><a:pt x="x1" y="vc"/></a:moveTo><a:lnTo><a:pt x="5"/></a:lnTo><a:close/>
      </a:path>
    </a:pathLst>`)
  assert.deepEqual(geometry, {
    textRect: { l: 0, t: 0, r: 160, b: 100 },
    paths: [
      {
        w: 21600,
        h: 100,
        fill: 'darken',
        stroke: false,
        commands: [
          { kind: 'moveTo', pt: { x: 160, y: 50 } },
          { kind: 'lnTo', pt: { x: 5, y: 0 } },
          { kind: 'close' },
        ],
      },
    ],
  })
  assert.equal(custom('<a:pathLst><a:path><a:lnTo/></a:path></a:pathLst>'), null)
  assert.equal(custom('<a:gdLst><a:gd name="a" fmla="val nosuchname"/></a:gdLst>'), null)
})
