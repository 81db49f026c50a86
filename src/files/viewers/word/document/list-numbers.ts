/*
 * Works out the number of each list paragraph and writes it into the document as a run of text.
 * `readLists` comes first: it gathers styles and list definitions and gives a lookup that reads a
 * list when it is first asked for. `numberParagraphs` then goes through the paragraphs in document
 * order, finds the list and level of each, counts on and inserts the run and the indents. The
 * counts last for one call, so each part that is passed in begins anew.
 */
import { replaceSymbols } from '../../../../presentation/render/text/symbols'
import { formatNumber } from './number-formats'
import { attributeOf, childOf, switchIn, valueIn, wordElement, wordText } from './xml'

interface List {
  /** Lists of one kind count on together. */
  kind: string
  /**
   * Indexed by level, from 0. A level without a definition is `undefined`.
   */
  levels: Level[]
  /** Where this list begins anew, by level. */
  starts: Map<number, number>
}

interface Level {
  start: number
  format?: string
  pattern?: string
  text: string
  /** Only digits, whatever the formats of the levels that the text names. */
  isLegal: boolean
  /**
   * A paragraph of a level below this number sets the count back. The usual value is the level's
   * own index, so any higher level does; with 0 none does.
   */
  restart: number
  suffix?: string
  /**
   * The paragraph style tied to this level, by which `placeOf` finds the level of a paragraph that
   * names only the style.
   */
  style?: string
  properties?: Element
  look?: Element
}

interface Style {
  basedOn?: string
  list?: string
  level?: string
  /**
   * Whether the style sets indents itself; those then win over the level's.
   */
  isIndented: boolean
}

export interface Lists {
  listOf(id?: string): List | undefined
  styles: Map<string, Style>
  usualStyle?: string
}

/**
 * Either document may be absent: the maps then stay empty, and without `numbering` no list is
 * found.
 */
export function readLists(numbering: Document | undefined, styleSheet: Document | undefined): Lists {
  const styles = new Map<string, Style>()
  let usualStyle: string | undefined
  for (const style of styleSheet?.querySelectorAll('style') ?? []) {
    const id = attributeOf(style, 'styleId') ?? ''
    const properties = childOf(style, 'pPr')
    const numbered = childOf(properties, 'numPr')
    styles.set(id, {
      basedOn: valueIn(style, 'basedOn'),
      list: valueIn(numbered, 'numId'),
      level: valueIn(numbered, 'ilvl'),
      isIndented: Boolean(childOf(properties, 'ind')),
    })
    if (attributeOf(style, 'type') === 'paragraph' && isOn(attributeOf(style, 'default'))) usualStyle = id
  }

  const definitions = new Map<string, Element>()
  for (const kind of numbering?.querySelectorAll('abstractNum') ?? []) {
    definitions.set(attributeOf(kind, 'abstractNumId') ?? '', kind)
  }
  const entries = new Map<string, Element>()
  for (const list of numbering?.querySelectorAll('num') ?? [])
    entries.set(attributeOf(list, 'numId') ?? '', list)

  /** A definition may point to a style, and that to the list which has the levels. */
  const kindOf = (list: Element | undefined, steps = 9): string => {
    const kind = valueIn(list, 'abstractNumId') ?? ''
    const link = valueIn(definitions.get(kind), 'numStyleLink')
    // `steps` ends a circle of links: after nine of them the kind reached last is taken.
    const linked = link && steps ? entries.get(styles.get(link)?.list ?? '') : undefined
    return linked ? kindOf(linked, steps - 1) : kind
  }

  const levels = new Map<string, Level[]>()
  const read = (list: Element): List => {
    const kind = kindOf(list)
    // Lists of one kind share these levels, so they are read once and copied below before a list
    // changes any.
    if (!levels.has(kind)) levels.set(kind, levelsOf(definitions.get(kind)))
    const own = Array.from(list.children).filter(child => child.localName === 'lvlOverride')
    // An override without `startOverride` adds no entry, and the start of the level itself holds.
    const starts = own.flatMap((override): [number, number][] => {
      const start = valueIn(override, 'startOverride')
      return start === undefined ? [] : [[numberIn(override, 'ilvl'), Number(start)]]
    })
    // Spreading turns gaps into `undefined`, which `map` visits when counting. `Object.assign`
    // then replaces just the levels that an override defines; one that only sets a start replaces
    // none.
    return {
      kind,
      levels: Object.assign([...levels.get(kind)!], ...own.map(levelsOf)),
      starts: new Map(starts),
    }
  }

  const lists = new Map<string, List>()
  const listOf = (id = '') => {
    const entry = entries.get(id)
    if (entry && !lists.has(id)) lists.set(id, read(entry))
    return lists.get(id)
  }
  return { listOf, styles, usualStyle }
}

