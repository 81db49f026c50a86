/**
 * What the rich reader lends a viewer. A viewer that can't show its document throws the words for the user.
 */
export interface RichView {
  readonly name: string
  /** Aborts when the document closes: the viewer gives back all that it holds. */
  readonly signal: AbortSignal
  /** Empty, and the viewer's alone. */
  readonly content: HTMLElement
  /** Changes what stands around the content. */
  update(changes: Partial<RichFrame>): void
}

export interface RichFrame {
  status: string
  /** The class of the content area. */
  layout?: 'presentation-content' | 'spreadsheet-content' | 'model-content'
  /** A template that stands above the content. */
  toolbar?: unknown
  pages?: { text: string; first: boolean; last: boolean; turn(step: -1 | 1): void }
  model?: ModelViewHandle
}

export interface ModelViewHandle {
  /** Puts the camera back where it sees all of the model. */
  fit(): void
  wire(enabled: boolean): void
}
