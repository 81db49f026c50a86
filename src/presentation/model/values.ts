import { getAttr, type XmlElement } from './package/xml-tree'

export const emuPerInch = 914400

/** Halves go up: −2.5 becomes −2. */
export const roundEmu = (length: number) => Math.round(length)
export const inchesToEmu = (inches: number) => roundEmu(inches * emuPerInch)

export interface RectFractions {
  left: number
  top: number
  right: number
  bottom: number
}

export const noInsets: RectFractions = { left: 0, top: 0, right: 0, bottom: 0 }

export const tileAlignments = ['tl', 't', 'tr', 'l', 'ctr', 'r', 'bl', 'b', 'br'] as const
const tileFlips = ['x', 'y', 'xy', 'none'] as const

export type TileAlignment = (typeof tileAlignments)[number]
export type TileFlip = (typeof tileFlips)[number]

/** Drops the fields that are undefined, so that the record can be laid over another. */
export function withoutUndefined<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T
}

/** The whole number at the start of a text; what follows it is ignored. */
export function parseIntOrNull(text: string | null | undefined): number | null {
  const value = Number.parseInt(text ?? '', 10)
  return Number.isNaN(value) ? null : value
}

/** "50%" and "50000" are both one half. */
export function parsePercent<T>(text: string | null | undefined, fallback: T): number | T {
  const trimmed = (text ?? '').trim()
  if (!trimmed) return fallback
  const value = trimmed.endsWith('%') ? Number(trimmed.slice(0, -1)) / 100 : Number(trimmed) / 100000
  return Number.isFinite(value) ? value : fallback
}

/** A percentage, or a plain fraction such as "0.5", as some writers have it. NaN when it is neither. */
export function parseFraction(text: string): number {
  const trimmed = text.trim()
  if (!trimmed.endsWith('%') && /[.eE]/.test(trimmed)) {
    const value = Number(trimmed)
    if (Math.abs(value) <= 1) return value
  }
  return parsePercent(trimmed, Number.NaN)
}

/** Degrees of an angle given in 60000ths; NaN when it is none. */
export function parseAngle(text: string): number {
  const trimmed = text.trim()
  const value = trimmed ? Number(trimmed) / 60000 : Number.NaN
  return Number.isFinite(value) ? value : Number.NaN
}

/** DrawingML writes true as "1" or "true". */
export function isTrue(text: string | null | undefined): boolean {
  const trimmed = text?.trim()
  return trimmed === '1' || trimmed === 'true'
}

export function readPercentAttr<T>(element: XmlElement | null, name: string, fallback: T): number | T {
  return parsePercent(getAttr(element, name), fallback)
}

export function readRectFractions(element: XmlElement | null): RectFractions | undefined {
  if (!element) return undefined
  const side = (name: string) => {
    const text = (getAttr(element, name) ?? '').trim()
    const value = Number.parseFloat(text)
    return Number.isFinite(value) ? value / (text.endsWith('%') ? 100 : 100000) : 0
  }
  return { left: side('l'), top: side('t'), right: side('r'), bottom: side('b') }
}

const emuPerUnit = new Map([
  ['', 1],
  ['mm', 36000],
  ['cm', 360000],
  ['in', 914400],
  ['pt', 12700],
  ['pc', 152400],
  ['pi', 152400],
])

/** A length with an optional unit, in whole EMU; 0 when it is none. */
export function readTileOffset(tile: XmlElement, name: string): number {
  const match = /^([+-]?(?:\d+(?:\.\d*)?|\.\d+))(mm|cm|in|pt|pc|pi)?$/.exec(
    (getAttr(tile, name) ?? '0').trim(),
  )
  return match ? Math.round(Number(match[1]) * emuPerUnit.get(match[2] ?? '')!) : 0
}

export function readTileAlignment(text: string | null): TileAlignment {
  return tileAlignments.find(name => name === text?.trim()) ?? 'tl'
}

export function readTileFlip(text: string | null): TileFlip {
  return tileFlips.find(name => name === text?.trim()) ?? 'none'
}

/** The result of a lookup, or null where the deck is too damaged for it. */
export function orNull<T>(lookUp: () => T): T | null {
  try {
    return lookUp()
  } catch {
    return null
  }
}
