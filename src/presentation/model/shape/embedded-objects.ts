import type { ShapeHandle } from '../deck/handles'
import { RelationshipType } from '../package/namespaces'
import { parseXmlCached, relatedPart, relatedPartName } from '../package/package'
import {
  attrByLocalName,
  childElements,
  findDmlChild,
  findPmlChild,
  getAttr,
  getRelAttr,
  type XmlElement,
} from '../package/xml-tree'
import { orNull } from '../values'

/**
 * The picture that a frame shows of an embedded object, such as a worksheet. Newer decks keep it beside the object,
 * older ones in a VML drawing of the slide.
 */
export function getObjectPictureBytes({ element, slide }: ShapeHandle): Uint8Array | null {
  const graphic = findDmlChild(element, 'graphic')
  const picture = findBelow(graphic, 'pic')
  const blip = findDmlChild(findPmlChild(picture, 'blipFill'), 'blip')
  const found = relatedPart(slide.package, slide.partName, getRelAttr(blip, 'embed'))
  return found?.data ?? legacyPicture(slide, getAttr(findBelow(graphic, 'oleObj'), 'spid'))
}

function legacyPicture(slide: ShapeHandle['slide'], shapeId: string | null): Uint8Array | null {
  const drawing = shapeId && relatedPartName(slide.package, slide.partName, RelationshipType.vmlDrawing)
  const part = drawing ? slide.package.getPart(drawing) : null
  const imageId = part && shapeId && readLegacyPictures(part.data).get(shapeId)
  return imageId ? orNull(() => relatedPart(slide.package, part.name, imageId)?.data ?? null) : null
}

const legacyPictures = new WeakMap<Uint8Array, Map<string | null, string | null>>()

/** The relationship ids of a VML drawing's pictures by the ids of its shapes. Each object of the slide asks for them. */
function readLegacyPictures(data: Uint8Array): Map<string | null, string | null> {
  let pictures = legacyPictures.get(data)
  if (!pictures) {
    // Such drawings are often no well-formed XML
    const shapes = childElements(orNull(() => parseXmlCached(data))).toReversed() // of equal ids the first counts
    pictures = new Map(
      shapes.flatMap(shape => {
        const imageId = attrByLocalName(findBelow(shape, 'imagedata'), 'relid')
        return [getAttr(shape, 'id'), attrByLocalName(shape, 'spid')].map(id => [id, imageId] as const)
      }),
    )
    legacyPictures.set(data, pictures)
  }
  return pictures
}

function findBelow(element: XmlElement | null, localName: string): XmlElement | null {
  for (const child of childElements(element)) {
    const found = child.name.localName === localName ? child : findBelow(child, localName)
    if (found) return found
  }
  return null
}
