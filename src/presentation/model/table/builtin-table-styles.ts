/*
 * Builds the XML of table styles that are known only by their id, and hands it out parsed. An id
 * is brought into one form and looked up in a cache; on a miss the families are searched for it,
 * each line of the matching description becomes one element, and the joined markup is parsed and
 * kept. The writers at the end each turn one cell of a line into markup and meet in colorXml,
 * which replaces C and D with scheme colours. The cache lives as long as the module, so a style is
 * built at most once.
 */
import { Namespaces } from '../package/namespaces'
import { parseXml } from '../package/xml-parser'
import type { XmlElement } from '../package/xml-tree'

/**
 * The styles that a deck may name without carrying them. A style without accent and its accent forms share
 * one description, in which C is the family's own colour or the accent, and D the next accent. Each line
 * holds a part, its text, its borders and its fill; what stands behind ~ is for the accent forms.
 */
const families: Record<string, Family> = {
  'No Style, No Grid': {
    plain: '2D5ABB26-0587-4C30-8999-92F81FD0307C',
    parts: `
      wholeTbl | tx1 | all: none | none`,
  },
  'Themed Style 1': {
    accents: [
      '3C2FFA5D-87B4-456A-9821-1D502468CF0F',
      '284E427A-3D55-4303-BF80-6455036E1DE7',
      '69C7853C-536D-4A76-A0AE-DD22124D55A5',
      '775DCB02-9BB8-47FD-8907-85C794F793BA',
      '35758FB7-9AC5-4552-8A53-C91805E547FA',
      '08FB837D-C827-4EFA-A057-4D05807E0F7C',
    ],
    parts: `
      tblBg    |          |                                                                     | fill 2 C
      wholeTbl | dk1      | all: line 1 C                                                       | none
      band1H   |          |                                                                     | C alpha 40
      band1V   |          | top bottom: line 1 C                                                | C alpha 40
      lastCol  | bold     | left: line 2 C; right top bottom insideH: line 1 C; insideV: none   |
      firstCol | bold     | left top bottom insideH: line 1 C; right: line 2 C; insideV: none   |
      lastRow  | bold     | left right: line 1 C; top bottom: line 2 C; insideH insideV: none   | none
      firstRow | bold lt1 | left right top: line 1 C; bottom: line 2 lt1; insideH insideV: none | C`,
  },
  'No Style, Table Grid': {
    plain: '5940675A-B579-460E-94D1-54222C63F5DA',
    parts: `
      wholeTbl | tx1 | all: 12700 tx1 | none`,
  },
  'Themed Style 2': {
    accents: [
      'D113A9D2-9D6B-4929-AA2D-F23B5EE8CBE7',
      '18603FDC-E32A-4AB5-989C-0864C3EAD2B8',
      '306799F8-075E-4A3A-A7F6-7FBC6576F1A4',
      'E269D01E-BC32-4049-B463-5C60D7B0CCD2',
      '327F97BB-C833-4FB7-BDE5-3F7075034690',
      '638B1855-1B75-4FBE-930C-398BA8C253C6',
    ],
    parts: `
      tblBg    |      |                                                | fill 3 C
      wholeTbl | lt1  | outer: line 1 C tint 50; insideH insideV: none | none
      band1H   |      |                                                | lt1 alpha 20
      band1V   |      |                                                | lt1 alpha 20
      lastCol  | bold | left: line 2 lt1                               |
      firstCol | bold | right: line 2 lt1                              |
      lastRow  | bold | top: line 2 lt1                                | none
      seCell   |      | left top: none                                 |
      swCell   |      | right top: none                                |
      firstRow | bold | bottom: line 3 lt1                             | none
      neCell   |      | bottom: none                                   |`,
  },
  'Light Style 1': {
    color: 'tx1',
    plain: '9D7B26C5-4107-4FEC-AEDC-1716B250A1EF',
    accents: [
      '3B4B98B0-60AC-42C2-AFA5-B58CD77FA1E5',
      '0E3FDE45-AF77-4B5C-9715-49D594BDF05E',
      'C083E6E3-FA7D-4D7B-A595-EF9225AFEA82',
      'D27102A9-8310-4765-A935-A1911B00CA55',
      '5FD0F851-EC5A-4D38-B0AD-8093EC10F338',
      '68D230F3-CF80-4859-8CE7-A43EE81993B5',
    ],
    parts: `
      wholeTbl | tx1  | left right insideH insideV: none; top bottom: 12700 C | none
      band1H   |      |                                                       | C alpha 20
      band1V   |      |                                                       | C alpha 20
      lastCol  | bold |                                                       |
      firstCol | bold |                                                       |
      lastRow  | bold | top: 12700 C                                          | none
      firstRow | bold | bottom: 12700 C                                       | none`,
  },
  'Light Style 2': {
    color: 'tx1',
    plain: '7E9639D4-E3E2-4D34-9284-5A2195B3D0D7',
    accents: [
      '69012ECD-51FC-41F1-AA8D-1B2483CD663E',
      '72833802-FEF1-4C79-8D5D-14CF1EAF98D9',
      'F2DE63D5-997A-4646-A377-4702673A728D',
      '17292A2E-F333-43FB-9621-5CBBE7FDCDCB',
      '5A111915-BE36-4E01-A7E5-04B1672EAD32',
      '912C8C85-51F0-491E-9774-3900AFEF0FD7',
    ],
    parts: `
      wholeTbl | tx1      | outer: line 1 C; insideH insideV: none | none
      band1H   |          | top bottom: line 1 C                   |
      band1V   |          | left right: line 1 C                   |
      band2V   |          | left right: line 1 C                   |
      lastCol  | bold     |                                        |
      firstCol | bold     |                                        |
      lastRow  | bold     | top: 50800 double C                    |
      firstRow | bold bg1 |                                        | fill 1 C`,
  },
  'Light Style 3': {
    color: 'tx1',
    plain: '616DA210-FB5B-4158-B5E0-FEB733F419BA',
    accents: [
      'BC89EF96-8CEA-46FF-86C4-4CE0E7609802',
      '5DA37D80-6434-44D0-A028-1B22A696006F',
      '8799B23B-EC83-4686-B30A-512413B5E67A',
      'ED083AE6-46FA-4A59-8FB0-9F97EB10719F',
      'BDBED569-4797-4DF1-A0F4-6AAB3CD982D8',
      'E8B1032C-EA38-4F05-BA0D-38AFFFC7BED3',
    ],
    parts: `
      wholeTbl | tx1  | all: 12700 C        | none
      band1H   |      |                     | C alpha 20
      band1V   |      |                     | C alpha 20
      lastCol  | bold |                     |
      firstCol | bold |                     |
      lastRow  | bold | top: 50800 double C | none
      firstRow | bold | bottom: 25400 C     | none`,
  },
  'Medium Style 1': {
    color: 'dk1',
    plain: '793D81CF-94F2-401A-BA57-92F5A7B2D0C5',
    accents: [
      'B301B821-A1FF-4177-AEE7-76D212191A09',
      '9DCAF9ED-07DC-4A11-8D7F-57B35C25682E',
      '1FECB4D8-DB02-4DC6-A0A2-4F2EBAE1DC90',
      '1E171933-4619-4E11-9A3F-F7608DF75F80',
      'FABFCF23-3B69-468F-B69F-88F6DE6A72F2',
      '10A1B5D5-9B99-4C35-A422-299274C87663',
    ],
    parts: `
      wholeTbl | dk1      | outer insideH: 12700 C; insideV: none | lt1
      band1H   |          |                                       | C tint 20
      band1V   |          |                                       | C tint 20
      lastCol  | bold     |                                       |
      firstCol | bold     |                                       |
      lastRow  | bold     | top: 50800 double C                   | lt1
      firstRow | bold lt1 |                                       | C`,
  },
  'Medium Style 2': {
    color: 'dk1',
    plain: '073A0DAA-6AF3-43AB-8588-CEC1D06C72B9',
    accents: [
      '5C22544A-7EE6-4342-B048-85BDC9FD1C3A',
      '21E4AEA4-8DFA-4A89-87EB-49C32662AFE0',
      'F5AB1C69-6EDB-4FF4-983F-18BD219EF322',
      '00A15C55-8517-42AA-B614-E9B94910E393',
      '7DF18680-E054-41AD-8BC1-D1AEF772440D',
      '93296810-A885-4BE3-A3E7-6D5BEEA58F35',
    ],
    parts: `
      wholeTbl | dk1      | all: 12700 lt1    | C tint 20
      band1H   |          |                   | C tint 40
      band1V   |          |                   | C tint 40
      lastCol  | bold lt1 |                   | C
      firstCol | bold lt1 |                   | C
      lastRow  | bold lt1 | top: 38100 lt1    | C
      firstRow | bold lt1 | bottom: 38100 lt1 | C`,
  },
  'Medium Style 3': {
    color: 'dk1',
    plain: '8EC20E35-A176-4012-BC5E-935CFFF8708E',
    accents: [
      '6E25E649-3F16-4E02-A733-19D2CDBF48F0',
      '85BE263C-DBD7-4A20-BB59-AAB30ACAA65A',
      'EB344D84-9AFB-497E-A393-DC336BA19D2E',
      'EB9631B5-78F2-41C9-869B-9F39066F8104',
      '74C1A8A3-306A-4EB7-A6B1-4F7E0EB9C5D6',
      '2A488322-F2BA-4B5B-9748-0D474271808F',
    ],
    parts: `
      wholeTbl | dk1      | left right insideH insideV: none; top bottom: 25400 dk1 | lt1
      band1H   |          |                                                         | dk1 tint 20
      band1V   |          |                                                         | dk1 tint 20
      lastCol  | bold lt1 |                                                         | C
      firstCol | bold lt1 |                                                         | C
      lastRow  | bold     | top: 50800 double dk1                                   | lt1
      seCell   | bold dk1 |                                                         |
      swCell   | bold dk1 |                                                         |
      firstRow | bold lt1 | bottom: 25400 dk1                                       | C`,
  },
  'Medium Style 4': {
    color: 'dk1',
    plain: 'D7AC3CCA-C797-4891-BE02-D94E43425B78',
    accents: [
      '69CF1AB2-1976-4502-BF36-3FF5EA218861',
      '8A107856-5554-42FB-B03E-39F5DBC370BA',
      '0505E3EF-67EA-436B-97B2-0124C06EBD24',
      'C4B1156A-380E-4F78-BDF5-A606A8083BF9',
      '22838BEF-8BB2-4498-84A7-C5851F593DF1',
      '16D9F66E-5EB9-4882-86FB-DCBF35E3C3E4',
    ],
    parts: `
      wholeTbl | dk1  | all: 12700 C | C tint 20
      band1H   |      |              | C tint 40
      band1V   |      |              | C tint 40
      lastCol  | bold |              |
      firstCol | bold |              |
      lastRow  | bold | top: 25400 C | C tint 20
      firstRow | bold |              | C tint 20`,
  },
  'Dark Style 1': {
    color: 'dk1',
    plain: 'E8034E78-7F5D-4C2E-B375-FC64B27BC917',
    accents: [
      '125E5076-3810-47DD-B79F-674D7AD40C01',
      '37CE84F3-28C3-443E-9E96-99CF82512B78',
      'D03447BB-5D67-496B-8E87-E561075AD55C',
      'E929F9F4-4A8F-4326-A1B4-22849713DDAB',
      '8FD4443E-F989-4FC4-A0C8-D5A2AF1F390B',
      'AF606853-7671-496A-8E4F-DF71F8EC918B',
    ],
    parts: `
      wholeTbl | lt1  | all: none         | dk1 tint 20 ~ C
      band1H   |      |                   | dk1 tint 40 ~ C shade 60
      band1V   |      |                   | dk1 tint 40 ~ C shade 60
      lastCol  | bold | left: 25400 lt1   | dk1 tint 60 ~ C shade 60
      firstCol | bold | right: 25400 lt1  | dk1 tint 60 ~ C shade 60
      lastRow  | bold | top: 25400 lt1    | dk1 tint 60 ~ C shade 40
      seCell   |      | left: none        |
      swCell   |      | right: none       |
      firstRow | bold | bottom: 25400 lt1 | dk1
      neCell   |      | left: none        |
      nwCell   |      | right: none       |`,
  },
  'Dark Style 2': {
    color: 'dk1',
    plain: '5202B0CA-FC54-4496-8BCA-5EF66A818D29',
    accents: [
      '0660B408-B3CF-4A94-85FC-2B1E0A45F4A2',
      '91EBBBCC-DAD2-459C-BE2E-F6DE35CF9A28',
      '46F890A9-2807-4EBB-B81D-B2AA78EC7F39',
    ],
    parts: `
      wholeTbl | dk1      | all: none             | C tint 20
      band1H   |          |                       | C tint 40
      band1V   |          |                       | C tint 40
      lastCol  | bold     |                       |
      firstCol | bold     |                       |
      lastRow  | bold     | top: 50800 double dk1 | C tint 20
      firstRow | bold lt1 |                       | dk1 ~ D`,
  },
}

