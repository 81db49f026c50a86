import { isDark } from '../../shell/host'

/**
 * A diagram belongs to the page: sheets with an edge on the ground, in either theme. The renderer's plain theme
 * works out all that is not named here from the first three, some of it in a way that only newer browsers know: there
 * it would be black, words and bars alike.
 */
export function diagramColours() {
  const style = getComputedStyle(document.documentElement)
  const token = (name: string) => style.getPropertyValue(name).trim()
  const [sheet, sunk, ground] = ['--sheet', '--sunk', '--bg'].map(token)
  const [edge, text, quiet] = ['--edge', '--text', '--text-2'].map(token)
  const series = ['--reach-mark', '--ok-mark', '--wait-mark', '--bad-mark', '--text-3'].map(token)
  const numbered = (name: string, first: number, colours: unknown[]) =>
    Object.fromEntries(
      Array.from({ length: 12 }, (_, at) => [name + (first + at), colours[at % colours.length]]),
    )
  return {
    primaryColor: sheet,
    secondaryColor: sunk,
    tertiaryColor: ground,
    darkMode: isDark(),
    background: ground,
    fontFamily: token('--font-ui'),
    useGradient: false,
    dropShadow: 'none',
    primaryBorderColor: edge,
    secondaryBorderColor: edge,
    tertiaryBorderColor: edge,
    primaryTextColor: text,
    secondaryTextColor: text,
    tertiaryTextColor: text,
    nodeTextColor: text,
    titleColor: text,
    flowchartEdgeLabelColor: text,
    erEdgeLabelColor: text,
    lineColor: quiet,
    edgeLabelBackground: ground,
    rowOdd: sheet,
    rowEven: ground,
    noteBkgColor: token('--wait-soft'),
    noteBorderColor: token('--wait-mark'),
    noteTextColor: text,
    sectionBkgColor: sunk,
    doneTaskBkgColor: sunk,
    activeTaskBkgColor: token('--user'),
    critBkgColor: token('--bad-soft'),
    critTextColor: text,
    quadrant2Fill: sheet,
    quadrant3Fill: sheet,
    quadrant4Fill: sheet,
    ...numbered('pie', 1, series),
    pieOpacity: '1',
    pieStrokeColor: ground,
    pieOuterStrokeWidth: '0',
    pieSectionTextColor: token('--on-accent'),
    ...numbered('cScale', 0, [token('--user'), token('--ok-soft'), token('--wait-soft'), sunk]),
    ...numbered('cScaleLabel', 0, [text]),
  }
}
