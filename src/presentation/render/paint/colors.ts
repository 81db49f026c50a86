import { schemeSlotFields } from '../../model/color/colors'
import type { ThemeContext } from '../../model/color/theme'
import { normalizeHexColor } from '../svg-output'

/** A paint server and the attribute value that refers to it. `defs` is written ahead of the painted element. */
export interface PaintServer {
  defs: string
  fill: string
}

/** For a deck without a theme. */
const bareSlotColors = new Map([
  ['tx1', '#000000'],
  ['dk1', '#000000'],
  ['bg1', '#FFFFFF'],
  ['lt1', '#FFFFFF'],
  ['tx2', '#1F2937'],
  ['dk2', '#1F2937'],
  ['bg2', '#E5E7EB'],
  ['lt2', '#E5E7EB'],
])

/**
 * The colour text of a reference: '#RRGGBB', 'scheme:accent1' or a bare slot name.
 * Texts that are no colour come back as they are: write them through `attr`.
 */
export function resolvePaintColor(
  reference: string | null | undefined,
  context: ThemeContext | null,
  fallback = '#1F2937',
): string {
  if (!reference) return fallback
  const isNamed = reference.startsWith('scheme:')
  const slot = isNamed ? reference.slice('scheme:'.length) : reference
  if (!isNamed && !schemeSlotFields.has(slot)) return normalizeHexColor(reference)
  const field = schemeSlotFields.get(context?.colorMap?.get(slot) ?? slot) ?? schemeSlotFields.get(slot)
  const color = field && context?.theme?.[field]
  return color ? normalizeHexColor(color) : (bareSlotColors.get(slot) ?? fallback)
}

/** `weight` parts of the first colour with the rest of the second, both in the #RRGGBB form. */
export function mixHex(first: string, second: string, weight: number): string {
  const other = hexToRgbBytes(second)
  const channels = hexToRgbBytes(first).map((value, i) => {
    const mixed = Math.round(value * weight + other[i]! * (1 - weight))
    return Math.min(255, Math.max(0, mixed)).toString(16).padStart(2, '0')
  })
  return `#${channels.join('').toUpperCase()}`
}

export function hexToRgbBytes(hex: string): [number, number, number] {
  const digits = hex.replace(/^#/, '')
  const channel = (at: number) => Number.parseInt(digits.slice(at, at + 2), 16) || 0
  return [channel(0), channel(2), channel(4)]
}