/**
 * One description with the ids that share it. The ids are in upper case and without braces, which
 * the search relies on.
 */
interface Family {
  /** The colour of the style without accent. */
  color?: string
  /**
   * Absent where a family has accent forms only. A family with this id whose parts use C must give
   * a colour too, or C would become an empty name.
   */
  plain?: string
  /**
   * The order matters: the position of an id decides which accents the style gets.
   */
  accents?: string[]
  /**
   * One line for each part, with cells between | signs. The elements come out in the order of the
   * lines, which is the order that the file format wants: tblBg, wholeTbl, bands, columns, last
   * row and its corners, first row and its corners.
   */
  parts: string
}

/**
 * Keyed by the normalised id. Only styles that were found are kept, so an unknown id is searched
 * for again at each call.
 */
const cache = new Map<string, XmlElement>()

/** The style of that id, braces included, or null. Shared: callers only read it. */
export function getBuiltinTableStyle(id: string): XmlElement | null {
  // The ids in the table are in upper case, so an id written in lower case is found as well. One
  // without braces is not.
  const key = id.trim().toUpperCase()
  const known = cache.get(key)
  if (known) return known
  const markup = buildBuiltinTableStyleXml(key)
  if (!markup) return null
  // Callers all get this same object, so a change made by one would show up in each later use of
  // the style.
  const style = parseXml(markup).root
  cache.set(key, style)
  return style
}

