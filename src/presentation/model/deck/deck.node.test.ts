/*
 * Tests how a deck is opened and read: its slides, shape order, layout decoration, placeholder
 * matching, slide size and click actions. Each test builds a small package from markup strings and
 * compares what the model returns with names, kinds or elements stated in the test.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import { openTestDeck, openTestSlide, testPackage, testShape } from '../../test-deck'
import { findDmlChildren, findPmlChild } from '../package/xml-tree'
import { readClickAction } from './click-actions'
import type { ClickAction } from './handles'
import { findPlaceholderMatch, getLayoutDecorationShapes, getSlideLayout } from './layouts'
import { getFirstSlideNumber, getSlideIndex, getSlideSize, getSlides, loadPresentation } from './presentation'
import { getGroupChildren } from './shape-tree'

/**
 * The group gets no name and no placeholder, so the tests below see it as its kind or as an empty
 * name.
 */
const group = (...members: string[]) => `<p:grpSp><p:nvGrpSpPr/><p:grpSpPr/>${members.join('')}</p:grpSp>`
const named = (name: string, placeholder = '') => testShape({ name, placeholder })

test('a deck opens from bytes, a buffer or a blob', async () => {
  const bytes = testPackage({ slides: ['', ''] }).save()
  // `Uint8Array.from` makes a copy whose buffer holds exactly these bytes; the buffer of `bytes`
  // itself could be larger than the view on it.
  for (const source of [bytes, Uint8Array.from(bytes).buffer, new Blob([Uint8Array.from(bytes)])]) {
    assert.equal(getSlides(await loadPresentation(source)).length, 2)
  }
  // The function is async, so the wrong type shows as a rejected promise and not as a throw.
  await assert.rejects(loadPresentation('text'), /expected Uint8Array \| ArrayBuffer \| Blob/)
})

test('shapes come in document order, each group followed by its members', () => {
  const inner = group(named('c'))
  // The outer group holds a, an inner group with c, and d. The `p:contentPart` before e yields no
  // shape, so the list has six entries.
  const { shapes } = openTestSlide(`${group(named('a'), inner, named('d'))}<p:contentPart/>${named('e')}`)
  assert.deepEqual(
    shapes.map(shape => shape.snapshot.name || shape.snapshot.kind),
    ['group', 'a', 'group', 'c', 'd', 'e'],
  )
  // Only direct members count: 1, 2 and 4 are a, the inner group and d, while c at 3 belongs to
  // the inner group. Elements are compared because handles have no identity to rely on.
  assert.deepEqual(
    getGroupChildren(shapes[0]!).map(shape => shape.element),
    [1, 2, 4].map(index => shapes[index]!.element),
  )
})

test('a layout lends its slides the shapes that are no placeholders', () => {
  // The title lies inside the group, so the placeholder must be dropped there while the group and
  // its logo stay.
  const layout = group(named('logo'), named('title', 'type="title"')) + named('any', '')
  const presentation = openTestDeck({ layout, slides: [''] })
  const shapes = getLayoutDecorationShapes(getSlideLayout(getSlides(presentation)[0]!)!)
  assert.deepEqual(
    shapes.map(shape => shape.snapshot.name),
    ['', 'logo', 'any'],
  )
})

test('a placeholder is matched by index first, then by a type that stands in for its own', () => {
  const { shapes } = openTestSlide(
    named('a', 'type="body" idx="1"') + named('b', 'type="title"') + named('c', 'type="pic" idx="2"'),
  )
  const snapshots = shapes.map(shape => shape.snapshot)
  const match = (index: number | null, type: string | null) =>
    findPlaceholderMatch(snapshots, index, type)?.name
  // Index 2 belongs to the picture, which wins although a title exists.
  assert.equal(match(2, 'title'), 'c')
  // No shape has index 9, so the type decides: `ctrTitle` is not there and `title` stands in for
  // it. In the same way `subTitle` falls back to `body` below.
  assert.equal(match(9, 'ctrTitle'), 'b')
  assert.equal(match(null, 'subTitle'), 'a')
  assert.equal(match(9, null), undefined)
})

test('size and first number of the slides are what the presentation says', () => {
  const stated = openTestDeck({ presentation: '<p:sldSz cx="100" cy="50" type="custom"/>' })
  assert.deepEqual(getSlideSize(stated), { width: 100, height: 50, type: 'custom' })
  // No size element, a width that is no number and a height of zero all count as no size. A size
  // element without `cy` is an error instead, as the last assertion shows.
  for (const presentation of ['', '<p:sldSz cx="abc" cy="50"/>', '<p:sldSz cx="100" cy="0"/>']) {
    assert.equal(getSlideSize(openTestDeck({ presentation })), null, presentation)
  }
  assert.equal(getFirstSlideNumber(stated), 1)
  assert.throws(() => getSlideSize(openTestDeck({ presentation: '<p:sldSz cx="1"/>' })), /missing cx\/cy/)
})

test('a click leads where its action or relationship says', () => {
  // Each row pairs the attributes of one link with the kind expected for it, null meaning no
  // action. The deck has only custom show 2, so a link to 3 does nothing, and a `return` value
  // other than true or false spoils the whole action.
  const links: [attrs: string, expected: ClickAction['kind'] | null][] = [
    ['action="ppaction://hlinkshowjump?jump=previousslide"', 'prevSlide'],
    ['action="ppaction://hlinkshowjump?jump=constructor"', null],
    ['action="ppaction://customshow?id=2&amp;return=true"', 'customShow'],
    ['action="ppaction://customshow?id=2&amp;return=maybe"', null],
    ['action="ppaction://customshow?id=3"', null],
    ['action="ppaction://hlinksldjump" r:id="second"', 'slide'],
    ['action="ppaction://other" r:id="web"', 'url'],
    ['r:id="second"', null],
    ['', null],
  ]
  const markup = links.map(([attrs]) => `<a:hlinkClick ${attrs}/>`).join('')
  const presentation = openTestDeck({
    presentation:
      '<p:custShowLst><p:custShow id="2"><p:sldLst><p:sld r:id="rIdSlide2"/></p:sldLst></p:custShow></p:custShowLst>',
    slides: [
      {
        after: `<p:extLst>${markup}</p:extLst>`,
        rels: { second: ['slide', '/ppt/slides/slide2.xml'], web: ['hyperlink', 'https://a.example'] },
      },
      '',
    ],
  })
  const [slide] = getSlides(presentation)
  // The links come back in document order, which lets the results be compared with the table row
  // by row.
  const elements = findDmlChildren(findPmlChild(slide!.part.root, 'extLst'), 'hlinkClick')
  const actions = elements.map(element => readClickAction(slide!, element))
  assert.deepEqual(
    actions.map(action => action?.kind ?? null),
    links.map(([, expected]) => expected),
  )
  const jump = actions.find(action => action?.kind === 'slide')!
  // The test on `kind` narrows the union for the compiler, so that `slide` can be read; index 1 is
  // the second slide.
  assert.equal(jump.kind === 'slide' && getSlideIndex(jump.slide), 1)
})
