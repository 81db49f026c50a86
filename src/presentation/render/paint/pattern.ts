/*
 * Draws preset patterns as small repeating SVG tiles: a background rectangle with lines or a
 * little drawing in the foreground colour on top. A preset's name leads to its tile through a
 * table, except for the percentages, whose tile is computed from the density. Names that differ
 * only in finer detail share one tile, so the result approximates the preset. A name that isn't
 * known gets a diagonal cross.
 */
import type { PatternSpec } from '../../model/shape/fills'
import { nextDefId } from '../render-state'
import { attr } from '../svg-output'
import type { PaintServer } from './colors'

/**
 * The diagonals are named as seen from left to right: falling goes from the top left to the bottom
 * right.
 */
type Line = 'horizontal' | 'vertical' | 'falling' | 'rising'

/** What fills the tile: straight lines of one width, or a drawing of its own. */
interface Tile {
  /**
   * Edge of the square tile in user units, after which the pattern repeats.
   */
  size: number
  /**
   * Has no effect where the tile has a drawing.
   */
  lines?: Line[]
  width?: number
  drawing?: (foreground: string) => string
}

const grid: Line[] = ['horizontal', 'vertical']
const diagonalCross: Line[] = ['falling', 'rising']

/**
 * The wave enters and leaves at height 4, so neighbouring tiles join into one line.
 */
const waves = (color: string) =>
  `<path d="M0 4Q2 2 4 4T8 4"${attr('stroke', color)} stroke-width="0.8" fill="none"/>`
/**
 * Each zigzag ends below the point where it began, so the tiles join from top to bottom.
 */
const weave = (color: string) =>
  `<path d="M0 0L4 4 0 8M4 0L8 4 4 8"${attr('stroke', color)} stroke-width="0.8" fill="none"/>`
/**
 * The fill is separate from the outline, so the same shape serves as the solid and the open
 * diamond.
 */
const diamond = (color: string, fill: string) =>
  `<path d="M4 1L7 4 4 7 1 4Z"${attr('fill', fill)}${attr('stroke', color)} stroke-width="0.6"/>`

/**
 * A Map, unlike a plain object, has no inherited keys, so a preset called `constructor` isn't
 * found by accident.
 */
const tiles = new Map<string, Tile>([
  ...named(['horz', 'ltHorz', 'narHorz', 'dashHorz', 'horzBrick'], { size: 4, lines: ['horizontal'] }),
  ...named(['dkHorz'], { size: 4, lines: ['horizontal'], width: 2 }),
  ...named(['vert', 'ltVert', 'narVert', 'dashVert'], { size: 4, lines: ['vertical'] }),
  ...named(['dkVert'], { size: 4, lines: ['vertical'], width: 2 }),
  ...named(['upDiag', 'ltUpDiag', 'wdUpDiag', 'dashUpDiag'], { size: 16, lines: ['rising'] }),
  ...named(['dkUpDiag', 'dkUpDiagStripe'], { size: 16, lines: ['rising'], width: 2 }),
  ...named(['dnDiag', 'ltDnDiag', 'wdDnDiag', 'dashDnDiag'], { size: 16, lines: ['falling'] }),
  ...named(['dkDnDiag', 'dkDnDiagStripe'], { size: 16, lines: ['falling'], width: 2 }),
  ...named(['ltHorzCross', 'smGrid', 'cross', 'dotGrid'], { size: 4, lines: grid }),
  ...named(['dkHorzCross', 'lgGrid', 'plaid'], { size: 16, lines: grid, width: 2 }),
  ...named(['wave', 'zigZag'], { size: 8, drawing: waves }),
  ...named(['weave', 'divot'], { size: 8, drawing: weave }),
  ...named(['sphere'], {
    size: 8,
    drawing: color => `<circle cx="4" cy="4" r="3"${attr('fill', color)} fill-opacity="0.7"/>`,
  }),
  ...named(['solidDmnd'], { size: 8, drawing: color => diamond(color, color) }),
  ...named(['openDmnd'], { size: 8, drawing: color => diamond(color, 'none') }),
])

/** Paints with a preset pattern whose two colours are resolved. */
export function buildPatternPaint(pattern: PatternSpec): PaintServer {
  const id = nextDefId()
  // These defaults are what an entry with only a size and lines relies on.
  const { size, lines = [], width = 0.8, drawing } = tileOf(pattern.preset)
  const content = drawing
    ? drawing(pattern.foreground)
    : lines
        .map(
          line =>
            `<path${attr('d', linePath(line, size))}${attr('stroke', pattern.foreground)}${attr('stroke-width', width)}/>`,
        )
        .join('')
  const extent = `${attr('width', size)}${attr('height', size)}`
  return {
    defs:
      `<defs><pattern${attr('id', id)} patternUnits="userSpaceOnUse"${extent}>` +
      `<rect${extent}${attr('fill', pattern.background)}/>${content}</pattern></defs>`,
    fill: `url(#${id})`,
  }
}

function tileOf(preset: string): Tile {
  const percent = /^pct(\d+)$/.exec(preset)
  if (!percent) return tiles.get(preset) ?? { size: 16, lines: diagonalCross }
  // Values above 100 count as 100.
  const density = Math.min(100, Number(percent[1])) / 100
  // A denser pattern gets a smaller tile, which brings its lines closer: 5 percent gives 32, 20
  // percent 16 and 50 percent about 10.1. Below 5 percent the tile stays at 32. From 30 percent
  // on, lines run both ways.
  return {
    size: Math.max(6, 32 * Math.sqrt(0.05 / Math.max(density, 0.05))),
    lines: density >= 0.3 ? diagonalCross : ['falling'],
  }
}

/**
 * Diagonals run from corner to corner and so continue in the next tile. Straight lines lie in the
 * middle, as in M0 2H4 for size 4, where the tile's edge can't cut into their width.
 */
function linePath(line: Line, size: number): string {
  switch (line) {
    case 'horizontal':
      return `M0 ${size / 2}H${size}`
    case 'vertical':
      return `M${size / 2} 0V${size}`
    case 'falling':
      return `M0 0L${size} ${size}`
    case 'rising':
      return `M${size} 0L0 ${size}`
  }
}

function named(presets: string[], tile: Tile): [string, Tile][] {
  // All names of a group share one tile object, so a tile must not be changed after this.
  return presets.map(preset => [preset, tile])
}
