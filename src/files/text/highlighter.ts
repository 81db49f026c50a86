/*
 * Adds further languages to the common set of highlight.js as the module loads, and turns a text
 * into markup with them.
 */
import highlighter from 'highlight.js/lib/common'
import cmake from 'highlight.js/lib/languages/cmake'
import dart from 'highlight.js/lib/languages/dart'
import dockerfile from 'highlight.js/lib/languages/dockerfile'
import dos from 'highlight.js/lib/languages/dos'
import gradle from 'highlight.js/lib/languages/gradle'
import groovy from 'highlight.js/lib/languages/groovy'
import latex from 'highlight.js/lib/languages/latex'
import powershell from 'highlight.js/lib/languages/powershell'
import properties from 'highlight.js/lib/languages/properties'
import protobuf from 'highlight.js/lib/languages/protobuf'
import scala from 'highlight.js/lib/languages/scala'

/**
 * The keys become the names to ask by. Aliases that a language brings are registered along with
 * it, so "bat" finds `dos`.
 */
const more = { cmake, dart, dockerfile, dos, gradle, groovy, latex, powershell, properties, protobuf, scala }
for (const [name, language] of Object.entries(more)) highlighter.registerLanguage(name, language)

/** Markup of nested spans; nothing for a language that it doesn't know. */
export function highlight(text: string, language: string): string | undefined {
  // Asked first, because `highlight` throws for an unknown language.
  if (!highlighter.getLanguage(language)) return undefined
  // Without `ignoreIllegals`, one piece of illegal syntax would leave the whole text without
  // colours.
  return highlighter.highlight(text, { language, ignoreIllegals: true }).value
}
