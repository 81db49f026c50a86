/*
 * Builds small Word documents from strings of markup, renders them and checks what a reader would
 * see. The helpers nest from a run up to a text box or an embedded object; `shown` packs such a
 * body into a file, lets `showWordDocument` render it and parses the frame's markup again. Most
 * tests then compare text, where a lost, doubled or misplaced piece shows at once. Two need more:
 * one loads the page in a real frame to measure positions, and the last calls `readParts` directly
 * to count its work.
 */
import { assert, test } from 'vitest'
import { wordDocument } from '../../../practice/connector/disk/samples/word'
import { showWordDocument } from './word'
import { readParts } from './word/package'

/**
 * Declared on each element that uses the prefix, since an unbound `v:` makes the XML unreadable.
 */
const shapes = 'xmlns:v="urn:schemas-microsoft-com:vml"'
const run = (content: string) => `<w:r>${content}</w:r>`
const words = (text: string) => run(`<w:t>${text}</w:t>`)

/**
 * A text box holds whole paragraphs, so one that stands in a run puts a paragraph inside another.
 */
const boxed = (text: string) => `<w:txbxContent><w:p>${words(text)}</w:p></w:txbxContent>`

const textBox = (text: string) =>
  run(`<w:pict ${shapes}><v:group><v:roundrect fillcolor="#4472c4 [3204]" style="position:absolute"><v:textbox>
    ${boxed(text)}</v:textbox></v:roundrect></v:group></w:pict>`)

/** A formula of an older editor, with the picture that stands for it. */
const embedded = (picture: string) =>
  run(`<w:object ${shapes}><v:shape style="width:40pt;height:20pt"><v:imagedata r:id="${picture}"/></v:shape>
    </w:object>`)

/**
 * The frame is never attached, so nothing in it loads or has a layout. Its `srcdoc` is complete
 * once `showWordDocument` resolves, which is enough for text, structure and inline styles.
 */
async function shown(body: string, parts?: { numbering?: string; header?: string }): Promise<Document> {
  const content = document.createElement('div')
  const { signal } = new AbortController()
  await showWordDocument({ name: '方案', signal, content, update() {} }, wordDocument(body, parts))
  return new DOMParser().parseFromString(content.querySelector('iframe')!.srcdoc, 'text/html')
}

test('text boxes and embedded objects are seen, and their paragraph stays whole', async () => {
  const parts = [words('由'), textBox('框里的话'), embedded('picture'), embedded('numbering'), words('可得')]
  const page = await shown(`<w:p><w:pPr><w:jc w:val="center"/></w:pPr>${parts.join('')}</w:p>`)
  // The box moves out before its paragraph. Had a block stayed within, parsing the page again
  // would have ended the paragraph there and left its rest in `others`.
  const [box, paragraph, ...others] = page.querySelector('article')!.children as Iterable<HTMLElement>
  // The fill has a second word after the colour, which must be dropped: `#4472c4` alone gives 68,
  // 114, 196.
  assert.deepEqual([box?.textContent, box?.style.background], ['框里的话', 'rgb(68, 114, 196)'])
  assert.deepEqual([paragraph?.textContent, paragraph?.style.textAlign], ['由图片无法预览可得', 'center'])
  assert.lengthOf(paragraph!.querySelectorAll('img[src^="data:image/png"]'), 1)
  assert.isEmpty(others)
})

test('a text box, a lettering or an object is seen without the older form that Word would write', async () => {
  // The fallback is there but its `pict` is empty, so the text can come only from the choice.
  const choice = (content: string) =>
    `<mc:AlternateContent xmlns:mc="mc"><mc:Choice Requires="wps">${content}</mc:Choice>
      <mc:Fallback><w:pict></w:pict></mc:Fallback></mc:AlternateContent>`
  // Neither the prefix `x` nor its namespace is the usual one, so `wsp` can be found only by its
  // local name.
  const drawing = `<w:drawing><x:inline xmlns:x="x"><x:wsp>${boxed('新框')}</x:wsp></x:inline></w:drawing>`
  const lettering = `<w:pict ${shapes}><v:shape><v:textpath string="机密"/></v:shape></w:pict>`
  const parts = [choice(drawing), drawing, lettering, '<w:object/>'].map(run)
  const page = await shown(`<w:p>${parts.join('')}</w:p>`)
  // The two boxes and the lettering each become a block before the paragraph, which keeps just the
  // note for the empty object: four children in all.
  const texts = Array.from(page.querySelector('article')!.children, part => part.textContent)
  assert.deepEqual(texts, ['新框', '新框', '机密', '图片无法预览'])
})

