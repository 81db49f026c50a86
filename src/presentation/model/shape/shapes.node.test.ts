/*
 * Checks where a placeholder's box comes from, how a group maps its members and which guides
 * adjust a preset, on small slides built from markup.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import { openTestSlide, testShape } from '../../test-deck'
import { getAdjustValues, getGroupTransform, getPresetGeometry, getTransformEffective } from './shapes'

test('a placeholder without a box takes that of the layout or master, a title also that of a centred title', () => {
  const at = (x: number, placeholder: string) => testShape({ placeholder, box: [x, 0, 10, 10] })
  const cases: [placeholder: string, x: number | undefined][] = [
    ['type="title"', 1],
    ['type="subTitle" idx="12"', 2],
    ['type="dt" idx="10"', 3],
    ['idx="20"', 2],
    ['type="chart"', undefined],
  ]
  // On the layout the idx decides: the date finds the footer with idx 10, at 3. On the master it
  // is the type: the shape with idx 20 gets the body's 2, not the 4 of the date with that idx.
  const { shapes } = openTestSlide(
    cases.map(([placeholder]) => testShape({ placeholder, box: null })).join(''),
    {
      layout: at(1, 'type="ctrTitle"') + at(3, 'type="ftr" idx="10"'),
      master: at(4, 'type="dt" idx="20"') + at(2, 'type="body" idx="1"'),
    },
  )
  const found = shapes.map(shape => getTransformEffective(shape)?.x)
  // Boxes are given in pixels of 9525 EMU, so 2 is expected as 19050. The chart finds no box and
  // stays undefined.
  assert.deepEqual(
    found,
    cases.map(([, x]) => x && x * 9525),
  )
})

test('a group maps the space of its members; what it leaves out is its own box', () => {
  // The a:chOff has no y, so the inner y must come from the outer offset, 2.
  const transform = `<a:xfrm><a:off x="1" y="2"/><a:ext cx="3" cy="4"/><a:chOff x="5"/><a:chExt cx="7" cy="8"/></a:xfrm>`
  const { shapes } = openTestSlide(`<p:grpSp><p:grpSpPr>${transform}</p:grpSpPr></p:grpSp>${testShape()}`)
  assert.deepEqual(shapes.map(getGroupTransform), [
    { outer: { x: 1, y: 2, w: 3, h: 4 }, inner: { x: 5, y: 2, w: 7, h: 8 } },
    null,
  ])
})

test('only constant guides adjust a preset', () => {
  // Names and formulas alternate. The second "adj" must win, and "__proto__" must arrive as an
  // ordinary key.
  const guides = ['adj', 'val 25000', 'adj', 'val -7.5', 'adj2', '*/ w 1 2', '__proto__', 'val 3']
  const list = guides.flatMap((name, i) => (i % 2 ? [] : [`<a:gd name="${name}" fmla="${guides[i + 1]}"/>`]))
  const properties = `<a:prstGeom prst="roundRect"><a:avLst>${list.join('')}</a:avLst></a:prstGeom>`
  const { shapes } = openTestSlide(testShape({ properties }))
  assert.equal(getPresetGeometry(shapes[0]!), 'roundRect')
  assert.deepEqual(Object.entries(getAdjustValues(shapes[0]!)), [
    ['adj', -7.5],
    ['__proto__', 3],
  ])
})
