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
  if (!part) return null
  try {
    const shapes = childElements(parseXmlCached(part.data))
    const shape = shapes.find(child =>
      [getAttr(child, 'id'), attrByLocalName(child, 'spid')].includes(shapeId),
    )
    const imageId = attrByLocalName(findBelow(shape ?? null, 'imagedata'), 'relid')
    return relatedPart(slide.package, part.name, imageId)?.data ?? null
  } catch {
    return null // such drawings are often no well-formed XML
  }
}

function findBelow(element: XmlElement | null, localName: string): XmlElement | null {
  for (const child of childElements(element)) {
    const found = child.name.localName === localName ? child : findBelow(child, localName)
    if (found) return found
  }
  return null
}