function buildBuiltinTableStyleXml(key: string): string | null {
  for (const [name, { color = '', plain, accents = [], parts }] of Object.entries(families)) {
    // Gives -1 for the form without accent, and the code below tells the two forms apart by that.
    const accent = accents.findIndex(id => key === `{${id}}`)
    // Where a family has no plain id, the comparison is with "{undefined}". The key is in upper
    // case and can't equal that, so such a family is simply passed over.
    if (accent < 0 && key !== `{${plain}}`) continue
    // the accent forms of the last family take their colours in pairs
    const step = accents.length === 3 ? 2 : 1
    // With six accents the step is 1 and positions 0 to 5 give accent1 to accent6. With three the
    // step is 2 and positions 0, 1 and 2 give accent1, accent3 and accent5.
    const first = accent < 0 ? color : `accent${accent * step + 1}`
    // In a family of three, D is accent2, accent4 or accent6. In a family of six, the last form
    // would get accent7, which no theme has, and without accent D means nothing. So D belongs only
    // behind a ~ in a family with three accents.
    const colors: Record<string, string> = { C: first, D: `accent${accent * step + 2}` }
    // Trimming drops the line break after the opening quote, which would otherwise count as a part
    // without a name. The indent of the other lines goes when partXml trims the cells.
    const markup = parts
      .trim()
      .split('\n')
      .map(line => partXml(line, accent >= 0, colors))
    // Nothing is escaped here. The key equals an id of the table at this point, and the names and
    // descriptions are constants, so new ones must do without &, quotes and angle brackets.
    return `<a:tblStyle xmlns:a="${Namespaces.dml}" styleId="${key}" styleName="${name}">${markup.join('')}</a:tblStyle>`
  }
  return null
}

