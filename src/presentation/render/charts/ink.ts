import { hexToRgbBytes } from '../paint/colors'

/** Gives the colour of a text from the one that it states and the one that is usual for it on white. */
export type Ink = (stated: string | undefined, usual: string) => string

/**
 * The ink for a ground: a colour, or "none" where the slide shows through. A fill that we don't draw leaves white,
 * and the light text that was chosen for it would vanish there: such a colour is passed over.
 */
export function inkOn(ground: string, chartText: string | undefined, slideText: string): Ink {
  if (ground === 'none') return stated => stated ?? chartText ?? slideText
  const shows = (color: string | undefined) => color !== undefined && standsOut(color, ground)
  return (stated, usual) => [stated, chartText].find(shows) ?? (isDark(ground) ? '#FFFFFF' : usual)
}

export const isDark = (color: string) => brightness(color) < 0.4

const standsOut = (color: string, ground: string) => {
  const other = hexToRgbBytes(ground)
  return hexToRgbBytes(color).some((channel, index) => Math.abs(channel - other[index]!) > 48)
}

function brightness(color: string): number {
  const [red, green, blue] = hexToRgbBytes(color)
  return (0.299 * red + 0.587 * green + 0.114 * blue) / 255
}