/**
 * Takes a definition or an override, since both hold `lvl` elements.
 */
function levelsOf(definition: Element | undefined): Level[] {
  const levels: Level[] = []
  for (const level of definition?.children ?? []) {
    if (level.localName !== 'lvl') continue
    const at = numberIn(level, 'ilvl')
    // Put this way round, the test also turns away an index that is no number.
    if (!(at < 9)) continue
    // The format may stand deeper than a child, as within `AlternateContent`.
    const format = childOf(level, 'numFmt') ?? level.querySelector('numFmt')
    levels[at] = {
      start: Number(valueIn(level, 'start') ?? 0),
      format: attributeOf(format, 'val'),
      pattern: attributeOf(format, 'format'),
      text: valueIn(level, 'lvlText') ?? '',
      isLegal: switchIn(level, 'isLgl') ?? false,
      restart: Number(valueIn(level, 'lvlRestart') ?? at),
      suffix: valueIn(level, 'suff'),
      style: valueIn(level, 'pStyle'),
      properties: childOf(level, 'pPr'),
      look: childOf(level, 'rPr'),
    }
  }
  return levels
}

const numberIn = (element: Element, name: string) => Number(attributeOf(element, name) ?? 0)
/**
 * An attribute that is absent is off; one that is there is on unless it says otherwise.
 */
const isOn = (value?: string) => value !== undefined && !/^(0|false|off)$/.test(value)

/**
 * Writes the numbers of lists into their paragraphs, as Word counts them. The renderer leaves that to the browser,
 * which knows neither all formats nor all rules, and to which a paragraph on two pages is two.
 */
export function numberParagraphs(part: Document, { listOf, styles, usualStyle }: Lists): void {
  // Counts belong to the kind, so that its lists count on together; `begun` belongs to a single
  // list and level.
  const counts = new Map<string, (number | undefined)[]>()
  const begun = new Set<string>()

  for (const paragraph of part.querySelectorAll('p')) {
    const place = placeOf(childOf(paragraph, 'pPr'))
    const list = listOf(place?.list)
    const level = list?.levels[place!.level]
    // Passed over before counting, so an unseen paragraph uses up no number.
    if (!list || !level || isUnseen(paragraph)) continue

    const own = `${place!.list} ${place!.level}`
    // A list's own start holds for its first paragraph on this level only. Later ones count on, or
    // they would all get the same number.
    const start = begun.has(own) ? undefined : list.starts.get(place!.level)
    begun.add(own)
    const before = counts.get(list.kind) ?? []
    const startOf = (at: number) => list.starts.get(at) ?? list.levels[at]?.start ?? 0
    // Deeper levels are set back or kept, higher ones kept or begun, and the paragraph's own goes
    // up by one. With starts of 1 and counts 2 and 3, a paragraph on level 0 makes them 3 and
    // `undefined`; one on level 1 after it makes them 3 and 1, which `%1.%2` shows as `3.1`.
    const count = list.levels.map((other, at) => {
      if (at > place!.level) return place!.level < (other?.restart ?? at) ? undefined : before[at]
      if (at < place!.level) return before[at] ?? startOf(at)
      return start ?? (before[at] === undefined ? startOf(at) : before[at] + 1)
    })
    counts.set(list.kind, count)

    // `%1` names level 0. A level that has no count leaves nothing in its place.
    const text = level.text.replace(/%(\d)/g, (_, digit) => {
      const at = Number(digit) - 1
      const { format, pattern } = list.levels[at] ?? {}
      return count[at] === undefined
        ? ''
        : formatNumber(count[at], level.isLegal ? 'decimal' : format, pattern)
    })
    if (!childOf(paragraph, 'pPr')) paragraph.prepend(wordElement(part, 'pPr'))
    const properties = childOf(paragraph, 'pPr')!
    // The run follows `pPr`, which has to stay first in its paragraph. A level with an empty text
    // still counts and indents.
    if (text) properties.after(numberRun(properties, level, text.slice(0, 255)))
    if (!place!.isIndented) indent(properties, level)
  }

  /** What a paragraph doesn't say itself its style does, or one that this is based on. */
  function placeOf(properties: Element | undefined) {
    const numbered = childOf(properties, 'numPr')
    let list = valueIn(numbered, 'numId')
    let level = valueIn(numbered, 'ilvl')
    let isIndented = false
    // A `numId` of `0`, by which Word takes a paragraph out of its style's list, is a text and so
    // counts as given: the styles aren't asked.
    if (!list) {
      let id = valueIn(properties, 'pStyle') ?? usualStyle
      // The limit ends a circle of styles based on each other.
      for (let steps = 0; id !== undefined && steps < 20 && !list; steps++) {
        const style = styles.get(id)
        isIndented ||= style?.isIndented ?? false
        list = style?.list
        const linked = listOf(list)?.levels.findIndex(other => other?.style === id) ?? -1
        // What is nearer wins: the paragraph's own level, then that of the first style which has
        // one. Within a style, the level tied to it goes before its `ilvl`.
        level ??= linked >= 0 ? String(linked) : style?.level
        id = style?.basedOn
      }
    }
    return list ? { list, level: Number(level ?? 0), isIndented } : undefined
  }
}