/**
 * Turns a line such as "lastRow | bold lt1 | top: 38100 lt1 | C" into the element of that part.
 * The text style has to come before the cell style, and the borders before the fill, as the schema
 * fixes their order.
 */
function partXml(line: string, accented: boolean, colors: Record<string, string>): string {
  const [part, text = '', borders = '', fills = ''] = line.split('|').map(cell => cell.trim())
  // "dk1 tint 20 ~ C" gives the first fill to the form without accent and C to the others. Without
  // a ~ both forms take the same fill. The separator includes its spaces.
  const [plainFill = '', accentFill = plainFill] = fills.split(' ~ ')
  const fill = fillXml(accented ? accentFill : plainFill, colors)
  // The background of the table has no cells, so only the fill is used and any text or borders on
  // such a line would be lost.
  if (part === 'tblBg') return `<a:tblBg>${fill}</a:tblBg>`
  const style = `<a:tcStyle><a:tcBdr>${bordersXml(borders, colors)}</a:tcBdr>${fill}</a:tcStyle>`
  return `<a:${part}>${textXml(text, colors)}${style}</a:${part}>`
}

/**
 * "bold lt1" gives bold text in lt1, "bold" alone sets no colour, and "tx1" sets only the colour.
 * An empty cell writes no text style at all.
 */
