/*
 * Checks that the picture of an embedded object is found both beside the object and in the slide's
 * VML drawing. One slide holds four frames, and the bytes found for each are compared in order.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import { encodeUtf8 } from '../../platform'
import { openTestSlide } from '../../test-deck'
import { Namespaces } from '../package/namespaces'
import { writeRelationships } from '../package/package'
import { getObjectPictureBytes } from './embedded-objects'

/**
 * A few bytes suffice, since they are only handed through and compared.
 */
const png = Uint8Array.of(137, 80, 78, 71)
const frame = (object: string) =>
  `<p:graphicFrame><a:graphic><a:graphicData>${object}</a:graphicData></a:graphic></p:graphicFrame>`

test('an embedded object is shown by its picture, wherever the deck keeps that', () => {
  const picture = '<p:pic><p:blipFill><a:blip r:embed="image"/></p:blipFill></p:pic>'
  // The second shape carries the wanted id in `o:spid` and another in `id`, so both attributes
  // must be searched. The id "r1" belongs to the relationships of the drawing, not to those of the
  // slide.
  const vml = `<xml xmlns:v="urn:schemas-microsoft-com:vml" xmlns:o="urn:schemas-microsoft-com:office:office">
    <v:shape id="s1"><v:imagedata o:relid="r1"/></v:shape>
    <v:shape id="Name" o:spid="s3"><v:imagedata o:relid="r1"/></v:shape></xml>`
  const image = { id: 'r1', type: 'image', target: '/ppt/media/a.png', targetMode: 'Internal' as const }
  const { shapes } = openTestSlide(
    {
      shapes: [
        `<mc:AlternateContent xmlns:mc="${Namespaces.mc}"><mc:Fallback><p:oleObj>${picture}</p:oleObj></mc:Fallback></mc:AlternateContent>`,
        '<p:oleObj spid="s1"/>',
        '<p:oleObj spid="s2"/>',
        '<p:oleObj spid="s3"/>',
      ]
        .map(frame)
        .join(''),
      rels: { image: ['image', '/ppt/media/a.png'], vml: ['vmlDrawing', '/ppt/drawings/a.xml'] },
    },
    {
      parts: {
        '/ppt/media/a.png': ['image/png', png],
        '/ppt/drawings/a.xml': ['application/xml', vml],
        '/ppt/drawings/_rels/a.xml.rels': [
          'application/xml',
          encodeUtf8(writeRelationships({ items: [image] })),
        ],
      },
    },
  )
  // The third object names "s2", which no shape in the drawing has, hence null.
  assert.deepEqual(shapes.map(getObjectPictureBytes), [png, png, null, png])
})
