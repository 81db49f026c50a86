/**
 * Reads a metafile record by record in one pass, keeping a small drawing state of mapping, brush,
 * fill rule, clip and current path. Points are mapped when their record is read, while brush, rule
 * and clip are taken when the finished path is filled. Filled paths gather in `body` and clip
 * paths in `defs`, and the end record alone turns them into a document. Any record that can't be
 * drawn faithfully ends the conversion with null.
 */
const recordTypes = {
  header: 1,
  polyBezierTo: 5,
  polylineTo: 6,
  setWindowExt: 9,
  setWindowOrg: 10,
  setViewportExt: 11,
  setViewportOrg: 12,
  setBrushOrg: 13,
  eof: 14,
  setMapMode: 17,
  setBkMode: 18,
  setPolyFillMode: 19,
  setStretchBltMode: 21,
  setTextAlign: 22,
  moveTo: 27,
  selectObject: 37,
  createBrush: 39,
  deleteObject: 40,
  beginPath: 59,
  endPath: 60,
  closeFigure: 61,
  fillPath: 62,
  selectClipPath: 67,
  comment: 70,
  selectClipRegion: 75,
  polyBezierTo16: 88,
  polylineTo16: 89,
} as const

/** The least size of each record that we know. A file with any other record isn't drawn at all. */
const smallestSizes = new Map<number, number>([
  [recordTypes.header, 88],
  [recordTypes.polyBezierTo, 28],
  [recordTypes.polylineTo, 28],
  [recordTypes.setWindowExt, 16],
  [recordTypes.setWindowOrg, 16],
  [recordTypes.setViewportExt, 16],
  [recordTypes.setViewportOrg, 16],
  [recordTypes.setBrushOrg, 16],
  [recordTypes.eof, 20],
  [recordTypes.setMapMode, 12],
  [recordTypes.setBkMode, 12],
  [recordTypes.setPolyFillMode, 12],
  [recordTypes.setStretchBltMode, 12],
  [recordTypes.setTextAlign, 12],
  [recordTypes.moveTo, 16],
  [recordTypes.selectObject, 12],
  [recordTypes.createBrush, 24],
  [recordTypes.deleteObject, 12],
  [recordTypes.beginPath, 8],
  [recordTypes.endPath, 8],
  [recordTypes.closeFigure, 8],
  [recordTypes.fillPath, 24],
  [recordTypes.selectClipPath, 12],
  [recordTypes.comment, 12],
  [recordTypes.selectClipRegion, 16],
  [recordTypes.polyBezierTo16, 28],
  [recordTypes.polylineTo16, 28],
])

const signature = 0x464d4520
const emfPlusIdentifier = 0x2b464d45
const firstStockObject = 0x80000000
/**
 * Indexed by the handle minus `firstStockObject`, so the order matters. A handle past the end
 * finds nothing, and the file is refused.
 */
const stockBrushes = ['#ffffff', '#c0c0c0', '#808080', '#404040', '#000000', 'none']
const copyMode = 5
const anisotropic = 8

interface Pair {
  x: number
  y: number
}

/**
 * Draws a Windows metafile made of filled paths as an SVG document. Null for anything else in the file, or
 * anything wrong with it: half a drawing would mislead.
 */
