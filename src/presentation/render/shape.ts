import type { ThemeContext } from '../model/color/theme'
import type { ShapeHandle } from '../model/deck/handles'
import { getGroupChildren, getPlaceholderType, getShapeKind } from '../model/deck/shape-tree'
import { detectImageFormat } from '../model/package/image-headers'
import { getObjectPictureBytes } from '../model/shape/embedded-objects'
import { getFillEffective } from '../model/shape/fills'
import { getLineEffective, getLineSketchStyle } from '../model/shape/lines'
import { getBlipFillBytes, getPictureBytes, getPictureFormat } from '../model/shape/pictures'
import {
  getAdjustValues,
  getGroupTransform,
  getPresetGeometry,
  getShapeClickAction,
  getShapeDescription,
  getShapeFlips,
  getShapeId,
  getShapeName,
  getShapeRotation,
  getShapeTitle,
  getTransformEffective,
  isShapeHidden,
  isTableFrame,
  type ShapeBounds,
} from '../model/shape/shapes'
import { getTableDimensions } from '../model/table/tables'
import { getShapeTooltip } from '../model/text/text-bodies'
import { orNull } from '../model/values'
import { renderChart } from './charts/chart'
import { isChartFrame } from './charts/reading/reader'
import { isStraightLine, renderConnector, renderStraightLine } from './connector'
import { buildEffectFilter, renderReflection } from './effects'
import { fallbackBox } from './fallback-box'
import { findCustomGeometry, getCustomGeometry } from './geometry/custom-geometry'
import { emitGeometryPaths } from './geometry/path-data'
import { getPresetGeometryForBox } from './geometry/preset-geometry'
import { sketchGeometry } from './geometry/sketch'
import { clickActionHref, linkAttributes } from './links'
import { renderPicture } from './paint/picture'
import { resolveShapePaint, type ShapePaint } from './paint/shape-paint'
import { nextDefId, type RenderContext, roomOnSlide } from './render-state'
import { attr, emuToPx, escapeSvgAttr, rectAttributes } from './svg-output'
import { renderTable } from './table'
import { renderTextBody } from './text/text-body'

/** Draws a shape with its link. Empty for a hidden shape and for one that shows nothing. */
export function renderShapeWithLink(
  shape: ShapeHandle,
  theme: ThemeContext | null,
  context: RenderContext,
): string {
  if (isShapeHidden(shape)) return ''
  let markup = renderShape(shape, theme, context)
  if (!markup) return ''
  const href = clickActionHref(orNull(() => getShapeClickAction(shape)))
  if (href) {
    const tooltip = getShapeTooltip(shape)
    const title = tooltip ? `<title>${escapeSvgAttr(tooltip)}</title>` : ''
    markup = `<a${linkAttributes(href)}>${title}${markup}</a>`
  }
  return context.ownShapes ? `<g${attr('data-pptx-shape-id', getShapeId(shape))}>${markup}</g>` : markup
}

function renderShape(shape: ShapeHandle, theme: ThemeContext | null, context: RenderContext): string {
  const ownBox = getTransformEffective(shape)
  if (!ownBox) return ''
  const box = shownBox(ownBox, getShapeRotation(shape), context.groupScale)
  const hasArea = box.w > 0 && box.h > 0
  if (roomOnSlide.shapes-- <= 0) {
    // Without a label: so many of those would take longer than the shapes
    const place = rectAttributes(box) + shapeTransform(shape, box)
    return `<rect data-pptx-fallback="shape"${place} fill="none" stroke="#9CA3AF"/>`
  }
  switch (getShapeKind(shape)) {
    case 'group':
      return box.w > 0 || box.h > 0 ? renderGroup(shape, theme, context, box) : ''
    case 'graphicFrame':
      return hasArea ? renderFrame(shape, theme, context, box) : ''
    case 'connector':
      return box.w > 0 || box.h > 0 ? renderConnector(shape, box, theme, paintOf(shape, theme, box)) : ''
    case 'picture':
      if (!hasArea) return ''
      return renderPicture({
        shape,
        box,
        transform: shapeTransform(shape, box),
        text: '',
        bytes: getPictureBytes(shape),
        format: getPictureFormat(shape),
        paint: paintOf(shape, theme, box),
      })
    case 'shape':
      return renderPlainShape(shape, theme, context, box)
  }
}

