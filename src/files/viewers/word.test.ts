import { assert, test } from 'vitest'
import { wordDocument } from '../../../practice/connector/disk/samples/word'
import { showWordDocument } from './word'

const shapes = 'xmlns:v="urn:schemas-microsoft-com:vml"'
const run = (content: string) => `<w:r>${content}</w:r>`
const words = (text: string) => run(`<w:t>${text}</w:t>`)

const boxed = (text: string) => `<w:txbxContent><w:p>${words(text)}</w:p></w:txbxContent>`

const textBox = (text: string) =>
  run(`<w:pict ${shapes}><v:group><v:roundrect fillcolor="#4472c4 [3204]" style="position:absolute"><v:textbox>
    ${boxed(text)}</v:textbox></v:roundrect></v:group></w:pict>`)

/** A formula of an older editor, with the picture that stands for it. */
const embedded = (picture: string) =>
  run(`<w:object ${shapes}><v:shape style="width:40pt;height:20pt"><v:imagedata r:id="${picture}"/></v:shape>
    </w:object>`)

async function shown(body: string): Promise<Document> {
  const content = document.createElement('div')
  const { signal } = new AbortController()
  await showWordDocument({ name: '方案', signal, content, update() {} }, wordDocument(body))
  return new DOMParser().parseFromString(content.querySelector('iframe')!.srcdoc, 'text/html')
}

test('text boxes and embedded objects are seen, and their paragraph stays whole', async () => {
  const parts = [words('由'), textBox('框里的话'), embedded('picture'), embedded('numbering'), words('可得')]
  const page = await shown(`<w:p><w:pPr><w:jc w:val="center"/></w:pPr>${parts.join('')}</w:p>`)
  const [box, paragraph, ...others] = page.querySelector('article')!.children as Iterable<HTMLElement>
  assert.deepEqual([box?.textContent, box?.style.background], ['框里的话', 'rgb(68, 114, 196)'])
  assert.deepEqual([paragraph?.textContent, paragraph?.style.textAlign], ['由图片无法预览可得', 'center'])
  assert.lengthOf(paragraph!.querySelectorAll('img[src^="data:image/png"]'), 1)
  assert.isEmpty(others)
})

test('a text box, a lettering or an object is seen without the older form that Word would write', async () => {
  const choice = (content: string) =>
    `<mc:AlternateContent xmlns:mc="mc"><mc:Choice Requires="wps">${content}</mc:Choice>
      <mc:Fallback><w:pict></w:pict></mc:Fallback></mc:AlternateContent>`
  const drawing = `<w:drawing><x:inline xmlns:x="x"><x:wsp>${boxed('新框')}</x:wsp></x:inline></w:drawing>`
  const lettering = `<w:pict ${shapes}><v:shape><v:textpath string="机密"/></v:shape></w:pict>`
  const parts = [choice(drawing), drawing, lettering, '<w:object/>'].map(run)
  const page = await shown(`<w:p>${parts.join('')}</w:p>`)
  const texts = Array.from(page.querySelector('article')!.children, part => part.textContent)
  assert.deepEqual(texts, ['新框', '新框', '机密', '图片无法预览'])
})
