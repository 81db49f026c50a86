import { noChange } from 'lit-html'
import type { ElementPart } from 'lit-html/directive.js'
import { Directive, directive } from 'lit-html/directive.js'
import { markdown, preserveMarkdownScroll } from './markdown'
import { drawBlocks } from './markdown-blocks'

/** The text that each element shows. */
const texts = new WeakMap<Element, string>()

/**
 * Fills an empty element of a template with a text in Markdown: `<div class="bubble" ${asMarkdown(text)}></div>`.
 * Only a changed text is parsed again. Look and links come with a `.bubble`, be it the element or one around it.
 */
export const asMarkdown = directive(
  class extends Directive {
    render(_text: string) {
      return noChange
    }
    override update({ element }: ElementPart, [text]: [string]) {
      if (texts.get(element) !== text) showMarkdown(element, text)
      return noChange
    }
  },
)

/** Makes a text in Markdown the whole content of an element. */
export function showMarkdown(element: Element, text: string): void {
  const restore = preserveMarkdownScroll(element)
  drawBlocks(element, markdown(text))
  restore()
  element.toggleAttribute('data-markdown', true)
  texts.set(element, text)
}

export function shownMarkdown(element: Element): string | undefined {
  return texts.get(element)
}

/** Every element on the page that `showMarkdown` has filled, with its text. */
export function allMarkdown(): [HTMLElement, string][] {
  const elements = [...document.querySelectorAll<HTMLElement>('[data-markdown]')]
  return elements.filter(element => texts.has(element)).map(element => [element, texts.get(element)!])
}
