import type { TextRenderInput } from './records'

/** What follows the deck's own typeface in text that the browser lays out. */
export const defaultCssFontList = "Calibri, 'Helvetica Neue', Arial, sans-serif"

/** The free family with the widths of a deck's typeface, as far as there is one. */
export function substituteFontFamily(typeface: string | null | undefined): string {
  const name = (typeface ?? '').trim().toLowerCase()
  if (name.startsWith('cambria')) return 'Caladea'
  if (name === 'arial' || name.startsWith('arial ') || name === 'helvetica' || name === 'helvetica neue') {
    return 'Liberation Sans'
  }
  if (name === 'times' || name.startsWith('times ')) return 'Liberation Serif'
  if (name === 'courier' || name.startsWith('courier ') || name === 'consolas') return 'Liberation Mono'
  return 'Carlito'
}

/** A typeface or colour without the characters that could end its CSS declaration and begin another. */
export function plainCss(value: string): string {
  return value.replace(/[;{}()"'\\\p{Cc}]/gu, '')
}

export function cssFontList(typeface: string | null | undefined): string {
  return typeface ? `"${plainCss(typeface)}", ${defaultCssFontList}` : defaultCssFontList
}

/** A family as a CSS value: quoted unless each of its words is an identifier. */
function quoteFontFamily(family: string): string {
  const identifier = /^-?[A-Za-z_\u{80}-\u{10ffff}][\w\u{80}-\u{10ffff}-]*$/u
  if (family.split(' ').every(word => identifier.test(word))) return family
  return `"${family.replace(/["\\]/g, '\\$&')}"`
}

/** The family of a typeface, else of the text's usual one, as it is measured and as it is written. */
export function familyOf(input: TextRenderInput, font: string | null | undefined) {
  const family = (input.resolveFamily ?? substituteFontFamily)(font || input.themeFace)
  return input.familyIsCssList ? { family } : { family, cssFamily: quoteFontFamily(family) }
}
