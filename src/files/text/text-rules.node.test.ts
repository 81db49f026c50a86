/*
 * Checks the pure rules behind the text reader without a browser: splitting highlighted source
 * into lines, choosing a language, preparing and merging a save, and resolving links. Most tests
 * run small tables of input and expected output, so a new edge case is usually one more row.
 */
import { assert, test } from 'vitest'
import { resolveFileLink } from '../browser/file-links'
import { linkFromDocument } from './document-links'
import { highlight } from './highlighter'
import { highlightedLines, languageOf, shownSource } from './source-lines'
import { afterSave, isEditable, textToSave } from './text-save'

test('a comment over several lines is one on each of them, and every character survives', () => {
  // The sample mixes an empty line, a tag, an entity and quotes, so lost text or wrong escaping
  // would break the comparison below.
  const text = `/* 一\n\n<b> &lt; "三" */ const a = '<i>'\n`
  const lines = highlightedLines(highlight(text, 'typescript')!)

  assert.equal(lines.map(line => line.map(piece => piece.text).join('')).join('\n'), text)
  assert.deepEqual(lines[0], [{ text: '/* 一', classes: ['hljs-comment'] }])
  assert.deepEqual(lines[2]?.slice(0, 2), [
    { text: '<b> &lt; "三" */', classes: ['hljs-comment'] },
    { text: ' ', classes: [] },
  ])
})

test('the source ends after 5,000 lines, and a long text is not highlighted', () => {
  const lines = (count: number) => 'x\r\n'.repeat(count)
  assert.isFalse(shownSource(lines(5_000)).cut)
  assert.deepEqual(shownSource(`${lines(5_000)}y`), { text: 'x\n'.repeat(5_000).trim(), cut: true })
  assert.equal(languageOf('A.H', 'x'.repeat(99_999)), 'cpp')
  // The limit itself is already too long: 99,999 characters still get a language, 100,000 don't.
  assert.equal(languageOf('a.h', 'x'.repeat(100_000)), '')
})

test('a component and a notebook have colours', () => {
  const cases = { 'App.vue': '<template>', 'plot.ipynb': '{"cells": []}' }
  for (const [name, text] of Object.entries(cases)) {
    assert.include(highlight(text, languageOf(name, text)), 'hljs-', name)
  }
})

test('a save keeps the line ends of its file, and counts bytes', () => {
  // CRLF returns only if the original had no other line end. The third original begins with a lone
  // LF, which has no character before it and needs its own branch in the pattern.
  const cases: [original: string, saved: string][] = [
    ['a\r\nb\r\n', 'x\r\n\r\ny'],
    ['a\r\nb\n', 'x\n\ny'],
    ['\na\r\n', 'x\n\ny'],
    ['a', 'x\n\ny'],
  ]
  for (const [original, saved] of cases) assert.equal(textToSave('x\n\ny', original), saved)

  assert.lengthOf(textToSave('x'.repeat(262_144), ''), 262_144)
  // One byte too many; 100,000 characters of three bytes each; and 140,000 line ends that become
  // 280,000 bytes as CRLF.
  for (const text of ['x'.repeat(262_145), '字'.repeat(100_000), '\n'.repeat(140_000)]) {
    assert.throws(() => textToSave(text, '\r\n'), '文件不能超过 256 KB')
  }
})

test('a reply without the text leaves the saved one, and a text that was cut cannot be edited', () => {
  const file = { kind: 'text', name: 'a', path: 'a', content: '旧', size: 3, editable: true, revision: '1' }
  // `content` is present but undefined: spread as it is, it would erase the text just sent.
  const saved = afterSave(file, '新的', { revision: '2', content: undefined })

  // Two characters of three UTF-8 bytes each make the size 6.
  assert.deepEqual(saved, { ...file, content: '新的', size: 6, revision: '2' })
  assert.isTrue(isEditable(saved))
  assert.isFalse(isEditable({ ...file, truncated: true }))
  assert.isFalse(isEditable({ ...file, revision: undefined }))
})

test('a link in a document begins in its folder, whatever that is called', () => {
  // In the third row the link is decoded and loses its fragment, while `#` and `%` in the folder's
  // name stay literal.
  const cases: [href: string, document: string, file: string][] = [
    ['img/a.png', 'docs/readme.md', '/p/docs/img/a.png'],
    ['img/a.png', 'readme.md', '/p/img/a.png'],
    ['b%20c.md#top', 'C#/100%/a.md', '/p/C#/100%/b c.md'],
    ['b.md', '/a.md', '/b.md'],
    ['b.md', 'D:/notes/a.md', 'D:/notes/b.md'],
    ['/etc/hosts', 'docs/a.md', '/etc/hosts'],
    ['file:///etc/hosts', 'docs/a.md', '/etc/hosts'],
  ]
  for (const [href, document, file] of cases) {
    const { root, parts } = resolveFileLink(linkFromDocument(href, document), '/p')
    // A root that ends in a slash would otherwise give two in the joined path.
    assert.equal([root.replace(/\/$/, ''), ...parts].join('/'), file)
  }
})
