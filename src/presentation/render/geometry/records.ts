/** Named numbers of one evaluation. Setting a name again replaces its value for the formulas that follow. */
export type GuideMap = Map<string, number>

export interface Point {
  x: number
  y: number
}

/** Where the text goes, in EMU from the top left corner of the shape's box. */
export interface TextRect {
  l: number
  t: number
  r: number
  b: number
}

export const pathFillModes = ['none', 'norm', 'lighten', 'lightenLess', 'darken', 'darkenLess'] as const
export type PathFillMode = (typeof pathFillModes)[number]

/** Angles are 60000ths of a degree; an arc starts at the current point and runs clockwise on the screen. */
export type PathCommand =
  | { kind: 'moveTo'; pt: Point }
  | { kind: 'lnTo'; pt: Point }
  | { kind: 'arcTo'; wR: number; hR: number; stAng: number; swAng: number }
  | { kind: 'quadBezTo'; pts: [Point, Point] }
  | { kind: 'cubicBezTo'; pts: [Point, Point, Point] }
  | { kind: 'close' }

export interface GeometryPath {
  commands: PathCommand[]
  fill: PathFillMode
  stroke: boolean
  /** The path's own coordinate space, stretched over the box. Null: coordinates are EMU of the box. */
  w: number | null
  h: number | null
}

/** A shape's outline with all formulas worked out for one box. */
export interface Geometry {
  paths: GeometryPath[]
  textRect: TextRect | null
}

export type SketchStyle = 'curved' | 'freehand' | 'scribble'
