import { projectFile } from '../bytes'

type Point = [x: number, y: number, z: number]

/** A gear of twelve teeth around a hole, as an STL text. */
export function gearStl(): string {
  const count = 48
  const corner = (index: number, outer: boolean, y: number) =>
    around(index / count, outer ? (index % 4 < 2 ? 20 : 16) : 6, y)
  const facets = Array.from({ length: count }, (_, index) => {
    // Around the cut through the ring: top, rim, bottom, hole.
    const cut = (at: number) => [
      corner(at, false, 3),
      corner(at, true, 3),
      corner(at, true, -3),
      corner(at, false, -3),
    ]
    const [here, next] = [cut(index), cut(index + 1)]
    return [0, 1, 2, 3].flatMap(side => {
      const [a, b, c, d] = [here[side]!, here[(side + 1) % 4]!, next[(side + 1) % 4]!, next[side]!]
      return [facet(a, c, b), facet(a, d, c)]
    })
  })
  return `solid gear\n${facets.flat().join('')}endsolid gear\n`
}

/** A vase, as an OBJ text. */
export function vaseObj(): string {
  const [rings, count] = [24, 32]
  const lines = ['# 花瓶', 'o vase']
  for (let ring = 0; ring <= rings; ring++) {
    const isEnd = ring === 0 || ring === rings // bottom and lid
    const radius = isEnd ? 0 : 3 + 1.5 * Math.sin((6 * ring) / rings)
    const glaze = [0.2 + ring / 80, 0.4 + ring / 80, 0.6]
    for (let index = 0; index < count; index++) {
      lines.push(
        `v ${numbers(around(index / count, radius, Math.min(rings - 1, Math.max(1, ring)) / 2))} ${numbers(glaze)}`,
      )
    }
  }
  for (let ring = 0; ring < rings; ring++) {
    const at = (up: number, index: number) => 1 + (ring + up) * count + (index % count)
    for (let index = 0; index < count; index++) {
      lines.push(`f ${at(0, index)} ${at(1, index)} ${at(1, index + 1)} ${at(0, index + 1)}`)
    }
  }
  return `${lines.join('\n')}\n`
}

/** One of the CAD files that the importer's package brings along. */
export const cadFile = (path: string) => projectFile(`node_modules/occt-import-js/test/testfiles/${path}`)

const around = (turn: number, radius: number, y: number): Point => [
  radius * Math.cos(2 * Math.PI * turn),
  y,
  radius * Math.sin(2 * Math.PI * turn),
]

const numbers = (point: number[]) => point.map(value => value.toFixed(3)).join(' ')

/** Its normal is left to the reader, as many programs do. */
const facet = (...corners: Point[]) =>
  `facet normal 0 0 0\nouter loop\n${corners.map(point => `vertex ${numbers(point)}\n`).join('')}endloop\nendfacet\n`
