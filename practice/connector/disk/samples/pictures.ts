/*
 * Draws landscapes pixel by pixel and packs them as PNG files. landscape settles the colour of a
 * point, png asks for it once for each pixel and compresses the rows, and chunk and joined
 * assemble the bytes. Nothing is random, so the same number gives the same picture again.
 */
import { zlibSync } from 'fflate'
import { crc32 } from '../bytes'

type Colour = [red: number, green: number, blue: number]

const width = 480
const height = 320

/** Sky above, sky at the horizon, and the nearest hills. */
const moods: [Colour, Colour, Colour][] = [
  [
    [74, 111, 165],
    [255, 205, 160],
    [44, 52, 84],
  ],
  [
    [92, 164, 232],
    [214, 236, 250],
    [38, 104, 76],
  ],
  [
    [58, 42, 96],
    [248, 138, 92],
    [40, 26, 52],
  ],
  [
    [168, 186, 196],
    [238, 242, 240],
    [70, 98, 104],
  ],
  [
    [12, 20, 52],
    [64, 88, 148],
    [8, 12, 28],
  ],
]

/** Hills under a sun, another view for each number. */
export function landscape(number: number): Uint8Array {
  const [sky, horizon, hills] = moods[number % moods.length]!
  const sun = { x: 0.2 + ((number * 0.37) % 0.6), y: 0.28 }
  // Heights are shares of the picture measured from its top, one for each column. The farthest
  // ridge varies around 0.52 and the nearest around 0.80, each by at most 0.08.
  const ridges = [0, 1, 2].map(ridge =>
    Array.from({ length: width }, (_, column) => {
      const along = (column / width) * (5 + 2 * ridge) + 3 * number + 2 * ridge
      return 0.52 + 0.14 * ridge + 0.06 * Math.sin(along) + 0.02 * Math.sin(3.1 * along)
    }),
  )
  return png((column, row) => {
    const y = row / height
    // Where ridges overlap, the last one that the point lies below wins, since it is the nearest.
    // Its colour goes 1/3, 2/3 or all of the way from the horizon to the hills.
    const ridge = ridges.findLastIndex(heights => y > heights[column]!)
    if (ridge >= 0) return mix(horizon, hills, (ridge + 1) / 3)
    const inSun = Math.hypot(column - sun.x * width, row - sun.y * height) < height / 12
    return inSun ? [255, 246, 222] : mix(sky, horizon, y / 0.6)
  })
}

/** A picture with so much behind its end that the host won't send it. */
export const oversized = () => joined([landscape(2), new Uint8Array(5 * 2 ** 20)])

const mix = (from: Colour, to: Colour, share: number) =>
  from.map((value, index) => value + (to[index]! - value) * Math.min(1, share)) as Colour

function png(colourAt: (x: number, y: number) => Colour) {
  const stride = 1 + 3 * width // each row begins with its filter: none
  const rows = new Uint8Array(stride * height)
  for (let y = 0; y < height; y++) {
    // The offset of 1 leaves the filter byte at zero. Storing into bytes drops the fractions that
    // mix produces.
    for (let x = 0; x < width; x++) rows.set(colourAt(x, y), y * stride + 1 + 3 * x)
  }
  return joined([
    Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 13, 10, 26, 10),
    chunk('IHDR', Uint8Array.of(...bigEndian(width), ...bigEndian(height), 8, 2, 0, 0, 0)),
    chunk('IDAT', zlibSync(rows)),
    chunk('IEND', new Uint8Array()),
  ])
}

function chunk(type: string, data: Uint8Array): Uint8Array {
  // The checksum covers type and data together, while the length before them counts the data
  // alone.
  const body = joined([new TextEncoder().encode(type), data])
  return joined([bigEndian(data.length), body, bigEndian(crc32(body))])
}

/**
 * Uint8Array.of keeps the low eight bits of each value, so 480 becomes 0, 0, 1, 224.
 */
const bigEndian = (value: number) => Uint8Array.of(value >>> 24, value >>> 16, value >>> 8, value)

function joined(pieces: Uint8Array[]): Uint8Array {
  const whole = new Uint8Array(pieces.reduce((sum, piece) => sum + piece.length, 0))
  let end = 0
  for (const piece of pieces) {
    whole.set(piece, end)
    end += piece.length
  }
  return whole
}
