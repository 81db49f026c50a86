import { assert, beforeAll, test } from 'vitest'
import { loadFormulas, markdown } from './markdown'
import { forwardServiceUrl, localServiceUrl } from './service-links'

beforeAll(loadFormulas)

function draw(text: string): HTMLElement {
  const bubble = document.createElement('div')
  bubble.innerHTML = markdown(text)
  return bubble
}

test('Chinese emphasis, formulas and prices read as they were meant', () => {
  const cases: [text: string, selector: string, texts: string[]][] = [
    ['**注意：**后文', 'strong', ['注意：']],
    ['**原因：**React 会执行两次', 'strong', ['原因：']],
    ['有**99.9%**的请求，运行**`npm i`**后，**C++**代码', 'strong', ['99.9%', 'npm i', 'C++']],
    ['用React**“服务端”**API，**完成🎉**了', 'strong', ['“服务端”', '完成🎉']],
    ['**.env 文件**和**/api/users**，**docs/**目录', 'strong', ['.env 文件', '/api/users', 'docs/']],
    ['**序号（**SEQ），**TCP** 用，**删除 *.log**，', 'strong', ['序号（', 'TCP', '删除 *.log']],
    ['__粗体__，**“重点”**', 'strong', ['粗体', '“重点”']],
    ['目录 *build/*，开关 *on*/*off*，*.cpp* 文件', 'em', ['build/', 'on', 'off', '.cpp']],
    ['f(**a) 和 g(**b)，f(a,**b)，g(c,**d)', 'strong', []],
    [
      'f(**a)，**首先，**React，**是**/**否**，**80%**,**剩余**',
      'strong',
      ['首先，', '是', '否', '80%', '剩余'],
    ],
    ['** 注意：**后文', 'strong', []],
    ['一件 $5，两件 $10', '.math-inline', []],
    ['价格 $ 5 $ 元', '.math-inline', []],
    ['把 $HOME/bin 加到 `$PATH` 里', 'code', ['$PATH']],
    ['套餐是 $20，然后运行 `$ npm test`', 'code', ['$ npm test']],
    ['设 $x$ 与 \\(y\\)', '.math-inline annotation', ['x', 'y']],
    ['结论：\n$$\na^2\n$$\n完', 'div.math-block annotation', ['a^2']],
    ['\\[ b \\]', 'div.math-block annotation', ['b']],
    ['$x$ '.repeat(201), 'code', ['$x$']],
    [`$${'x'.repeat(12_001)}$`, '.math-inline', []],
    ['`$x$`', '.math-inline', []],
  ]
  for (const [text, selector, texts] of cases) {
    const found = [...draw(text).querySelectorAll(selector)].map(element => element.textContent.trim())
    assert.deepEqual(found, texts, text.slice(0, 40))
  }
  assert.equal(markdown('前\n$$\n未完').trim(), '<p dir="auto">前<br>$$<br>未完</p>') // still arriving
})

test('prose keeps all its words, whatever in it looks like markup', () => {
  const cases: [text: string, reads?: string, selector?: string][] = [
    ['大约 3~5 天，预算 10~20 万'],
    ['格式是 <host:port>，作者 A <a@example.com>'],
    ['[注意]: 请先备份数据库。'],
    ['- [INFO]: done\n  完成', '[INFO]: done完成', 'li br'],
    [
      '> [ERROR]: timeout\n> [Preview]: https://a.cn\n> 又见 [ERROR]',
      '[ERROR]: timeout[Preview]: https://a.cn又见 [ERROR]',
    ],
    ['见 [文档][1]。\n\n[x]: a.md\n[1]: b.md', '见 文档。', '[href="b.md"]'],
    ['[Preview]: https://a.cn', '[Preview]: https://a.cn', 'p [href="https://a.cn"]'],
    ['见文末[^1]。\n\n[^1]: https://a.cn', '见文末[^1]。\n[^1]: https://a.cn'],
    ['正文\n\n[//]: # (给作者的话)\n[comment]: <> (同上)', '正文'],
    ['删除 /tmp/*.log、src/**/*.ts、lib/**/a.ts 和 **/*，留下 *_test.go、*.jpg、*.gif'],
    ['rm -rf /var/lib/*，再 rm -rf /var/log/*。'],
    ['__init__.py、__tests__/app.test.ts 和 __main__'],
    ['返回 Promise<User>，或者 List<U> 和 Promise<Table>'],
    ['把 <script> 标签放到末尾，然后重启服务。'],
    ['加上 <!-- a -->和 <path>', '加上 和 <path>'],
    ['外面再包一层 <div> 就好'],
    ['<style>p { color: red }</style>'],
    ['<!-- 没有结束的注释'],
    ['<script> 要放在**末尾**', '<script> 要放在末尾', 'strong'],
    ['<div>Map<Key> 与 <textarea></div>', 'Map<Key> 与 <textarea>', 'div'],
    ['<code>Set<Id></code>', 'Set<Id>', 'code'],
    ['~~旧的~~ 新的', '旧的 新的', 'del'],
    ['H<sub>2</sub>O<!-- 注释 --><BR>水', 'H2O水', 'sub + br'],
  ]
  for (const [text, reads = text, selector = 'p'] of cases) {
    const bubble = draw(text)
    assert.equal(bubble.textContent.trim(), reads)
    assert.ok(bubble.querySelector(selector), text)
  }
})

