import type { AdjustValues } from '../../model/shape/shapes'
import {
  builtinGuides,
  evaluateGuide,
  GeometryError,
  resolveGuideOperand,
  resolvePresetPoint,
} from './guides'
import presetShapes from './preset-shapes.json'
import type { Geometry, GuideMap, PathCommand, PathFillMode } from './records'

/**
 * One command of the preset table: a letter and its operands, which are numbers or names of guides.
 * M x y, L x y, A wR hR stAng swAng, Q and C with two and three points, Z.
 */
export type PresetCommand = string[]

export interface PresetPath {
  commands: PresetCommand[]
  fill?: PathFillMode
  stroke?: false
  w?: number
  h?: number
}

/** A preset shape of the standard, as `scripts/preset-shapes.ts` takes it over. */
export interface PresetDefinition {
  /** Adjust values with their defaults. */
  av: [name: string, formula: string][]
  /** Guides in the order in which they are worked out; a name may come twice. */
  gd: [name: string, formula: string][]
  paths: PresetPath[]
  /** Left, top, right and bottom of the text. */
  rect?: [string, string, string, string]
}

const presetShapeTable = new Map(Object.entries(presetShapes as unknown as Record<string, PresetDefinition>))

/** The outline of a preset shape for a box in EMU, or null for a name that the standard doesn't know. */
export function getPresetGeometryForBox(
  name: string,
  { w, h }: { w: number; h: number },
  adjustValues: AdjustValues = {},
): Geometry | null {
  const preset = presetShapeTable.get(name)
  if (!preset) return null
  const guides = builtinGuides(w, h)
  for (const [adjust, formula] of preset.av) {
    const own = Object.hasOwn(adjustValues, adjust) ? adjustValues[adjust] : undefined
    guides.set(adjust, own ?? evaluateGuide(formula, guides))
  }
  for (const [guide, formula] of preset.gd) guides.set(guide, evaluateGuide(formula, guides))

  const [l, t, r, b] = (preset.rect ?? []).map(operand => resolveGuideOperand(operand, guides))
  return {
    textRect: preset.rect ? { l: l!, t: t!, r: r!, b: b! } : null,
    paths: preset.paths.map(path => ({
      commands: path.commands.map(command => expandPresetCommand(command, guides)),
      fill: path.fill ?? 'norm',
      stroke: path.stroke ?? true,
      w: path.w ?? null,
      h: path.h ?? null,
    })),
  }
}

function expandPresetCommand(command: PresetCommand, guides: GuideMap): PathCommand {
  const [letter = '', ...operands] = command
  const needed = operandCounts.get(letter)
  if (needed === undefined) throw new GeometryError(`unknown preset command: ${letter}`)
  if (operands.length < needed) throw new GeometryError(`preset command ${letter} is missing operands`)
  const point = (index: number) => resolvePresetPoint(operands[2 * index]!, operands[2 * index + 1]!, guides)
  switch (letter) {
    case 'M':
      return { kind: 'moveTo', pt: point(0) }
    case 'L':
      return { kind: 'lnTo', pt: point(0) }
    case 'A': {
      const [wR, hR, stAng, swAng] = operands.map(operand => resolveGuideOperand(operand, guides))
      return { kind: 'arcTo', wR: wR!, hR: hR!, stAng: stAng!, swAng: swAng! }
    }
    case 'Q':
      return { kind: 'quadBezTo', pts: [point(0), point(1)] }
    case 'C':
      return { kind: 'cubicBezTo', pts: [point(0), point(1), point(2)] }
    default:
      return { kind: 'close' }
  }
}

const operandCounts = new Map([
  ['M', 2],
  ['L', 2],
  ['A', 4],
  ['Q', 4],
  ['C', 6],
  ['Z', 0],
])