test('text is seen whatever it is wrapped in: a form in a table, a moved sentence, a field, a ticked box', async () => {
  const control = (content: string) => `<w:sdt><w:sdtPr/><w:sdtContent>${content}</w:sdtContent></w:sdt>`
  const cell = (content: string) => `<w:tc>${content}</w:tc>`
  const mark = (type: string, form = '') => `<w:fldChar w:fldCharType="${type}">${form}</w:fldChar>`
  const code = (text: string) => `<w:instrText>${text}</w:instrText>`
  const box = '<w:ffData><w:checkBox><w:default w:val="1"/></w:checkBox></w:ffData>'
  // Deleted text and the old place of moved text vanish. Of a field only the result stays: 码
  // stands before the separator and goes, 果 stands after it and is kept. The last field never
  // ends, yet its text must survive, or an unclosed field would swallow what follows.
  const parts = [
    `<w:del>${words('删')}</w:del><w:moveFrom>${words('移走')}</w:moveFrom><w:moveTo>${words('移来')}</w:moveTo>`,
    `<w:fldSimple w:instr="SEQ">${words('3')}</w:fldSimple>`,
    run(
      `${mark('begin')}${code('IF')}<w:t>码</w:t>${mark('separate')}<w:t>果</w:t>${mark('end')}<w:t>后</w:t>`,
    ),
    run(`${mark('begin', box)}${code('FORMCHECKBOX')}${mark('end')}`),
    run(`${mark('begin')}${code('eq \\o\\ac(○,印)')}${mark('end')}`),
    run('<w:t>010</w:t><w:noBreakHyphen/><w:t>123</w:t><w:sym w:font="Wingdings" w:char="F0FE"/>'),
    run(`<w:ruby><w:rt>${words('hàn')}</w:rt><w:rubyBase>${words('汉')}</w:rubyBase></w:ruby>`),
    run(`${mark('begin')}<w:t>未完的域</w:t>`),
  ]
  // Content controls wrap three levels here: a paragraph in its cell, a whole cell and, below, the
  // whole row.
  const row = cell(control(`<w:p>${words('张三')}</w:p>`)) + control(cell(`<w:p>${words('男')}</w:p>`))
  const page = await shown(`<w:p>${parts.join('')}</w:p><w:tbl>${control(`<w:tr>${row}</w:tr>`)}</w:tbl>`)
  assert.equal(page.querySelector('article')!.textContent, '移来3果后☒○印010‑123☑汉hàn未完的域张三男')
})

test('formulas keep their exponents, indices, names and accents', async () => {
  const part = (name: string, content: string) => `<m:${name}>${content}</m:${name}>`
  const letter = (name: string, text: string) => part(name, `<m:r><m:t>${text}</m:t></m:r>`)
  const both = part('sSubSup', letter('e', 'x') + letter('sub', 'i') + letter('sup', '2'))
  const vector = part('acc', part('accPr', '<m:chr m:val="\u20D7"/>') + letter('e', 'z'))
  // `&` only marks where equations align and is dropped; `#` sets off the equation's number and
  // becomes a no-break space.
  const numbered = part('eqArr', part('eqArrPr', '<m:maxDist m:val="1"/>') + letter('e', '&amp;=1#(2)'))
  const unknown = part('new', part('d', letter('e', 'a')))
  const page = await shown(`<w:p xmlns:m="m">${part('oMath', both + vector + unknown + numbered)}</w:p>`)
  const math = page.querySelector('math')!
  assert.equal(math.textContent, 'xi2z→(a)=1\u00A0(2)')
  // Flattened text would read `xi2` as well, so the three children prove that base, index and
  // exponent are still apart.
  assert.lengthOf(math.querySelector('msubsup')!.children, 3)
})

test('a vector has its arrow above it, an ion its charge, a reaction its conditions on both sides', async () => {
  const equation = (...code: string[]) =>
    run('<w:fldChar w:fldCharType="begin"/>') +
    code
      .map(text => run(text.replace(/[^<>]+$/, '<w:instrText xml:space="preserve">$&</w:instrText>')))
      .join('') +
    run('<w:fldChar w:fldCharType="end"/>')
  const place = (name: string) => `<w:rPr><w:vertAlign w:val="${name}script"/></w:rPr>`
  const equations = [
    equation('eq \\o(AB,\\s\\up6(→)) \\* MERGEFORMAT'),
    equation('eq \\o\\al(', `${place('super')}2－`, ',', `${place('sub')}4`, ')'),
    equation('eq \\f(\\o(\\s\\up9(点燃),====,\\s\\do9(△)),3)'),
  ]
  const page = await shown(`<w:p>${equations.join('')}</w:p>`)
  const frame = document.createElement('iframe')
  // Set before the frame is attached, so that the load awaited below is that of this page and not
  // of a blank one.
  frame.srcdoc = page.documentElement.outerHTML
  document.body.append(frame)
  await new Promise(resolve => frame.addEventListener('load', resolve))
  const heightOf = (text: string) => {
    const parts = Array.from(frame.contentDocument!.querySelectorAll('data'))
    // Elements come in document order, parents first, so the last match is the innermost. The
    // result is a distance from the top: the smaller, the higher on the page.
    return parts.findLast(part => part.textContent === text)!.getBoundingClientRect().top
  }
  const pairs = [
    ['→', 'AB'],
    ['2－', '4'],
    ['点燃', '===='],
    ['====', '△'],
  ] as const
  for (const [upper, lower] of pairs) assert.isBelow(heightOf(upper), heightOf(lower), upper + lower)
  frame.remove()
})