test('a text that would stop the page shows as its source, and what follows as usual', () => {
  const doubling = [...'abcdefghijklmnopqrstuvwxy'].map((name, at, all) => {
    return `\\def\\${name}#1{\\${all[at + 1] ?? 'mathrm'}{#1#1}}`
  })
  const sources = [
    `${'>'.repeat(30_000)} x`,
    `$$\\def\\a{${'x^2+'.repeat(100)}}${'\\a'.repeat(100)}$$`,
    `$$${doubling.join('')}\\a{x}$$`,
  ]
  for (const source of sources) assert.equal(draw(source).textContent.trim(), source)
  const many = draw(`$$${'x^2+'.repeat(1_000)}$$\n\n`.repeat(3))
  assert.deepEqual([many.querySelectorAll('.katex').length, many.querySelectorAll('code').length], [1, 2])
  assert.ok(draw('**好** $\\newcommand{\\F}{\\mathbb{R}} x \\in \\F$').querySelector('strong ~ * .mathbb'))
})

test('a paragraph and a list read from the side on which their language begins', () => {
  const bubble = document.body.appendChild(draw('שלום עולם\n\n- אחת\n\n  two\n\nHello'))
  const directions = [...bubble.querySelectorAll('p, li')].map(block => getComputedStyle(block).direction)
  bubble.remove()
  assert.deepEqual(directions, ['rtl', 'rtl', 'rtl', 'rtl', 'ltr'])
})

test('links keep their target as written, or lose one that is not safe', () => {
  const cases: [text: string, href: string | null][] = [
    ['[a](src/报告.md)', 'src/报告.md'],
    ['[a](C:\\logs\\_out.txt)', 'C:\\logs\\_out.txt'],
    ['[LICENSE][]\n\n[LICENSE]: LICENSE', 'LICENSE'],
    ['[![a][i]][u]\n\n[i]: a.svg\n[u]: LICENSE', 'LICENSE'],
    ['[a](README.md:12)', './README.md:12'],
    ['[a](Dockerfile:3)', './Dockerfile:3'],
    ['[a](127.0.0.1:8080)', '127.0.0.1:8080'],
    ['[a](file:///srv/a.txt)', 'file:///srv/a.txt'],
    ['[a](sandbox:/a.txt)', 'sandbox:/a.txt'],
    ['[a](javascript:alert(1))', null],
    ['<a href="java&#10;script:alert(1)">a</a>', null],
    ['[a](https://example.com/?a=1&amp;b=2&copy=3)', 'https://example.com/?a=1&b=2&copy=3'],
    ['[![CI](b.svg)](https://example.com/ci)', 'https://example.com/ci'],
    ['![图](data:image/png;base64,AA)', null],
    ['![图](https://example.com/a.png)', 'https://example.com/a.png'],
    ['见https://example.com/a，后文', 'https://example.com/a'],
    ['打开localhost:5173/a。', 'http://localhost:5173/a'],
    ['打开http://localhost:3000即可看到vue.js页面', 'http://localhost:3000'],
    ['打开http://localhost:5173/即可', 'http://localhost:5173/'],
    ['http://localhost:5173/用户/列表', 'http://localhost:5173/用户/列表'],
    ['后台:http://localhost:5173(需登录)', 'http://localhost:5173'],
    ['见 [说明]\n\n[说明]: 说明.md', '说明.md'],
    ['打开localhost:3000/login查看', 'http://localhost:3000/login'],
    ['（见“https://example.com/wiki/中文”）', 'https://example.com/wiki/中文'],
    ['(见https://example.com/API文档.html)的说明', 'https://example.com/API文档.html'],
    ['`127.0.0.1:80`', 'http://127.0.0.1:80'],
    ['见 http://0.0.0.0:8080/?q=1.', 'http://0.0.0.0:8080/?q=1'],
  ]
  for (const [text, href] of cases) {
    const links = draw(text).querySelectorAll('a')
    assert.equal(links.length, 1, text)
    assert.equal(links[0]!.getAttribute('href'), href, text)
  }
  for (const text of [
    'user@localhost:80',
    'localhost:123456',
    'localhost:0',
    'ws://localhost:21',
    'react@19.0.0 git@github.com:acme/app.git <host:port>',
    '    localhost:80',
  ]) {
    assert.equal(draw(text).querySelector('a'), null, text)
  }
})

