import type { DuotoneColors } from '../../model/shape/pictures'
import { nextDefId } from '../render-state'
import { attr } from '../svg-output'
import { hexToRgbBytes } from './colors'

/** How the colours of an image are changed, in this order. */
interface Recolouring {
  /** From -1 to 1, as the contrast. */
  brightness?: number | null
  contrast?: number | null
  isGray?: boolean
  duotone?: DuotoneColors | null
  /** The brightness in per cent above which a black and white image is white. */
  threshold?: number | null
}

const luminance = '0.2126 0.7152 0.0722 0 0 '
const grayMatrix = `<feColorMatrix type="matrix" values="${luminance.repeat(3)}0 0 0 1 0"/>`

/** The filter and the attribute that refers to it; both empty for an image that keeps its colours. */
export function recolourFilter({ brightness, contrast, isGray, duotone, threshold = null }: Recolouring): {
  defs: string
  attribute: string
} {
  let steps = ''
  if (brightness || contrast) {
    const { slope, intercept } = brightnessCurve(brightness ?? 0, contrast ?? 0)
    steps += transferAll(` type="linear"${attr('slope', slope)}${attr('intercept', intercept)}`)
  }
  if (isGray) steps += grayMatrix
  if (duotone?.firstColor && duotone.secondColor) {
    const dark = hexToRgbBytes(duotone.firstColor)
    const light = hexToRgbBytes(duotone.secondColor)
    const ramps = dark.map(
      (value, i) => ` type="table"${attr('tableValues', `${value / 255} ${light[i]! / 255}`)}`,
    )
    steps += grayMatrix + transfer(ramps)
  }
  if (threshold !== null) {
    steps +=
      grayMatrix +
      transferAll(` type="linear" slope="1"${attr('intercept', 0.5 - threshold / 100)}`) +
      transferAll(' type="discrete" tableValues="0 1"')
  }
  if (!steps) return { defs: '', attribute: '' }
  const id = nextDefId()
  return {
    defs: `<defs><filter${attr('id', id)} color-interpolation-filters="sRGB">${steps}</filter></defs>`,
    attribute: attr('filter', `url(#${id})`),
  }
}

/** The line on which each channel is moved; both settings run from -1 to 1. */
export function brightnessCurve(brightness: number, contrast: number): { slope: number; intercept: number } {
  const middle = 128 / 255
  const lift = Math.min(1, Math.max(-1, brightness)) / 2
  const slope =
    contrast >= 0 ? 128 / (128 - 127 * Math.min(1, contrast)) : (128 + 127 * Math.max(-1, contrast)) / 128
  return { slope, intercept: (lift - middle) * slope + middle + lift }
}

function transfer(channels: string[]): string {
  const functions = channels.map((attributes, i) => `<feFunc${'RGB'[i]}${attributes}/>`)
  return `<feComponentTransfer>${functions.join('')}</feComponentTransfer>`
}

function transferAll(attributes: string): string {
  return transfer([attributes, attributes, attributes])
}
