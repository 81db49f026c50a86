import { markdown } from '../../src/conversation/markdown/markdown'

/** Renders a text for the first time. Gives the time that it took, in ms. */
export function renderMarkdown(text: string): number {
  const start = performance.now()
  markdown(text)
  return performance.now() - start
}
