/** Part of the font size (1 = single) or points. */
export interface TextSpacing {
  kind: 'pct' | 'pts'
  value: number
}

export type TextAlign = 'left' | 'center' | 'right' | 'justify' | 'distribute'

/** "bullet" is the usual dot. Every numbered one has `autoNum`, the scheme; `startAt` is absent for 1. */
export type Bullet = 'none' | 'bullet' | { char: string } | { autoNum: string; startAt?: number }

export interface BulletDetail {
  color: string | null
  colorFollowText: boolean
  /** Part of the text's size. */
  sizePct: number | null
  sizePts: number | null
  sizeFollowText: boolean
  font: string | null
  fontFollowText: boolean
}

export interface TabStop {
  positionEmu: number
  alignment: 'left' | 'center' | 'right' | 'decimal'
}

export interface ParagraphProperties {
  align: TextAlign | null
  level: number
  /** Lengths in EMU. */
  marL: number | null
  marR: number | null
  indent: number | null
  lineSpacing: TextSpacing | null
  /** Per cent means that part of the paragraph's largest font size. */
  spaceBefore: TextSpacing | null
  spaceAfter: TextSpacing | null
  rtl: boolean | null
  bullet: Bullet | null
  bulletDetail: BulletDetail
  tabStops?: TabStop[]
  defaultTabSizeEmu?: number
  asianLineBreak?: boolean
  latinLineBreak?: boolean
  hangingPunctuation?: boolean
  fontAlignment?: 'auto' | 'top' | 'center' | 'base' | 'bottom'
}
