/** A stretch of one line, with the classes of the highlighter's spans around it, outermost first. */
export interface Piece {
  text: string
  classes: string[]
}

export const mostLines = 5_000
/** A longer text takes the highlighter too long. */
const longestHighlighted = 100_000

const languages: Record<string, string> = {
  js: 'javascript',
  ts: 'typescript',
  py: 'python',
  sh: 'bash',
  h: 'cpp',
  yml: 'yaml',
  kt: 'kotlin',
  md: 'markdown',
  html: 'xml',
  svg: 'xml',
  vue: 'xml',
  ipynb: 'json',
}

/** As much of a text as the source view shows, with LF between its lines. */
export function shownSource(content: string): { text: string; cut: boolean } {
  const lines = content.split(/\r?\n/)
  // What follows the last line break is a line only if it holds something.
  const cut = lines.length > mostLines + (lines.at(-1) ? 0 : 1)
  return { text: lines.slice(0, mostLines).join('\n'), cut }
}

/** What to ask the highlighter for. Empty where it needn't even be fetched. */
export function languageOf(name: string, text: string): string {
  const ending = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  if (text.length >= longestHighlighted || /^(txt|log|csv)$/.test(ending)) return ''
  return Object.hasOwn(languages, ending) ? languages[ending]! : ending
}

export function plainLines(text: string): Piece[][] {
  return text.split('\n').map(line => (line ? [{ text: line, classes: [] }] : []))
}

const entities: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#x27': "'" }

/** Cuts the highlighter's markup into lines that stand alone: a span over several of them is in each. */
export function highlightedLines(markup: string): Piece[][] {
  let line: Piece[] = []
  const lines = [line]
  let classes: string[] = []
  for (const [token, opened] of markup.matchAll(/<span class="([^"]*)">|<\/span>|\n|[^<\n]+/g)) {
    if (opened !== undefined) classes = [...classes, opened]
    else if (token === '</span>') classes = classes.slice(0, -1)
    else if (token === '\n') {
      line = []
      lines.push(line)
    } else line.push({ text: token.replace(/&(#?\w+);/g, (all, name) => entities[name] ?? all), classes })
  }
  return lines
}
