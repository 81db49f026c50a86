import type { GuideMap, Point } from './records'

/** A shape definition that cannot be worked out, such as a formula that names an unknown guide. */
export class GeometryError extends Error {
  override name = 'GeometryError'
}

/** In 60000ths of a degree. */
export const fullTurn = 21_600_000
const numberPattern = /^-?\d+(\.\d+)?$/

/** The names that every formula may use for a box of this size. */
export function builtinGuides(w: number, h: number): GuideMap {
  const ss = Math.min(w, h)
  const guides: GuideMap = new Map([
    ['w', w],
    ['h', h],
    ['ss', ss],
    ['ls', Math.max(w, h)],
    ['hc', w / 2],
    ['vc', h / 2],
    ['t', 0],
    ['l', 0],
    ['b', h],
    ['r', w],
  ])
  for (const part of [2, 3, 4, 5, 6, 8, 10, 12, 32]) guides.set(`wd${part}`, w / part)
  for (const part of [2, 3, 4, 5, 6, 8, 10]) guides.set(`hd${part}`, h / part)
  for (const part of [2, 4, 6, 8, 16, 32]) guides.set(`ssd${part}`, ss / part)
  for (const part of [2, 4, 6, 8]) guides.set(`cd${part}`, fullTurn / part)
  guides.set('3cd4', (3 * fullTurn) / 4)
  for (const count of [3, 5, 7]) guides.set(`${count}cd8`, (count * fullTurn) / 8)
  return guides
}

/** The value of one formula, such as "pin 0 adj 50000". */
export function evaluateGuide(formula: string, guides: GuideMap): number {
  const [operator = '', first = '', second = '', third = ''] = formula.trim().split(/\s+/)
  const x = () => resolveGuideOperand(first, guides)
  const y = () => resolveGuideOperand(second, guides)
  const z = () => resolveGuideOperand(third, guides)
  switch (operator) {
    case 'val':
      return x()
    case '*/':
      return quotient(x() * y(), z())
    case '+-':
      return x() + y() - z()
    case '+/':
      return quotient(x() + y(), z())
    case '?:':
      return x() > 0 ? y() : z()
    case 'abs':
      return Math.abs(x())
    case 'sqrt':
      return Math.sqrt(x())
    case 'max':
      return Math.max(x(), y())
    case 'min':
      return Math.min(x(), y())
    case 'mod':
      return Math.sqrt(x() ** 2 + y() ** 2 + z() ** 2)
    case 'pin':
      return pin(x(), y(), z())
    case 'sin':
      return x() * Math.sin(angleToRadians(y()))
    case 'cos':
      return x() * Math.cos(angleToRadians(y()))
    case 'tan':
      return x() * Math.tan(angleToRadians(y()))
    case 'at2': {
      const [run, rise] = [x(), y()]
      return ((Math.atan2(rise, run) * 180) / Math.PI) * 60_000
    }
    case 'cat2': {
      const [length, run, rise] = [x(), y(), z()]
      return length * Math.cos(Math.atan2(rise, run))
    }
    case 'sat2': {
      const [length, run, rise] = [x(), y(), z()]
      return length * Math.sin(Math.atan2(rise, run))
    }
    default:
      throw new GeometryError(`unknown fmla operator: ${operator}`)
  }
}

/** A number as written, or the guide of that name: names may begin with a digit, as "3cd4" does. */
export function resolveGuideOperand(operand: string, guides: GuideMap): number {
  if (numberPattern.test(operand)) return Number(operand)
  const guide = guides.get(operand)
  if (guide === undefined) throw new GeometryError(`unresolved guide reference: ${operand}`)
  return guide
}

export function resolvePresetPoint(x: string, y: string, guides: GuideMap): Point {
  return { x: resolveGuideOperand(x, guides), y: resolveGuideOperand(y, guides) }
}

/** From 60000ths of a degree. */
export function angleToRadians(angle: number): number {
  return (angle / 60_000) * (Math.PI / 180)
}

/** A shape without width or height divides by zero all the time; nothing is left of such a part then. */
function quotient(dividend: number, divisor: number): number {
  return divisor === 0 ? 0 : dividend / divisor
}

function pin(low: number, value: number, high: number): number {
  if (value < low) return low
  if (value > high) return high
  return value // not a number as well: Math.min would pass on a bound that is none
}
