import { resolveColor } from '../color/colors'
import { getThemeContext } from '../color/theme'
import type { ShapeHandle } from '../deck/handles'
import {
  dmlChildren,
  dmlName,
  findDmlChild,
  findPmlChild,
  firstDmlChild,
  getAttr,
  makeElement,
  type XmlElement,
} from '../package/xml-tree'
import { parseIntOrNull } from '../values'

/** The lists of a theme's format scheme, by the references that point into them. */
const styleLists = new Map([
  ['fillRef', 'fillStyleLst'],
  ['bgRef', 'fillStyleLst'],
  ['lnRef', 'lnStyleLst'],
  ['effectRef', 'effectStyleLst'],
])

/**
 * The entry of the theme that a reference of a shape, table or background names by its `idx`, coloured with the
 * reference's colour. From 1001 on, fills come from the theme's backgrounds. Null where the theme has no such entry.
 */
export function resolveStyleMatrixRef(
  reference: XmlElement,
  themeRoot: XmlElement | null,
): XmlElement | null {
  const index = parseIntOrNull(getAttr(reference, 'idx')) ?? 0
  const named = styleLists.get(reference.name.localName) ?? ''
  const isBackground = named === 'fillStyleLst' && index > 1000
  const scheme = findDmlChild(findDmlChild(themeRoot, 'themeElements'), 'fmtScheme')
  const entries = dmlChildren(findDmlChild(scheme, isBackground ? 'bgFillStyleLst' : named))
  const entry = entries[index - (isBackground ? 1001 : 1)]
  return entry ? substitutePlaceholderColor(entry, firstDmlChild(reference)) : null
}

/**
 * A copy of a theme entry with `color` in each place where the entry leaves the colour open. The entry's own
 * transforms follow those of `color`.
 */
function substitutePlaceholderColor(entry: XmlElement, color: XmlElement | null): XmlElement {
  if (!color) return entry
  const children = entry.children.map(child => {
    if (child.kind !== 'element') return child
    const isOpen = child.name.localName === 'schemeClr' && getAttr(child, 'val') === 'phClr'
    if (isOpen) return { ...color, children: [...color.children, ...child.children] }
    return substitutePlaceholderColor(child, color)
  })
  return { ...entry, children }
}

const noFill = makeElement(dmlName('noFill'))
const noEffects = makeElement(dmlName('effectLst'))

/** `element` is the shape's own, or that of a placeholder from which it inherits. */
function resolveStyleReference(
  shape: ShapeHandle,
  name: 'fillRef' | 'lnRef' | 'effectRef',
  element: XmlElement = shape.element,
): XmlElement | null {
  const reference = findDmlChild(findPmlChild(element, 'style'), name)
  const index = parseIntOrNull(getAttr(reference, 'idx'))
  if (!reference || index === null) return null
  if (index === 0) return name === 'effectRef' ? noEffects : noFill
  if (index === 1000 && name === 'fillRef') return noFill
  return resolveStyleMatrixRef(reference, getThemeContext(shape.slide).root)
}

/** The fill that the shape's style takes from the theme, an `a:noFill` where the style wants none. */
export const getStyleFillRef = (shape: ShapeHandle) => resolveStyleReference(shape, 'fillRef')

/** The `a:ln` that the shape's style takes from the theme, an `a:noFill` where the style wants none. */
export const getStyleLineRef = (shape: ShapeHandle) => resolveStyleReference(shape, 'lnRef')

/** The `a:effectLst` that a shape's style takes from the theme. */
export function getStyleEffectRef(shape: ShapeHandle, element?: XmlElement): XmlElement | null {
  const entry = resolveStyleReference(shape, 'effectRef', element)
  return entry === noEffects ? entry : findDmlChild(entry, 'effectLst')
}

/** What a shape's style says of its text: theme fonts such as "+mn-lt", and a colour. */
interface StyleFontRef {
  font?: string
  fontEastAsian?: string
  fontComplexScript?: string
  color?: string
}

export function getStyleFontRef(shape: ShapeHandle): StyleFontRef {
  const reference = findDmlChild(findPmlChild(shape.element, 'style'), 'fontRef')
  if (!reference) return {}
  const { theme, colorMap } = getThemeContext(shape.slide)
  const color = resolveColor(firstDmlChild(reference), theme, colorMap)
  const index = getAttr(reference, 'idx')
  const family = index === 'major' ? '+mj' : index === 'minor' ? '+mn' : null
  return {
    ...(family && { font: `${family}-lt`, fontEastAsian: `${family}-ea`, fontComplexScript: `${family}-cs` }),
    ...(color && { color }),
  }
}
