/** Three channels, or hue, saturation and lightness, as fractions of one. */
export type Triple = [number, number, number]

type Change = (value: number) => number

const clamp01 = (value: number) => Math.min(1, Math.max(0, value))

/**
 * "#4472C4" gives 68, 114 and 196, each divided by 255. Text that is not hex comes out as black,
 * since the shifts turn NaN into 0, so callers have to check it first.
 */
export function hexToRgb(hex: string): Triple {
  const value = Number.parseInt(hex.replace('#', ''), 16)
  return [(value >> 16) / 255, ((value >> 8) & 255) / 255, (value & 255) / 255]
}

/**
 * Clamped before scaling, so that no channel needs more than two digits: 0.5 becomes 127.5, rounds
 * to 128 and is written 80.
 */
export function rgbToHex(...rgb: Triple): string {
  const pair = (channel: number) =>
    Math.round(clamp01(channel) * 255)
      .toString(16)
      .padStart(2, '0')
  return `#${rgb.map(pair).join('').toUpperCase()}`
}

export function srgbToLinear(value: number): number {
  return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
}

export function linearToSrgb(value: number): number {
  // Negative values take the straight part of the curve; the power would make them NaN.
  return value <= 0.0031308 ? value * 12.92 : 1.055 * value ** (1 / 2.4) - 0.055
}

function rgbToHsl(...[r, g, b]: Triple): Triple {
  const max = Math.max(r, g, b)
  const min = Math.min(r, g, b)
  const range = max - min
  const lightness = (max + min) / 2
  // A grey has no hue, and going on would divide by zero.
  if (!range) return [0, 0, lightness]
  const saturation = range / (lightness > 0.5 ? 2 - max - min : max + min)
  // Counts sixths of a turn from red. Magenta has red as its maximum and less green than blue: -1
  // + 6 = 5, so 5/6 and not a negative hue.
  const sixths =
    max === r ? (g - b) / range + (g < b ? 6 : 0) : max === g ? (b - r) / range + 2 : (r - g) / range + 4
  return [sixths / 6, saturation, lightness]
}

export function hslToRgb(...[hue, saturation, lightness]: Triple): Triple {
  if (!saturation) return [lightness, lightness, lightness]
  // q is the highest and p the lowest channel. Pure blue, with hue 2/3, saturation 1 and lightness
  // 0.5, has q = 1 and p = 0.
  const q = lightness < 0.5 ? lightness * (1 + saturation) : lightness + saturation - lightness * saturation
  const p = 2 * lightness - q
  const channel = (shifted: number) => {
    const t = wrapTurn(shifted)
    if (t < 1 / 6) return p + (q - p) * 6 * t
    if (t < 1 / 2) return q
    return t < 2 / 3 ? p + (q - p) * (2 / 3 - t) * 6 : p
  }
  return [channel(hue + 1 / 3), channel(hue), channel(hue - 1 / 3)]
}

/** Brings any number of turns into one. */
export const wrapTurn = (turns: number) => turns - Math.floor(turns)

export function mapChannels(rgb: Triple, change: Change): Triple {
  return rgb.map(channel => clamp01(change(channel))) as Triple
}

const inLinearLight = (change: Change) => (channel: number) =>
  clamp01(linearToSrgb(clamp01(change(srgbToLinear(channel)))))

export function mapLinear(rgb: Triple, change: Change): Triple {
  return rgb.map(inLinearLight(change)) as Triple
}

/**
 * Copies the triple, so the given one stays unchanged.
 */
export function mapLinearChannel(rgb: Triple, index: 0 | 1 | 2, change: Change): Triple {
  return rgb.with(index, inLinearLight(change)(rgb[index])) as Triple
}

/**
 * The change may overshoot: hue is wrapped, lightness clamped, and saturation held at 0 or more.
 * Saturation above 1 is let through and cut off in the finished channels.
 */
export function mapHsl(rgb: Triple, change: (hsl: Triple) => Triple): Triple {
  const [hue, saturation, lightness] = change(rgbToHsl(...rgb))
  return hslToRgb(wrapTurn(hue), Math.max(0, saturation), clamp01(lightness)).map(clamp01) as Triple
}