export function convertEmfToSvg(bytes: Uint8Array): string | null {
  // The header fields below are read up to byte 55, and a DataView throws when it reads past its
  // end.
  if (bytes.length < 88) return null
  // The offset matters when `bytes` is a view into a larger buffer.
  const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const uint = (at: number) => data.getUint32(at, true)
  const int = (at: number) => data.getInt32(at, true)
  const pair = (at: number): Pair => ({ x: int(at), y: int(at + 4) })
  // The length written in the header must be the real one, so a file that was cut off stops here.
  if (uint(0) !== recordTypes.header || uint(40) !== signature || uint(48) !== bytes.length) return null
  const [left, top, width, height] = [int(8), int(12), int(16) - int(8), int(20) - int(12)]
  if (width <= 0 || height <= 0) return null

  let mapMode = 1
  let windowOrigin: Pair = { x: 0, y: 0 }
  let windowExtent: Pair = { x: 1, y: 1 }
  let viewportOrigin: Pair = { x: 0, y: 0 }
  let viewportExtent: Pair = { x: 1, y: 1 }
  let fillRule = 'evenodd'
  // A fill before any brush is selected is white.
  let brush = stockBrushes[0]!
  const brushes = new Map<number, string>()
  // SVG path commands of the current path. They stay after `endPath` until one fill or clip uses
  // them up.
  let path: string[] = []
  let isOpen = false
  // A ready attribute with its leading blank, or empty while nothing clips.
  let clip = ''
  let clipCount = 0
  let defs = ''
  let body = ''
  let count = 0

  // Only the anisotropic mode scales. With a window of 2000, a viewport of 100 and both origins at
  // 0, x = 1000 gives 1000 * 100 / 2000 = 50. The divisors can't be 0, as such extents are refused
  // when they are set.
  const place = ({ x, y }: Pair) => {
    if (mapMode !== anisotropic) return `${x} ${y}`
    const placedX = ((x - windowOrigin.x) * viewportExtent.x) / windowExtent.x + viewportOrigin.x
    const placedY = ((y - windowOrigin.y) * viewportExtent.y) / windowExtent.y + viewportOrigin.y
    return `${placedX} ${placedY}`
  }

  let size = 0
  // Eight bytes are needed for type and size. The step is the size that the body has just read and
  // checked.
  for (let at = 0; bytes.length - at >= 8; at += size) {
    const type = uint(at)
    size = uint(at + 4)
    // A size of 0 would keep the loop on the same record for ever.
    if (size < 8 || size % 4 || at + size > bytes.length) return null
    // An unknown type compares with infinity and is refused. For a known one this check lets the
    // cases below read their fixed fields without going past the record.
    if (size < (smallestSizes.get(type) ?? Number.POSITIVE_INFINITY)) return null
    count++
    // Known types without a case, such as `setTextAlign`, are counted and stepped over, as they
    // change nothing about filled paths.
    switch (type) {
      case recordTypes.header:
        if (at !== 0) return null
        break
      case recordTypes.eof:
        // The end record must close the file exactly, with no path open and as many records as the
        // header tells, counting the header and this one.
        if (at + size !== bytes.length || isOpen || count !== uint(52)) return null
        return (
          `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${left} ${top} ${width} ${height}"` +
          ` width="${width}" height="${height}"><defs>${defs}</defs>${body}</svg>`
        )
      case recordTypes.setMapMode:
        mapMode = uint(at + 8)
        if (mapMode !== 1 && mapMode !== anisotropic) return null
        break
      case recordTypes.setWindowOrg:
        windowOrigin = pair(at + 8)
        break
      case recordTypes.setViewportOrg:
        viewportOrigin = pair(at + 8)
        break
      case recordTypes.setWindowExt:
      case recordTypes.setViewportExt: {
        const extent = pair(at + 8)
        // A window extent of 0 would divide by zero in `place`, and a viewport extent of 0 would
        // flatten the drawing to a line.
        if (!extent.x || !extent.y) return null
        if (type === recordTypes.setWindowExt) windowExtent = extent
        else viewportExtent = extent
        break
      }
      case recordTypes.createBrush: {
        const style = uint(at + 12)
        if (style > 1) return null
        // The spread makes a plain array first: `map` on a Uint8Array would turn the hex strings
        // back into numbers. The padding keeps two digits, so 5 becomes 05.
        const channels = [...bytes.subarray(at + 16, at + 19)].map(value =>
          value.toString(16).padStart(2, '0'),
        )
        brushes.set(uint(at + 8), style === 1 ? 'none' : `#${channels.join('')}`)
        break
      }
      case recordTypes.selectObject: {
        const handle = uint(at + 8)
        const selected =
          handle >= firstStockObject ? stockBrushes[handle - firstStockObject] : brushes.get(handle)
        if (selected === undefined) return null
        // The colour itself is kept, not the handle, so deleting the selected brush later doesn't
        // change the next fill.
        brush = selected
        break
      }
      case recordTypes.deleteObject:
        brushes.delete(uint(at + 8))
        break
      case recordTypes.setPolyFillMode: {
        const mode = uint(at + 8)
        if (mode !== 1 && mode !== 2) return null
        fillRule = mode === 1 ? 'evenodd' : 'nonzero'
        break
      }
      case recordTypes.beginPath:
        // A finished path that was neither filled nor used as a clip is dropped here.
        path = []
        isOpen = true
        break
      case recordTypes.moveTo:
        if (!isOpen) return null
        path.push(`M${place(pair(at + 8))}`)
        break
      case recordTypes.polylineTo:
      case recordTypes.polyBezierTo:
      case recordTypes.polylineTo16:
      case recordTypes.polyBezierTo16: {
        const isCurve = type === recordTypes.polyBezierTo || type === recordTypes.polyBezierTo16
        const isShort = type === recordTypes.polylineTo16 || type === recordTypes.polyBezierTo16
        const pointSize = isShort ? 4 : 8
        const points = uint(at + 24)
        // The count comes from the file, so it is held against the room in the record before the
        // loop trusts it: a record of 36 bytes has room for one long point or two short ones.
        // Curves take their points in threes, two controls and an end, and continue from a point
        // already in the path.
        if (!isOpen || !path.length || points > (size - 28) / pointSize || (isCurve && points % 3))
          return null
        for (let index = 0; index < points; index++) {
          const from = at + 28 + index * pointSize
          const point = isShort
            ? { x: data.getInt16(from, true), y: data.getInt16(from + 2, true) }
            : pair(from)
          // A curve writes its letter once per three points, as in C100 0 0 100 1 1. Each point of
          // a line gets its own L.
          path.push((isCurve ? (index % 3 ? ' ' : 'C') : 'L') + place(point))
        }
        break
      }
      case recordTypes.closeFigure:
        if (!isOpen || !path.length) return null
        path.push('Z')
        break
      case recordTypes.endPath:
        if (!isOpen) return null
        isOpen = false
        break
      case recordTypes.fillPath:
        // The path must be ended and not yet used. Emptying it below is what makes a second fill
        // of the same path return null.
        if (isOpen || !path.length) return null
        body += `<path d="${path.join('')}" fill="${brush}" fill-rule="${fillRule}"${clip}/>`
        path = []
        break
      case recordTypes.selectClipPath: {
        if (uint(at + 8) !== copyMode || isOpen || !path.length) return null
        // Numbered from 0 in each conversion, so the ids are unique within one document.
        const id = `emf-clip-${clipCount++}`
        defs += `<clipPath id="${id}"><path d="${path.join('')}" clip-rule="${fillRule}"/></clipPath>`
        // The new clip replaces the former one, as copy mode asks, and holds for later fills until
        // it is replaced or lifted.
        clip = ` clip-path="url(#${id})"`
        path = []
        break
      }
      case recordTypes.selectClipRegion:
        // Only an empty region in copy mode is accepted, which lifts the clip. A real region would
        // have to be drawn.
        if (uint(at + 8) !== 0 || uint(at + 12) !== copyMode) return null
        clip = ''
        break
      case recordTypes.comment: {
        const length = uint(at + 8)
        // The length is checked first, so the identifier is read only where the record holds it.
        // Other comments are skipped.
        if (length > size - 12 || (length >= 4 && uint(at + 12) === emfPlusIdentifier)) return null
        break
      }
    }
  }
  // The records ran out before an end record.
  return null
}