test('a text can neither load anything nor pass for a part of the app', () => {
  const bubble = draw(`<button id="send" name="input" class="command primary" data-item="1">批准</button>
<div id="input" class="message user" role="dialog" aria-label="x" style="position:fixed">假的</div>
<img src="https://example.com/track.png" alt="像素"><video poster="https://example.com/a"></video>
<span data-formula="1 inline">x</span><textarea>y</textarea><script>alert(1)</script>
<details open><summary>更多</summary>

- [x] 内容

</details>`)
  const allowed = /^(?:md-|task-|lucide$|icon small md-copy$)/
  for (const element of bubble.querySelectorAll('*')) {
    for (const { name, value } of element.attributes) {
      assert.notMatch(
        name,
        /^(?:id|name|role|style|data-item|data-formula|aria-label|on\w+)$/,
        element.outerHTML,
      )
      if (name === 'class') assert.match(value, allowed)
    }
  }
  assert.equal(bubble.querySelector('button, textarea, input, img, video, script'), null)
  assert.equal(bubble.querySelector('.md-image-link')?.textContent, '查看图片：像素')
  assert.equal(bubble.querySelector('details[open] li')?.textContent.trim(), '内容')
})

test('code and tables stand in a box with a button that copies them', () => {
  const bubble = draw('1. 步骤\n\n   ```ts\n   a\n   ```\n\n| a |\n|--|\n| 1 |')
  const blocks = [...bubble.querySelectorAll('.md-block')]
  assert.deepEqual(
    blocks.map(block => block.querySelector<HTMLElement>('.md-copy')!.title),
    ['复制完整代码', '复制表格'],
  )
  assert.ok(blocks[0]!.matches('li .md-block:has(> pre > code.language-ts)'))
  assert.ok(blocks[1]!.querySelector(':scope > .md-table-scroll > table'))
})

test('a bar in code or in a formula parts no cells where the row would have too many', () => {
  const cases: [row: string, cells: string[]][] = [
    ['| `x | y \\| z` | $|z|$ |', ['x | y | z', '|z|']],
    ['|$P(A|B)$|$5|', ['P(A|B)', '$5']],
    ['|$5 | $10 |', ['$5', '$10']],
    ['|$HOME|$PATH|$USER|', ['$HOME', '$PATH']],
    ['|`a|b`|', ['`a', 'b`']],
  ]
  for (const [row, cells] of cases) {
    const found = [...draw(`|a|b|\n|--|--|\n${row}`).querySelectorAll('td')]
    const texts = found.map(cell => cell.querySelector('annotation')?.textContent ?? cell.textContent)
    assert.deepEqual(texts, cells, row)
  }
})

test('addresses that the server can forward', () => {
  const cases: [href: string, target: [string, number] | null][] = [
    ['0.0.0.0:8080', ['127.0.0.1', 8080]],
    ['http://[::1]:3000/a', ['::1', 3000]],
    ['localhost:80@example.com', null],
    ['https://example.com/a', ['example.com', 443]],
    ['http://example.com', ['example.com', 80]],
    ['https://me:secret@example.com', null],
    ['ftp://example.com', null],
  ]
  for (const [href, expected] of cases) {
    const target = forwardServiceUrl(href)
    assert.deepEqual(target && [target.host, target.port], expected, href)
  }
  assert.equal(localServiceUrl('https://example.com'), null)
})
