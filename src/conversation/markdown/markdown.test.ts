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
    ['**重点。**x', 'strong', []], // left to the standard rules
    ['** 注意：**后文', 'strong', []],
    ['一件 $5，两件 $10', '.math-inline', []],
    ['价格 $ 5 $ 元', '.math-inline', []],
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
  assert.equal(markdown('前\n$$\n未完').trim(), '<p>前<br>$$<br>未完</p>') // still arriving
})

test('links keep their target as written, or lose one that is not safe', () => {
  const cases: [text: string, href: string | null][] = [
    ['[a](src/报告.md)', 'src/报告.md'],
    ['[a](C:\\logs\\_out.txt)', 'C:\\logs\\_out.txt'],
    ['[a](file:///srv/a.txt)', 'file:///srv/a.txt'],
    ['[a](sandbox:/a.txt)', 'sandbox:/a.txt'],
    ['[a](javascript:alert(1))', null],
    ['<a href="java&#10;script:alert(1)">a</a>', null],
    ['![图](data:image/png;base64,AA)', null],
    ['![图](https://example.com/a.png)', 'https://example.com/a.png'],
    ['见https://example.com/a，后文', 'https://example.com/a'],
    ['打开localhost:5173/a。', 'http://localhost:5173/a'],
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