function paintOf(shape: ShapeHandle, theme: ThemeContext | null, box: ShapeBounds): ShapePaint {
  const fill = getFillEffective(shape)
  return resolveShapePaint(shape, fill, getLineEffective(shape), theme, box)
}

function renderPlainShape(
  shape: ShapeHandle,
  theme: ThemeContext | null,
  context: RenderContext,
  box: ShapeBounds,
): string {
  const written = shape.snapshot.text
  if (roomOnSlide.characters <= 0 && written.trim()) {
    return fallbackBox('text', `text (${written.length} characters)`, box, shapeTransform(shape, box))
  }
  const text = shapeText(shape, theme, context, box)
  const paint = paintOf(shape, theme, box)
  if (!(box.w > 0 && box.h > 0)) return flatLine(shape, box, theme, paint) + text

  const transform = shapeTransform(shape, box)
  const fillKind = getFillEffective(shape).kind
  if (fillKind === 'image') {
    const [bytes, format] = [getBlipFillBytes(shape), getPictureFormat(shape)]
    return renderPicture({ shape, box, transform, text, bytes, format, paint })
  }
  if (fillKind === 'background') showBackground(paint, shape, box, context)

  const geometry = shapeGeometry(shape, box, paint)
  const filter = buildEffectFilter(shape, box)
  // A filter shows nothing of a drawing without an area, such as an upright line: the box lends it its own
  const room = filter && findCustomGeometry(shape) ? `<rect${rectAttributes(box)} fill="none"/>` : ''
  const reflection = renderReflection(shape, geometry.markup, box)
  const name = getShapeName(shape)
  const label = getShapeTitle(shape) ?? getShapeDescription(shape)
  const marks =
    (name && attr('data-pptx-shape-name', name)) +
    (label ? ` role="img"${attr('aria-label', label)}` : '') +
    (geometry.failed ? ' data-pptx-fallback="custGeom"' : '')
  return (
    `${paint.defs}${filter?.defs ?? ''}${reflection?.defs ?? ''}<g${marks}><g${transform}>` +
    `${reflection?.svg ?? ''}<g${filter ? attr('filter', `url(#${filter.id})`) : ''}>${room}${geometry.markup}</g></g>${text}</g>`
  )
}

/** Some writers store a line as an ordinary shape. Any other shape without an area has no outline to draw. */
function flatLine(
  shape: ShapeHandle,
  box: ShapeBounds,
  theme: ThemeContext | null,
  paint: ShapePaint,
): string {
  const isLine = /^line$|Connector\d$/.test(getPresetGeometry(shape) ?? '')
  if (!isLine || paint.stroke === 'none' || !(box.w > 0 || box.h > 0)) return ''
  return renderConnector(shape, box, theme, paint)
}

/**
 * The outline of a shape with an area. `failed` marks a shape that brought its own geometry, which could not be
 * drawn, so that a plain rectangle stands for it.
 */
function shapeGeometry(
  shape: ShapeHandle,
  box: ShapeBounds,
  paint: ShapePaint,
): { markup: string; failed: boolean } {
  const { x, y, w, h } = box
  const preset = getPresetGeometry(shape)
  if (preset === null) {
    const own = getCustomGeometry(shape)
    const markup = own ? emitGeometryPaths(own, x, y, w, h, paint) : ''
    if (markup) return { markup, failed: false }
    return { markup: plainRect(box, paint), failed: findCustomGeometry(shape) !== null }
  }
  const sketch = paint.stroke === 'none' ? null : getLineSketchStyle(shape)
  if (isStraightLine(preset) && !sketch) return { markup: renderStraightLine(box, paint), failed: false }
  if (preset === 'rect' && !sketch) return { markup: plainRect(box, paint), failed: false }
  let geometry = getPresetGeometryForBox(preset, box, getAdjustValues(shape))
  if (geometry && sketch) geometry = sketchGeometry(geometry, sketch, w, h, getShapeId(shape))
  const markup = geometry ? emitGeometryPaths(geometry, x, y, w, h, paint) : ''
  return { markup: markup || plainRect(box, paint, preset), failed: false }
}

function plainRect(box: ShapeBounds, paint: ShapePaint, unknownPreset?: string): string {
  const rect =
    rectAttributes(box) +
    attr('fill', paint.fill) +
    paint.fillAttrs +
    attr('stroke', paint.stroke) +
    attr('stroke-width', emuToPx(paint.strokeWidth)) +
    paint.strokeAttrs +
    paint.markerAttrs
  if (unknownPreset === undefined) return `<rect${rect}/>`
  const title = escapeSvgAttr(`preset: ${unknownPreset}`)
  return `<rect${rect}${attr('data-pptx-preset', unknownPreset)}><title>${title}</title></rect>`
}

/** Lets the shape show the part of the slide's background that lies beneath it, however it is turned. */
function showBackground(
  paint: ShapePaint,
  shape: ShapeHandle,
  box: ShapeBounds,
  context: RenderContext,
): void {
  const { background } = context
  background.id ||= nextDefId()
  const id = nextDefId()
  const undone = shapeTurns(shape, box).toReversed()
  const transform = [...undone.map(turn => turn.inverse), context.inverseGroupTransform].join(' ')
  const size = attr('width', background.width) + attr('height', background.height)
  paint.fill = `url(#${id})`
  paint.fillAttrs = ''
  paint.defs +=
    `<defs><pattern id="${id}" patternUnits="userSpaceOnUse"${size} patternTransform="${transform}">` +
    `<use href="#${background.id}"/></pattern></defs>`
}

/** The shape's text in a group of its own: a shape's flips never mirror its text. */
function shapeText(
  shape: ShapeHandle,
  theme: ThemeContext | null,
  context: RenderContext,
  box: ShapeBounds,
): string {
  const text = renderTextBody(shape, box, theme, getPlaceholderType(shape), context)
  if (!text) return ''
  const angle = (getShapeRotation(shape) + (getShapeFlips(shape)?.vertical ? 180 : 0)) % 360
  const { cx, cy, mirrorX } = centreOf(box)
  const items = [angle ? `rotate(${angle} ${cx} ${cy})` : '', context.groupReflected ? mirrorX : '']
  return `<g${transformAttribute(items)}>${text}</g>`
}

function renderFrame(
  shape: ShapeHandle,
  theme: ThemeContext | null,
  context: RenderContext,
  box: ShapeBounds,
): string {
  const { x, y, w, h } = box
  const transform = shapeTransform(shape, box)
  if (isChartFrame(shape)) {
    const colors = theme?.theme ?? null
    const chart = renderChart(shape, x, y, w, h, transform, colors, context.groupReflected)
    return chart || fallbackBox('chart', 'chart (unsupported kind)', box, transform)
  }
  if (isTableFrame(shape)) {
    const table = renderTable(shape, x, y, w, h, transform, theme, context)
    return table || fallbackBox('graphicFrame', tableLabel(shape), box, transform)
  }
  const bytes = getObjectPictureBytes(shape)
  if (bytes) {
    const paint = paintOf(shape, theme, box)
    const format = detectImageFormat(bytes)
    return renderPicture({ shape, box, transform, text: '', bytes, format, paint })
  }
  return fallbackBox('graphicFrame', 'graphicFrame', box, transform)
}

function tableLabel(shape: ShapeHandle): string {
  try {
    const { rows, cols } = getTableDimensions(shape)
    return `table (${rows}×${cols})`
  } catch {
    return 'graphicFrame'
  }
}

/**
 * Draws the members of a group at the size at which it shows them. An SVG scale would stretch their outlines and
 * text too, and some groups count in units of their own, in which two decimals are a long way.
 */
function renderGroup(
  group: ShapeHandle,
  theme: ThemeContext | null,
  context: RenderContext,
  box: ShapeBounds,
): string {
  const members = getGroupChildren(group)
  if (!members.length) return ''
  const draw = (memberContext: RenderContext) =>
    members.map(member => renderShapeWithLink(member, theme, memberContext)).join('')
  const space = getGroupTransform(group)
  if (!space) return `<g>${draw(context)}</g>`

  const { inner } = space
  const sx = scaleFactor(box.w, inner.w, context.groupScale.sx)
  const sy = scaleFactor(box.h, inner.h, context.groupScale.sy)
  const [tx, ty] = [emuToPx(box.x - inner.x * sx), emuToPx(box.y - inner.y * sy)]
  const turns = [
    ...shapeTurns(group, box),
    { forward: `translate(${tx} ${ty})`, inverse: `translate(${-Number(tx)} ${-Number(ty)})` },
  ]
  const flips = getShapeFlips(group)
  const mirrors = Boolean(flips) && flips?.horizontal !== flips?.vertical
  const markup = draw({
    ...context,
    groupScale: { sx, sy },
    groupReflected: context.groupReflected !== mirrors,
    inverseGroupTransform: `${turns
      .map(turn => turn.inverse)
      .toReversed()
      .join(' ')} ${context.inverseGroupTransform}`,
  })
  return `<g transform="${turns.map(turn => turn.forward).join(' ')}">${markup}</g>`
}

/** The box in which a group shows a member. One that lies on its side grows in height where the group grows in width. */
function shownBox(box: ShapeBounds, rotation: number, { sx, sy }: RenderContext['groupScale']): ShapeBounds {
  const angle = ((rotation % 180) + 180) % 180
  const onItsSide = angle >= 45 && angle < 135
  const w = box.w * (onItsSide ? sy : sx)
  const h = box.h * (onItsSide ? sx : sy)
  return { x: (box.x + box.w / 2) * sx - w / 2, y: (box.y + box.h / 2) * sy - h / 2, w, h }
}

/** A group of level lines has no height, neither outside nor inside: its members keep their size. */
function scaleFactor(outer: number, inner: number, around: number): number {
  return outer === 0 && inner === 0 ? around : outer / (inner || 1)
}

/** How a shape is turned and mirrored about its centre, in the order of an SVG transform list. */
function shapeTurns(shape: ShapeHandle, box: ShapeBounds): { forward: string; inverse: string }[] {
  const rotation = getShapeRotation(shape)
  const flips = getShapeFlips(shape)
  const { cx, cy, mirrorX, mirrorY } = centreOf(box)
  const turns: { forward: string; inverse: string }[] = []
  if (rotation) {
    turns.push({ forward: `rotate(${rotation} ${cx} ${cy})`, inverse: `rotate(${-rotation} ${cx} ${cy})` })
  }
  if (flips?.horizontal) turns.push({ forward: mirrorX, inverse: mirrorX })
  if (flips?.vertical) turns.push({ forward: mirrorY, inverse: mirrorY })
  return turns
}

function shapeTransform(shape: ShapeHandle, box: ShapeBounds): string {
  return transformAttribute(shapeTurns(shape, box).map(turn => turn.forward))
}

function centreOf(box: ShapeBounds) {
  const [cx, cy] = [box.x + box.w / 2, box.y + box.h / 2]
  return {
    cx: emuToPx(cx),
    cy: emuToPx(cy),
    mirrorX: `translate(${emuToPx(2 * cx)} 0) scale(-1 1)`,
    mirrorY: `translate(0 ${emuToPx(2 * cy)}) scale(1 -1)`,
  }
}

function transformAttribute(items: string[]): string {
  const list = items.filter(Boolean).join(' ')
  return list && attr('transform', list)
}
