import type { VerticalMode } from './records'

/** The layout mode of a body's or cell's vertical text kind. */
export function textVertMode(_vert: string | null | undefined): VerticalMode {
  throw new Error('not written yet')
}

/** The decimal separator of a language, where it is not a point. */
export function decimalSeparatorField(_language: string | null): { decimalSeparator?: string } {
  throw new Error('not written yet')
}
