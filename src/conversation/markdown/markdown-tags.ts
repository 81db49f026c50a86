import type { TokenizerObject } from 'marked'
import { Tokenizer } from 'marked'

// Markup in a text. What is no tag of ours is something that the writer talks about: `Promise<User>`, "the <script> tag".

/** Words and their order, no parts of an app. */
export const allowedTags = (
  'a abbr b bdi bdo blockquote br caption center cite code col colgroup dd del details dfn div dl dt em ' +
  'figcaption figure h1 h2 h3 h4 h5 h6 hr i ins kbd li mark ol p pre q rp rt ruby s samp small span strike ' +
  'strong sub summary sup table tbody td tfoot th thead time tr tt u ul var wbr'
).split(' ')

/** Images are read too, to become links. `<BR>` is a tag, while `List<U>` and `Promise<Table>` are types. */
const names = [...allowedTags, 'img'].flatMap(name => (name.length > 1 ? [name, name.toUpperCase()] : name))
const afterBracket = String.raw`\/?(?:${names.join('|')})[\s/>]`
const beginsWithTag = new RegExp(String.raw`^\s*<(?:${afterBracket}|!--[\s\S]*?-->)`)
const otherBracket = new RegExp(`<(?!${afterBracket}|!--)`, 'g')

/** Makes text of every tag that the sanitiser would drop, and of a comment that would swallow the rest. */
export function otherTagsAsText(markup: string): string {
  // The sanitiser drops a whole paragraph with a comment and a `&lt;tag>`, so comments go first.
  const end = markup.lastIndexOf('-->') + 3
  const withoutComments = markup.slice(0, end).replace(/<!--(?:-?>|[\s\S]*?-->)/g, '') + markup.slice(end)
  return withoutComments.replaceAll('<!--', '&lt;!--').replace(otherBracket, '&lt;')
}

/** Behind such a tag, Markdown goes on as behind any other word. */
export const onlyAllowedTags: TokenizerObject = {
  html(text) {
    return beginsWithTag.test(text) ? Tokenizer.prototype.html.call(this, text) : undefined
  },
  tag(text) {
    return beginsWithTag.test(text) && !isMentioned(text)
      ? Tokenizer.prototype.tag.call(this, text)
      : undefined
  },
}

/** A bare tag in a sentence that nothing closes: "put it into a <div>". */
function isMentioned(text: string): boolean {
  const name = /^<(\w+)>/.exec(text)?.[1]
  return name !== undefined && !/^(?:br|hr|wbr)$/i.test(name) && !text.includes(`</${name}`)
}