/** Word gives no number to a hidden paragraph, nor to one in a cell that is a part of the cell above. */
function isUnseen(paragraph: Element): boolean {
  // These are the properties of the paragraph's mark, not of its text.
  if (switchIn(childOf(childOf(paragraph, 'pPr'), 'rPr'), 'vanish')) return true
  // A cell's properties come first. To look on would be to look through the whole text, for each paragraph.
  const properties = paragraph.parentElement?.firstElementChild
  const merged = properties?.localName === 'tcPr' ? childOf(properties, 'vMerge') : undefined
  // `vMerge` without a value continues the cell above; only `restart` begins a new one.
  return Boolean(merged) && attributeOf(merged, 'val') !== 'restart'
}

/** A number looks like the end of its paragraph, unless its level says otherwise. */
function numberRun(properties: Element, level: Level, text: string): Element {
  const part = properties.ownerDocument
  const font = attributeOf(childOf(level.look, 'rFonts'), 'ascii')
  const seen = replaceSymbols(text, font, '•')
  // The level's settings come after the paragraph's, so where both name the same one the level's
  // stands last.
  const look = [childOf(properties, 'rPr'), level.look].flatMap(from =>
    Array.from(from?.children ?? []).filter(({ localName }) => numberLook.has(localName)),
  )
  // Cloned, as appending would move the nodes out of the paragraph and out of the level, which
  // later paragraphs need too.
  const number = wordElement(part, 'r', wordElement(part, 'rPr', ...look.map(item => item.cloneNode(true))))
  number.append(wordText(part, seen))
  // A level that names no suffix gets a tab.
  if (level.suffix === 'space') number.append(wordText(part, ' '))
  else if (level.suffix !== 'nothing') number.append(wordElement(part, 'tab'))
  return number
}

const numberLook = new Set(['b', 'i', 'color', 'sz', 'caps', 'smallCaps', 'vanish'])

/** The level's indents, but for those that the paragraph has itself. */
function indent(properties: Element, level: Level): void {
  const from = childOf(level.properties, 'ind')
  if (!from) return
  const own = childOf(properties, 'ind')
  // A copy, because the level's element serves all its paragraphs.
  const merged = from.cloneNode() as Element
  const has = (pattern: RegExp) =>
    Array.from(own?.attributes ?? []).some(({ localName }) => pattern.test(localName))
  // Each group is one setting under several names. If the level has `left` 720 and `hanging` 360
  // and the paragraph has `firstLine` 0, `hanging` must go: the result is `left` 720 with
  // `firstLine` 0, not both kinds of first line at once.
  for (const group of [/^(left|start)/, /^(right|end)/, /^(firstLine|hanging)/]) {
    if (!has(group)) continue
    for (const attribute of Array.from(merged.attributes)) {
      if (group.test(attribute.localName)) merged.removeAttributeNode(attribute)
    }
  }
  for (const attribute of own?.attributes ?? []) {
    merged.setAttributeNS(attribute.namespaceURI, attribute.name, attribute.value)
  }
  // The merged element holds these values now, and a second `ind` would compete with it.
  own?.remove()
  properties.append(merged)
}
