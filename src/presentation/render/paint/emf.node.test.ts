/*
 * Builds small metafiles in memory from lists of 32-bit words, converts them, and compares the SVG
 * or expects null. The helpers at the end make single records, and `metafile` puts a matching
 * header and end record around them. The path pieces at the top mean something only in order:
 * begin, points, close, end, then a fill or a clip.
 */
import { expect, test } from 'vitest'
import { convertEmfToSvg } from './emf'

const beginPath = record(59)
const endPath = record(60)
const closeFigure = record(61)
const fillPath = record(62, 0, 0, 0, 0)
/**
 * The line record holds four unused bounds, the count 2, then the points 90,10 and 50,80. It needs
 * a path already open, so each use puts it between `beginPath` and `endPath`.
 */
const triangle = [moveTo(10, 10), record(6, 0, 0, 0, 0, 2, 90, 10, 50, 80), closeFigure]

test('a metafile of filled paths becomes an SVG', () => {
  // The window of 2000 units maps onto a viewport of 100, which divides every coordinate by 20:
  // 1000,500 becomes 50 25.
  const svg = convertEmfToSvg(
    metafile(
      record(17, 8), // a mapping of its own
      record(9, 2000, 2000),
      record(11, 100, 100),
      record(39, 7, 0, 0x00563412, 0), // a brush, the bytes in the order red, green, blue
      record(37, 7),
      record(19, 2),
      ...[
        beginPath,
        moveTo(1000, 500),
        record(88, 0, 0, 0, 0, 3, short(2000, 0), short(0, 2000), short(20, 20)),
      ],
      ...[closeFigure, endPath, fillPath],
    ),
  )
  expect(svg).toBe(
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 50" width="100" height="50"><defs></defs>' +
      '<path d="M50 25C100 0 0 100 1 1Z" fill="#123456" fill-rule="nonzero"/></svg>',
  )
})

test('clip paths apply until the clip is lifted', () => {
  const path = [beginPath, ...triangle, endPath]
  const svg = convertEmfToSvg(
    metafile(
      ...path,
      record(67, 5),
      ...path,
      fillPath,
      record(75, 0, 5),
      record(37, 0x80000004),
      ...path,
      fillPath,
    ),
  )
  // No mapping is set here, so the coordinates come out as they went in.
  const d = 'd="M10 10L90 10L50 80Z"'
  expect(svg).toContain(
    `<defs><clipPath id="emf-clip-0"><path ${d} clip-rule="evenodd"/></clipPath></defs>` +
      `<path ${d} fill="#ffffff" fill-rule="evenodd" clip-path="url(#emf-clip-0)"/>` +
      `<path ${d} fill="#000000" fill-rule="evenodd"/>`,
  )
})

test('a metafile is drawn whole or not at all', () => {
  const drawn = [beginPath, ...triangle, endPath, fillPath]
  expect(convertEmfToSvg(metafile(...drawn))).not.toBeNull()
  // Each entry breaks one rule, and the reason is the message shown if that file is drawn after
  // all. The last one overwrites the low byte of the record count, 8 for these six records plus
  // header and end, with 9.
  const refused: [reason: string, file: Uint8Array][] = [
    ['no metafile', new Uint8Array(200)],
    ['cut off', metafile(...drawn).slice(0, -20)],
    ['a text', metafile(...drawn, record(84, 0, 0, 0))],
    ['a pen', metafile(record(37, 0x80000008))],
    ['a second fill of one path', metafile(...drawn, fillPath)],
    ['a path left open', metafile(beginPath)],
    ['a line without a start', metafile(beginPath, record(6, 0, 0, 0, 0, 1, 5, 5))],
    [
      'more points than the record holds',
      metafile(beginPath, moveTo(0, 0), record(6, 0, 0, 0, 0, 1e9, 5, 5)),
    ],
    ['drawing commands in a comment', metafile(record(70, 4, 0x2b464d45))],
    ['a wrong count of records', metafile(...drawn).fill(9, 52, 53)],
  ]
  for (const [reason, file] of refused) expect(convertEmfToSvg(file), reason).toBeNull()
})

function record(type: number, ...fields: number[]): number[] {
  // The size counts the type and size words too, so a record without fields has 8 bytes.
  return [type, 8 + 4 * fields.length, ...fields]
}

function moveTo(x: number, y: number): number[] {
  return record(27, x, y)
}

function short(x: number, y: number): number {
  // Packs two 16-bit coordinates into one word, x in the lower half. A negative x would spill its
  // sign bits over y.
  return (y << 16) | x
}

/** A file 100 units wide and 50 high with its header and end record. */
function metafile(...records: number[][]): Uint8Array {
  const end = record(14, 0, 0, 20)
  const body = [...records, end].flat()
  // Twenty fields after type and size make the 88 bytes that the converter asks of a header.
  const header = record(1, ...new Array<number>(20).fill(0))
  header[4] = 100
  header[5] = 50
  header[10] = 0x464d4520
  header[12] = 4 * (header.length + body.length)
  header[13] = records.length + 2
  return new Uint8Array(Uint32Array.from([...header, ...body]).buffer)
}
