import assert from 'node:assert/strict'
import { test } from 'vitest'
import { encodeUtf8 } from '../../platform'
import { imagePixelSize, readImageDensity } from './image-headers'
import { RelationshipType } from './namespaces'
import { contentTypeOf, Package, type Relationship, readZipEntries, relatedPart, zipEntries } from './package'
import { resolveRelationshipTarget, validatePartName } from './part-names'

test('a package survives saving and loading', () => {
  const made = Package.empty()
  made.addPart('/ppt/presentation.xml', 'application/test+xml', encodeUtf8('<a/>'))
  made.addPart('/ppt/plain.xml', 'application/xml', encodeUtf8('<b/>'))
  made.setRels('/ppt/presentation.xml', {
    items: [
      { id: 'r1', type: RelationshipType.slide, target: 'slides/a.xml', targetMode: 'Internal' },
      {
        id: 'r2',
        type: RelationshipType.hyperlink,
        target: 'https://a.example/?b&c',
        targetMode: 'External',
      },
    ],
  })
  const loaded = Package.load(made.save())

  assert.deepEqual(
    loaded.parts.map(part => [part.name, part.contentType]),
    made.parts.map(part => [part.name, part.contentType]),
  )
  assert.equal(loaded.getPart('/PPT/Presentation.XML')?.name, '/ppt/presentation.xml')
  const rels = loaded.getRels('/ppt/presentation.xml')!
  assert.deepEqual(rels, made.getRels('/ppt/presentation.xml'))
  rels.items.length = 0
  assert.equal(loaded.getRels('/ppt/presentation.xml')?.items.length, 2, 'callers get copies')
})

test('a look-up among many relationships searches none of the others', () => {
  const made = Package.empty()
  const part = made.addPart('/a.xml', 'application/xml', encodeUtf8('<a/>'))
  const items = Array.from({ length: 10_000 }, (_, index): Relationship => {
    return { id: `r${index}`, type: 'a', target: index % 2 ? 'a.xml' : 'b.xml', targetMode: 'Internal' }
  })
  made.setRels('/a.xml', { items: [...items, { ...items[1]!, target: 'b.xml' }] })
  const start = process.cpuUsage()
  const found = items.filter(({ id }) => relatedPart(made, '/a.xml', id) === part)
  assert.ok(process.cpuUsage(start).user < 2e6, 'searches take far longer')
  assert.equal(found.length, 5_000, 'of equal ids the first counts')
})

test('archives that are no package are refused with the reason', () => {
  const types = (inner: string): [string, string] => [
    '[Content_Types].xml',
    `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">${inner}</Types>`,
  ]
  const cases: [entries: [string, string][], message: RegExp][] = [
    [[['[content_types].xml', '<Types/>']], /package is missing \[Content_Types\]\.xml/],
    [[types(''), ['a.jpeg', '']], /part "\/a\.jpeg" has no content type registered/],
    [[types(''), ['a//b.xml', '']], /part name contains empty segment: \/a\/\/b\.xml/],
    [[['[Content_Types].xml', '<Types/>']], /expected root <Types xmlns="[^"]+">, got <Types>/],
    [[types('<Default Extension="a"/>')], /Content_Types Default missing Extension or ContentType/],
  ]
  for (const [entries, message] of cases) {
    const bytes = zipEntries(entries.map(([name, text]) => ({ name, data: encodeUtf8(text) })))
    assert.throws(() => Package.load(bytes), message)
  }
  assert.throws(() => Package.load(encodeUtf8('no archive')), /not a readable ZIP archive/)
})

test('an archive that unpacks to far more than a deck holds is refused before it is unpacked', () => {
  const data = new Uint8Array(33 * 1024 * 1024)
  assert.throws(
    () => readZipEntries(zipEntries([{ name: 'a.xml', data }], { level: 0 })),
    /"\/a\.xml" is too large/,
  )
})

test('targets are resolved against the folder of their source', () => {
  const source = '/ppt/slides/slide1.xml'
  const cases: [target: string, expected: string | RegExp][] = [
    ['../media/image1.png', '/ppt/media/image1.png'],
    ['./a//b.xml', '/ppt/slides/a/b.xml'],
    ['/docProps/app.xml', '/docProps/app.xml'],
    ['../../../x.png', /"\.\.\/\.\.\/\.\.\/x\.png" escapes the package root/],
    ['', /relationship target is empty/],
  ]
  for (const [target, expected] of cases) {
    if (typeof expected === 'string') assert.equal(resolveRelationshipTarget(source, target), expected)
    else assert.throws(() => resolveRelationshipTarget(source, target), expected)
  }
  for (const name of ['', 'a', '/', '/a/', '/a/../b'])
    assert.throws(() => validatePartName(name), /part name/)
})

test('a content type is the override of the part, else the default of its extension', () => {
  const types = {
    defaults: [{ extension: 'png', contentType: 'image/png' }],
    overrides: [{ partName: '/A.png', contentType: 'image/x' }],
  }
  assert.equal(contentTypeOf(types, '/a.PNG'), 'image/x')
  assert.equal(contentTypeOf(types, '/b.PNG'), 'image/png')
  assert.equal(contentTypeOf(types, '/media/constructor'), null)
})

test('size and density are read from the headers of PNG and JPEG', () => {
  const png = [
    137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13, 73, 72, 68, 82, 0, 0, 1, 0, 0, 0, 0, 128, 8, 6, 0, 0, 0,
  ]
  const physical = [0, 0, 0, 0, 0, 0, 0, 9, 112, 72, 89, 115, 0, 0, 11, 19, 0, 0, 11, 19, 1, 0, 0, 0, 0]
  const withDensity = Uint8Array.from([...png, ...physical])
  assert.deepEqual(imagePixelSize(withDensity), { width: 256, height: 128 })
  assert.equal(readImageDensity(withDensity)?.x.toFixed(3), '72.009')

  const jfif = [255, 216, 255, 224, 0, 16, 74, 70, 73, 70, 0, 1, 1, 2, 0, 100, 0, 50, 0, 0]
  const huffman = [255, 196, 0, 4, 0, 0]
  const frame = [255, 194, 0, 11, 8, 0, 64, 0, 32, 1, 0, 0, 0]
  const jpeg = Uint8Array.from([...jfif, ...huffman, ...frame])
  assert.deepEqual(imagePixelSize(jpeg), { width: 32, height: 64 })
  assert.deepEqual(readImageDensity(jpeg), { x: 254, y: 127 })
  assert.equal(imagePixelSize(jpeg.subarray(0, 26)), null)
})
