import { parseAsync, renderDocument } from 'docx-preview'
import createPurifier from 'dompurify'
import { initDrops } from '../../shell/frame/drops'
import type { RichView } from './rich-view'
import { unpackDrawings } from './word/drawn/drawings'
import { fitPictures, mendPictures } from './word/drawn/pictures'
import { readParts } from './word/package'
import { placeSigns } from './word/signs'

const policy = "default-src 'none'; img-src data:; style-src 'unsafe-inline'; font-src data:"

// The renderer's own rules come later, and the paper's margins stand in a style attribute.
const look = `
  html { -webkit-text-size-adjust: 100% }
  body { margin: 0 }
  body > .docx-wrapper { padding: 12px 12px 0; background: none }
  body > .docx-wrapper > section.docx {
    max-width: 100%; margin-bottom: 12px; overflow: auto hidden; box-shadow: none;
  }
  img { max-width: 100% }
  section.docx span.missing-picture {
    display: inline-grid !important; place-items: center; min-width: 6.5em; max-width: 100%; min-height: 1.5em;
    vertical-align: bottom; background: #e5e8ec; color: #586679; font: 12px/1.5 sans-serif; text-align: center;
  }
  section.docx > ol { margin: 1em 0 0; padding: 0; list-style: none }
  .laid-over { display: inline-grid; place-items: center; margin: 1px }
  .laid-over > * { grid-area: 1 / 1; min-height: 1em; line-height: 1 }
  .laid-over > :is(.ring, .square) {
    min-width: 1.5em; height: 1.5em; border: 1px solid; box-sizing: border-box; -webkit-text-fill-color: transparent;
  }
  .laid-over > .ring { border-radius: 50% }
  .text-box { margin-block: 6px; padding: 4px 8px }
  .text-box:not([style]) [style*="color: rgb(255, 255, 255)"] { color: inherit !important }
  @media (max-width: 700px) {
    section.docx { min-height: 0 !important; padding: 16px !important }
    section.docx > :is(header, footer) { min-height: 0 !important; margin-block: 0 !important }
  }`

/** Shows a Word document in a frame in which nothing can run, load or lead away. */
export async function showWordDocument(view: RichView, bytes: Uint8Array): Promise<void> {
  const { styles, body } = await rendered(bytes)
  unpackDrawings(body)
  fitPictures(body)
  await mendPictures(body, view.signal)
  view.signal.throwIfAborted()

  const frame = document.createElement('iframe')
  frame.title = view.name
  // No script runs in there. The origin lets the reading keys move the text while the focus stays outside.
  frame.setAttribute('sandbox', 'allow-same-origin')
  frame.srcdoc = `<!doctype html><meta charset="utf-8">
    <meta name="viewport" content="width=device-width, initial-scale=1">
    <meta http-equiv="Content-Security-Policy" content="${policy}">
    <style>${look}</style><body>${harmless(styles.innerHTML + body.innerHTML)}`
  frame.addEventListener('load', () => {
    view.update({ status: '' })
    initDrops(frame.contentWindow!)
    // A press on the text takes the focus into the frame, which keeps its keys to itself.
    frame.contentWindow?.addEventListener('keydown', ({ key }) => {
      if (key === 'Escape')
        frame.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
    })
  })
  view.content.replaceChildren(frame)
}

const settings = {
  useBase64URL: true,
  renderAltChunks: false,
  ignoreFonts: true,
  breakPages: true,
  ignoreLastRenderedPageBreak: false, // else each section is a page; the breaks themselves have been taken out
  trimXmlDeclaration: false,
}

/** What is wrong with a file is said in a developer's words, which help no reader. */
async function rendered(bytes: Uint8Array) {
  const [styles, body] = [document.createElement('div'), document.createElement('div')]
  try {
    const { archive, parts, signs } = readParts(bytes)
    const content = await parseAsync(archive, settings)
    for (const part of content.parts) {
      const known = parts.get(part.path.replace(/^\//, ''))
      if (known) part.parseXml(known.documentElement)
    }
    for (const node of await renderDocument(content, settings)) {
      const place = node.nodeName === 'STYLE' ? styles : body
      place.append(node)
    }
    placeSigns(body, signs)
  } catch (cause) {
    throw new Error('文件无法预览', { cause })
  }
  return { styles, body }
}

function harmless(markup: string): string {
  // A sanitiser of its own: the one for Markdown has other rules.
  const clean = createPurifier().sanitize(markup, {
    ADD_TAGS: ['style'],
    FORBID_TAGS: ['script', 'iframe', 'object', 'embed', 'form', 'input'],
    FORCE_BODY: true,
    RETURN_DOM: true,
  }) as HTMLElement
  // Any other address would take the document's place in the frame, even a bare "#name".
  for (const link of clean.querySelectorAll('a, area')) {
    const href = link.getAttribute('href')
    link.removeAttribute('href')
    link.removeAttribute('xlink:href')
    if (href?.startsWith('#')) link.setAttribute('href', `about:srcdoc${href}`)
  }
  return clean.innerHTML
}