function textXml(text: string, colors: Record<string, string>): string {
  if (!text) return ''
  const color = text.replace(/^bold ?/, '')
  // If the replacement took nothing away, the word "bold" wasn't there.
  const bold = color === text ? '' : ' b="on"'
  // The colour must follow a font reference in the schema's order. Without a colour, `inner` is
  // the empty string and adds nothing to the markup.
  const inner = color && `<a:fontRef idx="minor"/>${colorXml(color, colors)}`
  return `<a:tcTxStyle${bold}>${inner}</a:tcTxStyle>`
}

/**
 * The four sides that "outer" stands for; "all" adds the two inside ones.
 */
const outer = 'left right top bottom'

function bordersXml(borders: string, colors: Record<string, string>): string {
  let markup = ''
  // Splitting an empty string gives one empty group, which would come out as an element without a
  // name; hence the empty list.
  for (const group of borders ? borders.split('; ') : []) {
    const [names = '', line = ''] = group.split(': ')
    // The order of the replacements counts: "all" first becomes "outer insideH insideV", and then
    // "outer" its four sides, six in all. The other way round, "outer" would remain as the name of
    // an element.
    const sides = names.replace('all', 'outer insideH insideV').replace('outer', outer).split(' ')
    for (const side of sides) markup += `<a:${side}>${lineXml(line, colors)}</a:${side}>`
  }
  return markup
}

function lineXml(line: string, colors: Record<string, string>): string {
  if (line === 'none') return '<a:ln><a:noFill/></a:ln>'
  const [, theme, color = ''] = /^line (\d) (.+)/.exec(line) ?? []
  if (theme) return `<a:lnRef idx="${theme}">${colorXml(color, colors)}</a:lnRef>`
  // "50800 double C" splits into the width 50800, the mark for a double line and the colour C.
  // Widths are in EMU, 12700 to the point, so this one is 4 points wide.
  const [, width, double, own = ''] = /^(\d+) (double )?(.+)/.exec(line) ?? []
  const solid = `<a:solidFill>${colorXml(own, colors)}</a:solidFill>`
  return `<a:ln w="${width}" cmpd="${double ? 'dbl' : 'sng'}">${solid}</a:ln>`
}

function fillXml(fill: string, colors: Record<string, string>): string {
  // An empty cell says nothing of the fill and writes nothing, while "none" states outright that
  // there is no fill. The two are not interchangeable in the descriptions.
  if (!fill) return ''
  if (fill === 'none') return '<a:fill><a:noFill/></a:fill>'
  // "fill 3 C" points to the third fill of the theme, to be coloured with C.
  const [, theme, color = ''] = /^fill (\d) (.+)/.exec(fill) ?? []
  if (theme) return `<a:fillRef idx="${theme}">${colorXml(color, colors)}</a:fillRef>`
  // Whatever fits none of the forms above is taken for a colour, as in "C tint 20", so a misspelt
  // word would end up as a colour name.
  return `<a:fill><a:solidFill>${colorXml(fill, colors)}</a:solidFill></a:fill>`
}

/** "lt1", or "C tint 20" with the change in per cent. */
function colorXml(text: string, colors: Record<string, string>): string {
  // Takes one change at most, and further words are ignored. The file counts in thousandths of a
  // per cent, so the three zeros turn "C alpha 40" into an alpha of 40000; the number has to be
  // whole.
  const [name = '', change, percent] = text.split(' ')
  const inner = change ? `<a:${change} val="${percent}000"/>` : ''
  // Only C and D are replaced. Other names, such as lt1 or tx1, pass through as scheme colours.
  return `<a:schemeClr val="${colors[name] ?? name}">${inner}</a:schemeClr>`
}
