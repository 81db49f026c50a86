/*
 * Reads the XML file named on the command line, turns each child of its root into a definition
 * keyed by that element's tag name, and writes them all as JSON into the renderer's folder.
 * Formulas and coordinates stay strings; of a path, only the width and height become numbers. The
 * corrections run once all shapes are read and before anything is written. A missing required
 * attribute or an unknown command throws, which leaves the old JSON as it was.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { parseXml } from '../src/presentation/model/package/xml-parser'
import {
  childElements,
  dmlChildren,
  findDmlChild,
  findDmlChildren,
  getAttr,
  type XmlElement,
} from '../src/presentation/model/package/xml-tree'
import type {
  PresetCommand,
  PresetDefinition,
  PresetPath,
} from '../src/presentation/render/geometry/preset-geometry'

// Turns presetShapeDefinitions.xml of the standard ECMA-376 (Part 1, DrawingML) into preset-shapes.json, which the
// slide renderer carries:
// npx tsx scripts/preset-shapes.ts <presetShapeDefinitions.xml>

const commandLetters: Record<string, string> = {
  moveTo: 'M',
  lnTo: 'L',
  arcTo: 'A',
  quadBezTo: 'Q',
  cubicBezTo: 'C',
  close: 'Z',
}

function readDefinition(shape: XmlElement): PresetDefinition {
  const definition: PresetDefinition = {
    av: readGuides(findDmlChild(shape, 'avLst')),
    gd: readGuides(findDmlChild(shape, 'gdLst')),
    paths: findDmlChildren(findDmlChild(shape, 'pathLst'), 'path').map(readPath),
  }
  const rect = findDmlChild(shape, 'rect')
  if (rect) definition.rect = [read(rect, 'l'), read(rect, 't'), read(rect, 'r'), read(rect, 'b')]
  return definition
}

function readGuides(list: XmlElement | null): [string, string][] {
  return findDmlChildren(list, 'gd').map(guide => [read(guide, 'name'), read(guide, 'fmla').trim()])
}

function readPath(path: XmlElement): PresetPath {
  const [fill, w, h] = [getAttr(path, 'fill'), getAttr(path, 'w'), getAttr(path, 'h')]
  // Spreading null adds nothing, so a missing attribute leaves its key out, while the string "0"
  // is truthy and is kept as 0.
  return {
    ...(w && { w: Number(w) }),
    ...(h && { h: Number(h) }),
    ...(fill && fill !== 'norm' && { fill: fill as PresetPath['fill'] }),
    ...(getAttr(path, 'stroke') === 'false' && { stroke: false }),
    commands: dmlChildren(path).map(readCommand),
  }
}

function readCommand(command: XmlElement): PresetCommand {
  const letter = commandLetters[command.name.localName]
  if (!letter) throw new Error(`a path command that we don't know: ${command.name.localName}`)
  if (letter === 'A') return [letter, ...['wR', 'hR', 'stAng', 'swAng'].map(name => read(command, name))]
  // The points are flattened in order: a `cubicBezTo` with three points gives C and six strings,
  // and `close`, having none, gives just Z.
  return [letter, ...findDmlChildren(command, 'pt').flatMap(point => [read(point, 'x'), read(point, 'y')])]
}

function read(element: XmlElement, name: string): string {
  const value = getAttr(element, name)
  if (value === null) throw new Error(`<${element.name.localName}> without ${name}`)
  return value
}

/** The published file has two slips, which would show in every picture. */
function mend(shapes: Map<string, PresetDefinition>): void {
  const pie = shapes.get('pie')!
  // In the input `t` holds `ir` and `r` holds `it`, hence the names here: [l, ir, it, b] becomes
  // [l, it, ir, b]. Where they stand otherwise, a swap would do harm, so the script stops.
  const [left, right, top, bottom] = pie.rect!
  if (right !== 'ir' || top !== 'it') throw new Error('the text rectangle of pie is another one: look at it')
  pie.rect = [left, top, right, bottom]

  // The area comes after the lines and would hide them.
  for (const name of ['chartPlus', 'chartStar', 'chartX']) {
    // Paths whose fill is `none` count 1 and go last. The sort is stable, so the others keep their
    // order.
    shapes.get(name)!.paths.sort((a, b) => Number(a.fill === 'none') - Number(b.fill === 'none'))
  }
}

const [source] = process.argv.slice(2)
if (!source) throw new Error('usage: tsx scripts/preset-shapes.ts <presetShapeDefinitions.xml>')
const { root } = parseXml(readFileSync(source, 'utf8'))
const shapes = new Map(childElements(root).map(shape => [shape.name.localName, readDefinition(shape)]))
mend(shapes)

const lines = [...shapes].map(([name, shape]) => `${JSON.stringify(name)}:${JSON.stringify(shape)}`)
const target = new URL('../src/presentation/render/geometry/preset-shapes.json', import.meta.url)
writeFileSync(target, `{\n${lines.join(',\n')}\n}\n`)
console.log(`${shapes.size} shapes`)
