import type { PresentationHandle, ShapeHandle } from '../deck/handles'
import type { ParagraphProperties } from './paragraph-format'
import type { RunFormat } from './run-format'
import type {
  AutoFit,
  AutoFitParams,
  TextAnchor,
  TextColumns,
  TextHolder,
  TextInsets,
  VerticalText,
} from './text-bodies'

/** A run, field or break by its place among its own kind; null is the paragraph's end. */
export type RunSelector = number | { fieldIndex: number } | { breakIndex: number } | null

export interface BodyProperties {
  anchor: TextAnchor | null
  anchorCentered: boolean | null
  autoFit: AutoFit | null
  autoFitParams: AutoFitParams | null
  columns: TextColumns | null
  wrap: 'square' | 'none' | null
  vert: VerticalText | null
  margins: TextInsets
}

export function getRunFormatEffective(
  presentation: PresentationHandle,
  shape: ShapeHandle,
  paragraphIndex: number,
  selector: RunSelector,
): RunFormat {
  throw new Error('not written yet')
}

export function getParagraphPropertiesEffective(
  presentation: PresentationHandle,
  holder: TextHolder,
  paragraphIndex: number,
): ParagraphProperties {
  throw new Error('not written yet')
}

export function getBodyPropertiesEffective(
  presentation: PresentationHandle,
  shape: ShapeHandle,
): BodyProperties {
  throw new Error('not written yet')
}
