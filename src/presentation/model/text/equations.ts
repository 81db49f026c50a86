import { Namespaces } from '../package/namespaces'
import {
  childElements,
  dmlName,
  elementText,
  findChild,
  findDmlChild,
  getAttr,
  makeAttr,
  makeElement,
  qname,
  type XmlElement,
  type XmlNode,
} from '../package/xml-tree'

const mathName = (localName: string) => qname('m', localName, Namespaces.math)

/** A copy in which each equation is text. The renderer knows no other. */
export function withWrittenEquations(element: XmlElement): XmlElement {
  const children = element.children.flatMap((node): XmlNode[] => {
    if (node.kind !== 'element') return [node]
    const isEquation = node.name.localName === 'm' && node.name.namespaceURI === Namespaces.a14
    return isEquation ? writtenInLine(node) : [withWrittenEquations(node)]
  })
  return { ...element, children }
}

/** What stands above or below the line, in percent of the font's size. */
const shifts: Partial<Record<string, number>> = { sup: 30, deg: 30, sub: -25, lim: -25 }

/** The runs of an equation. A fraction gets a slash, and brackets show how far it or a root reaches. */
function writtenInLine(element: XmlElement, shift = 0, isAligned = false): XmlElement[] {
  const { localName: kind } = element.name
  const properties = findChild(element, mathName(`${kind}Pr`))
  const given = (name: string, usual: string) => {
    const setting = findChild(properties, mathName(name))
    return setting ? (getAttr(setting, mathName('val')) ?? '') : usual
  }
  const look = findDmlChild(kind === 'r' ? element : findChild(properties, mathName('ctrlPr')), 'rPr')
  const write = (text: string) => [makeRun(text, look, shift)]
  if (kind === 'r') {
    const text = plainLetters(elementText(findChild(element, mathName('t'))))
    return write(isAligned ? text.replaceAll('&', '') : text) // the lines of an array are aligned at these
  }

  const parts = childElements(element).filter(part => part !== properties)
  const areAligned = kind === 'eqArr' || (kind === 'e' && isAligned)
  const written = parts.map(part => writtenInLine(part, shifts[part.name.localName] ?? shift, areAligned))
  const [first = [], second = []] = written
  const joined = (between: XmlElement[]) =>
    written.flatMap((part, index) => (index ? [...between, ...part] : part))
  const asOne = (runs: XmlElement[]) =>
    /^(\p{L}|[\d.]*)$/u.test(runs.map(elementText).join('')) ? runs : [...write('('), ...runs, ...write(')')]

  switch (kind) {
    case 'f':
      return [...asOne(first), ...write(given('type', 'bar') === 'noBar' ? '; ' : '/'), ...asOne(second)]
    case 'rad':
      return [...first, ...write('√'), ...asOne(second)]
    case 'nary':
      return [...write(given('chr', '∫')), ...first, ...second, ...write(' '), ...written.slice(2).flat()]
    case 'd':
      return [
        ...write(given('begChr', '(')),
        ...joined(write(given('sepChr', '|'))),
        ...write(given('endChr', ')')),
      ]
    case 'acc':
      return [...first, ...write(given('chr', '\u0302'))]
    case 'm':
    case 'eqArr':
      return joined(write('; '))
    case 'mr':
    case 'func':
      return joined(write(' '))
    default:
      return written.flat()
  }
}

/** PowerPoint writes slanted letters as signs of their own, which few fonts have. */
const plainLetters = (text: string) =>
  text.replace(/[\u{1D400}-\u{1D7FF}]/gu, letter => letter.normalize('NFKC'))

function makeRun(text: string, look: XmlElement | null, shift: number): XmlElement {
  const attrs = [...(look?.attrs ?? []), ...(shift ? [makeAttr('baseline', `${shift * 1000}`)] : [])]
  const format = makeElement(dmlName('rPr'), { ...look, attrs })
  const content = makeElement(dmlName('t'), { children: [{ kind: 'text', data: text }] })
  return makeElement(dmlName('r'), { children: [format, content] })
}