test('clauses and notes are numbered as Word counts them', async () => {
  const value = (name: string, text: string | number) => `<w:${name} w:val="${text}"/>`
  const level = (at: number, format: string, text: string, more = '') =>
    `<w:lvl w:ilvl="${at}">${value('start', 1)}${value('numFmt', format)}${more}${value('suff', 'nothing')}
      ${value('lvlText', text)}</w:lvl>`
  // A restart value of 0 lets this level count on through new chapters.
  const article = level(1, 'chineseCounting', '第%2条', value('lvlRestart', 0))
  // Lists 1 and 2 share one definition and so one count; list 3 shares it too, but starts its top
  // level at 7.
  const numbering = `<w:abstractNum w:abstractNumId="0">${level(0, 'chineseCounting', '%1、')}${article}
    ${level(2, 'decimal', '%1.%3')}</w:abstractNum>
    <w:num w:numId="1">${value('abstractNumId', 0)}</w:num><w:num w:numId="2">${value('abstractNumId', 0)}</w:num>
    <w:num w:numId="3">${value('abstractNumId', 0)}<w:lvlOverride w:ilvl="0">${value('startOverride', 7)}
    </w:lvlOverride></w:num>`
  const item = (list: number, at: number, content = words('项')) =>
    `<w:p><w:pPr><w:numPr>${value('ilvl', at)}${value('numId', list)}</w:numPr></w:pPr>${content}</w:p>`
  const note = (id: number) => run(`<w:footnoteReference w:id="${id}"/>`)
  const body = [
    item(1, 0, words('章') + note(1)),
    item(1, 1),
    item(1, 2),
    item(2, 0, run('<w:br w:type="page"/><w:t>章</w:t>') + note(2)),
    item(2, 1),
    item(3, 0),
  ]
  const page = await shown(body.join(''), { numbering })
  const texts = Array.from(page.querySelectorAll('article p'), paragraph => paragraph.textContent)
  // The second chapter is 二 although it is in another list, and its article is 第二条, not 第一条. In
  // `一.1` each number keeps its own level's format. Six texts for six items also show that the
  // page break split no paragraph.
  assert.deepEqual(texts, ['一、章1', '第一条项', '一.1项', '二、章2', '第二条项', '七、项'])
})

test('columns within a text begin no page, and each page has the header before it and its own number', async () => {
  const reference = '<w:headerReference w:type="default" r:id="header"/>'
  const end = (text: string, type: string, more = '') =>
    `<w:p><w:pPr><w:sectPr>${more}<w:type w:val="${type}"/><w:pgSz w:w="11906" w:h="16838"/></w:sectPr></w:pPr>
      ${words(text)}</w:p>`
  // A section's type says how it begins: 栏 follows 题 on the same page, while 附 starts a new one.
  // Only the first section names a header; the later ones inherit it.
  const body = `${end('题', 'nextPage', reference) + end('栏', 'continuous')}<w:p>${words('附')}</w:p>`
  const header = `<w:p>${words('第')}<w:fldSimple w:instr="PAGE">${words('0')}</w:fldSimple>${words('页')}</w:p>`
  const page = await shown(body, { header })
  const pages = Array.from(page.querySelectorAll('section.docx'), ({ textContent }) => textContent)
  assert.deepEqual(pages, ['第1页题栏', '第2页附'])
})

test('a small file made to keep the page busy opens at once', { timeout: 60_000 }, async () => {
  // None of these tags is closed. A search for the end from each start would read up to 1.8
  // million characters 200,000 times.
  const groups = '<v:group '.repeat(200_000)
  const font = `<w:rPr><w:rFonts w:ascii="a${' '.repeat(500_000)}&quot;"/></w:rPr>`
  const page = await shown(`<w:p>${run(`${font}<w:t><![CDATA[${groups}]]></w:t>`)}</w:p>`)
  assert.equal(page.querySelector('article')!.textContent, groups)
})

test('in a long text each numbered paragraph costs the same', () => {
  const item = `<w:p><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr>${words('项')}</w:p>`
  const numbering = `<w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:lvlText w:val="%1"/></w:lvl></w:abstractNum>
    <w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`
  // Counting reads of `localName` instead of time makes the result independent of the machine's
  // speed.
  const name = Object.getOwnPropertyDescriptor(Element.prototype, 'localName')!
  /** How many elements are looked at. */
  const costOf = (count: number) => {
    let looks = 0
    const get = function (this: Element) {
      looks++
      return name.get!.call(this)
    }
    Object.defineProperty(Element.prototype, 'localName', { ...name, get })
    try {
      readParts(wordDocument(item.repeat(count), { numbering }))
    } finally {
      // Restored even after a failure, or later tests would run with the counting getter.
      Object.defineProperty(Element.prototype, 'localName', name)
    }
    return looks
  }
  // Twice the paragraphs should cost about twice the reads; if each one looked through all those
  // before it, the cost would near four times. The limit of three lies between.
  assert.isBelow(costOf(1_000), 3 * costOf(500))
})
