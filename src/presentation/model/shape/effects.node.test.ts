/*
 * Checks on small decks built from markup how a shape's effects and 3D settings are read: units
 * and defaults, which source wins, and what happens to unknown words. The helpers write the markup
 * of a glow and of a style reference, and each test compares the result for every shape with what
 * is expected.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import { openTestSlide, testShape } from '../../test-deck'
import { getEffectsEffective } from './effects'
import { getShape3d } from './shape-3d'

const glow = (radius: number) => `<a:effectLst><a:glow rad="${radius}"/></a:effectLst>`
const styled = (idx: number) => `<p:style><a:effectRef idx="${idx}"/></p:style>`

test('shadows and reflections are read with their own defaults', () => {
  // The list mixes notations on purpose: "50%" and 40000 become the fractions 0.5 and 0.4, and
  // angles count 60000 to the degree, so 5400000 is 90 and 600000 is 10. The preset shadow has no
  // reader and must vanish from the result. The unknown `algn` of the reflection is dropped, while
  // the outer shadow without one gets "b".
  const effects = `<a:effectLst><a:outerShdw blurRad="50800" dir="5400000" sx="50%" ky="600000">
      <a:schemeClr val="accent1"><a:alpha val="40000"/></a:schemeClr></a:outerShdw><a:prstShdw prst="shdw1"/>
    <a:reflection dist="9" stA="50000" endPos="0.5" algn="nowhere"/><a:softEdge rad="7"/></a:effectLst>`
  const { shapes } = openTestSlide(testShape({ properties: effects }))
  assert.deepEqual(getEffectsEffective(shapes[0]!), [
    {
      kind: 'outerShdw',
      color: '#4472C4',
      opacity: 0.4,
      blurEmu: 50800,
      distEmu: 0,
      angleDeg: 90,
      scaleX: 0.5,
      skewY: 10,
      alignment: 'b',
      rotateWithShape: true,
    },
    { kind: 'reflection', blurEmu: 0, distEmu: 9, angleDeg: 0, startOpacity: 0.5, endPosition: 0.5 },
    { kind: 'softEdge', radiusEmu: 7 },
  ])
})

test('effects come from the shape, its style or its placeholder; an empty list is an answer', () => {
  const placeholder = 'type="title"'
  // The radius tells the source: 1 is the placeholder on the layout, 2 the shape itself, 3 the
  // theme's style. Undefined means no glow, though the layout offers one in each of these cases.
  const cases: [what: string, markup: string, radius: number | undefined][] = [
    ['placeholder', testShape({ placeholder }), 1],
    ['own list', testShape({ placeholder, properties: glow(2) }), 2],
    ['own empty list', testShape({ placeholder, properties: '<a:effectLst/>', after: styled(1) }), undefined],
    ['graph of effects', testShape({ placeholder, properties: '<a:effectDag/>' }), undefined],
    ['style', testShape({ placeholder, after: styled(1) }), 3],
    ['style without effects', testShape({ placeholder, after: styled(0) }), undefined],
  ]
  const { shapes } = openTestSlide(cases.map(([, markup]) => markup).join(''), {
    theme: { formats: `<a:effectStyleLst><a:effectStyle>${glow(3)}</a:effectStyle></a:effectStyleLst>` },
    layout: testShape({ placeholder, properties: glow(1) }),
  })
  cases.forEach(([what, , radius], index) => {
    const [effect] = getEffectsEffective(shapes[index]!)
    assert.equal(effect?.kind === 'glow' ? effect.radiusEmu : undefined, radius, what)
  })
})

test('3D settings with unknown words are left out', () => {
  // With the camera "x" the whole scene goes, its valid light rig included, which leaves an empty
  // object. Null is kept for a shape without 3D settings.
  const scene = (
    camera: string,
  ) => `<a:scene3d><a:camera prst="${camera}"><a:rot lat="600000" lon="0" rev="0"/></a:camera>
    <a:lightRig rig="threePt" dir="t"/></a:scene3d>`
  // The material "jelly" is unknown and must be missing below, while its neighbours survive.
  const solid = `<a:sp3d prstMaterial="jelly" extrusionH="5"><a:bevelT w="63500" prst="circle"/>
    <a:contourClr><a:schemeClr val="accent1"><a:tint val="50000"/></a:schemeClr></a:contourClr></a:sp3d>`
  const { shapes } = openTestSlide(
    testShape({ properties: scene('isometricTopUp') + solid }) +
      testShape({ properties: scene('x') }) +
      testShape(),
  )
  assert.deepEqual(shapes.map(getShape3d), [
    {
      scene: {
        camera: 'isometricTopUp',
        cameraRotation: { latitudeDeg: 10, longitudeDeg: 0, revolutionDeg: 0 },
        lightRig: { type: 'threePt', direction: 't' },
      },
      bevelTop: { preset: 'circle', widthEmu: 63500 },
      extrusionHeightEmu: 5,
      contourColor: 'accent1',
      contourColorTransforms: [{ kind: 'tint', value: 0.5 }],
    },
    {},
    null,
  ])
})
