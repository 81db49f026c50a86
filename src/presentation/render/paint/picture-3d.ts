/*
 * Wraps the markup of a picture in nested groups, from the inside out: bevel, camera rotation,
 * then shadows and other effects. The reflection is a separate copy that refers to the innermost
 * picture and is turned by the same matrix. The order of wrapping matters, because each group
 * works on the finished result of those inside it.
 */
import type { ShapeHandle } from '../../model/deck/handles'
import { getShape3d, type Shape3d } from '../../model/shape/shape-3d'
import { buildEffectFilter, renderReflection } from '../effects'
import { nextDefId } from '../render-state'
import { attr, emuPerPx, type Rect } from '../svg-output'

/** Gives a drawn picture its bevel, camera rotation, shadows and reflection. */
export function applyPicture3d(shape: ShapeHandle, box: Rect, markup: string): string {
  const shape3d = getShape3d(shape)
  // The mirrored copy refers to the picture: a photo written twice doubles the slide
  const pictureId = nextDefId()
  let defs = ''
  let picture = markup
  // This points to an id that is written only if there is a reflection to use it.
  let mirrored = `<use${attr('href', `#${pictureId}`)}/>`

  const bevel = pictureBevelFilter(shape3d)
  // The box is in EMU, while the matrix works in pixels.
  const rotation = cameraRotationMatrix(
    shape3d,
    (box.x + box.w / 2) / emuPerPx,
    (box.y + box.h / 2) / emuPerPx,
  )
  const turned = (content: string) => (rotation ? `<g${attr('transform', rotation)}>${content}</g>` : content)
  mirrored = turned(mirrored)
  const reflection = renderReflection(shape, mirrored, box)
  // The id goes on before the rotation. The copy has its own turn already and would otherwise be
  // turned twice.
  if (reflection) picture = `<g${attr('id', pictureId)}>${picture}</g>`
  // The bevel comes before the turn, so its light is reckoned in the picture's own plane. The
  // filter area is a tenth larger on each side.
  if (bevel) {
    const id = nextDefId()
    defs +=
      `<defs><filter${attr('id', id)} x="-10%" y="-10%" width="120%" height="120%"` +
      ` color-interpolation-filters="sRGB">${bevel}</filter></defs>`
    picture = `<g${attr('filter', `url(#${id})`)}>${picture}</g>`
  }
  picture = turned(picture)
  // Outside the rotation, so that a shadow follows the turned outline.
  const effects = buildEffectFilter(shape, box)
  if (effects) {
    defs += effects.defs
    picture = `<g${attr('filter', `url(#${effects.id})`)}>${picture}</g>`
  }
  // The reflection is painted first and lies beneath the picture.
  return reflection ? defs + reflection.defs + reflection.svg + picture : defs + picture
}

/** The filter steps that light the upper edge of a picture, or null where it has no bevel. */
function pictureBevelFilter(shape3d: Shape3d | null): string | null {
  const bevel = shape3d?.bevelTop
  if (!bevel) return null
  const width = (bevel.widthEmu ?? 76200) / emuPerPx
  const height = (bevel.heightEmu ?? 76200) / emuPerPx
  // The width is a divisor below, and a bevel without width or height has no slope to light.
  if (!(width > 0 && height > 0)) return null
  // The slope sets the strength, held between 1 and 10: equal width and height give 6.00.
  const scale = attr('surfaceScale', Math.min(10, Math.max(1, (height / width) * 6)).toFixed(2))
  // With y pointing down, 225 degrees is the upper left.
  const light = '<feDistantLight azimuth="225" elevation="45"/>'
  // The blurred outline serves as a height map, flat inside and sloping at the edge. On flat parts
  // the light at 45 degrees gives 1.4142 * 0.7071, about 1, so multiplying by the shade leaves the
  // picture's colours there as they are. The highlights are cut to the picture's outline and added
  // last.
  return (
    `<feGaussianBlur in="SourceAlpha"${attr('stdDeviation', (width / 2).toFixed(2))} result="bevelHeight"/>` +
    `<feDiffuseLighting in="bevelHeight"${scale} diffuseConstant="1.4142" lighting-color="#fff"` +
    ` result="bevelShade">${light}</feDiffuseLighting>` +
    '<feComposite in="SourceGraphic" in2="bevelShade" operator="arithmetic" k1="1" result="bevelLit"/>' +
    `<feSpecularLighting in="bevelHeight"${scale} specularConstant="0.6" specularExponent="20"` +
    ` lighting-color="#fff" result="bevelSpec">${light}</feSpecularLighting>` +
    '<feComposite in="bevelSpec" in2="SourceAlpha" operator="in" result="bevelGloss"/>' +
    '<feComposite in="bevelLit" in2="bevelGloss" operator="arithmetic" k2="1" k3="1"/>'
  )
}

/** The camera's view of the picture's plane, laid flat about (cx, cy) px; null for a straight view. */
function cameraRotationMatrix(shape3d: Shape3d | null, cx: number, cy: number): string | null {
  const camera = shape3d?.scene?.cameraRotation
  // Three angles of 0 would give a matrix that changes nothing.
  if (!camera || !(camera.latitudeDeg || camera.longitudeDeg || camera.revolutionDeg)) return null
  const radians = (degrees: number) => (-degrees * Math.PI) / 180
  const longitude = radians(camera.longitudeDeg)
  const latitude = radians(camera.latitudeDeg)
  const revolution = radians(camera.revolutionDeg)
  // The revolution turns within the page, after the two tilts.
  const turn = (x: number, y: number): [number, number] => [
    Math.cos(revolution) * x - Math.sin(revolution) * y,
    Math.sin(revolution) * x + Math.cos(revolution) * y,
  ]
  // These are the places to which the steps 1,0 and 0,1 move. Depth is dropped, so there is no
  // perspective: a longitude of 60 degrees alone gives a = 0.5 and d = 1, a picture of half the
  // width.
  const [a, b] = turn(Math.cos(longitude), Math.sin(longitude) * Math.sin(latitude))
  const [c, d] = turn(0, Math.cos(latitude))
  // The last two numbers hold the centre still: with a = 0.5, c = 0 and cx = 100 the shift is 50,
  // and 0.5 * 100 + 50 is 100 again.
  const matrix = [a, b, c, d, cx - a * cx - c * cy, cy - b * cx - d * cy]
  return `matrix(${matrix.map(value => value.toFixed(6)).join(' ')})`
}
