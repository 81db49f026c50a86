import { assert, test } from 'vitest'
import { wordDocument } from '../../../practice/connector/disk/samples/word'
import { showWordDocument } from './word'

const shapes = 'xmlns:v="urn:schemas-microsoft-com:vml"'
const run = (content: string) => `<w:r>${content}</w:r>`
const words = (text: string) => run(`<w:t>${text}</w:t>`)

const textBox = (text: string) =>
  run(`<w:pict ${shapes}><v:group><v:roundrect fillcolor="#4472c4 [3204]" style="position:absolute"><v:textbox>
    <w:txbxContent><w:p>${words(text)}</w:p></w:txbxContent></v:textbox></v:roundrect></v:group></w:pict>`)

/** A formula of an older editor, with the picture that stands for it. */
const embedded = (picture: string) =>
  run(`<w:object ${shapes}><v:shape style="width:40pt;height:20pt"><v:imagedata r:id="${picture}"/></v:shape>
    </w:object>`)

test('text boxes and embedded objects are seen, and their paragraph stays whole', async () => {
  const content = document.createElement('div')
  const { signal } = new AbortController()
  const parts = [words('由'), textBox('框里的话'), embedded('picture'), embedded('numbering'), words('可得')]
  const file = wordDocument(`<w:p><w:pPr><w:jc w:val="center"/></w:pPr>${parts.join('')}</w:p>`)
  await showWordDocument({ name: '方案', signal, content, update() {} }, file)

  const page = new DOMParser().parseFromString(content.querySelector('iframe')!.srcdoc, 'text/html')
  const [box, paragraph, ...others] = page.querySelector('article')!.children as Iterable<HTMLElement>
  assert.deepEqual([box?.textContent, box?.style.background], ['框里的话', 'rgb(68, 114, 196)'])
  assert.deepEqual([paragraph?.textContent, paragraph?.style.textAlign], ['由图片无法预览可得', 'center'])
  assert.lengthOf(paragraph!.querySelectorAll('img[src^="data:image/png"]'), 1)
  assert.isEmpty(others)
})
