import type { ClickAction } from '../deck/click-actions'
import type { CellHandle, PresentationHandle, ShapeHandle } from '../deck/handles'
import type { Bullet, TextSpacing } from './paragraph-format'
import type { RunEntry, RunFormat } from './run-format'

/** What holds paragraphs. */
export type TextHolder = ShapeHandle | CellHandle

export type TextAnchor = 'top' | 'center' | 'bottom'
export type AutoFit = 'none' | 'shape' | 'normal'
export type VerticalText = 'vert' | 'vert270' | 'wordArtVert' | 'eaVert' | 'mongolianVert' | 'wordArtVertRtl'

/** EMU; null where the file says nothing. */
export interface TextInsets {
  left: number | null
  top: number | null
  right: number | null
  bottom: number | null
}

export interface TextColumns {
  count: number
  gapEmu?: number
}

export interface AutoFitParams {
  fontScale: number
  lnSpcReduction: number
}

export interface ParagraphIndents {
  leftEmu: number | null
  rightEmu: number | null
  firstLineEmu: number | null
}

export interface BulletFormat {
  color: string | null
  sizePct: number | null
  sizePts: number | null
  font: string | null
}

const later = (): never => {
  throw new Error('not written yet')
}

export const getParagraphCount = (shape: ShapeHandle): number => later()
export const getParagraphRuns = (holder: TextHolder, index: number): RunEntry[] => later()
/** As the file writes it: "l", "ctr"… */
export const getParagraphAlignment = (holder: TextHolder, index: number): string | null => later()
export const getParagraphLevel = (holder: TextHolder, index: number): number => later()
export const getParagraphIndents = (holder: TextHolder, index: number): ParagraphIndents => later()
export const getParagraphSpacing = (
  holder: TextHolder,
  index: number,
): { before: TextSpacing | null; after: TextSpacing | null } => later()
export const hasPictureBullet = (holder: TextHolder, index: number): boolean => later()
export const getPictureBulletBytes = (holder: TextHolder, index: number): Uint8Array | null => later()
export const getBulletStyle = (holder: TextHolder, index: number): Bullet | null => later()
export const getBulletFormat = (
  presentation: PresentationHandle,
  holder: TextHolder,
  index: number,
): BulletFormat => later()
export const getRunLanguages = (holder: TextHolder, index: number): (string | null)[] => later()
export const getRunFormat = (shape: ShapeHandle, index: number, run: number): RunFormat | null => later()
export const getRunTooltip = (holder: TextHolder, index: number, run: number): string | null => later()
export const getRunHyperlink = (shape: ShapeHandle, index: number, run: number): string | null => later()
export const getRunClickAction = (shape: ShapeHandle, index: number, run: number): ClickAction | null =>
  later()
export const getShapeTooltip = (shape: ShapeHandle): string | null => later()
export const getAutofit = (shape: ShapeHandle): AutoFit | null => later()
export const getAutofitParams = (shape: ShapeHandle): AutoFitParams | null => later()
export const getTextAnchor = (shape: ShapeHandle): TextAnchor | null => later()
/** Degrees. */
export const getTextRotation = (shape: ShapeHandle): number | null => later()
export const getTextVert = (shape: ShapeHandle): VerticalText | null => later()
export const getTextInsets = (shape: ShapeHandle): TextInsets | null => later()
export const getTextColumns = (shape: ShapeHandle): TextColumns | null => later()
