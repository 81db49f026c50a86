/*
 * Tests the parser, the tree lookups and the serializer together on small inline documents. They
 * cover lookup by namespace, the cost of nested declarations, the round trip from text to tree and
 * back, the messages for malformed input, and the declarations and checks applied to a tree built
 * by hand.
 */
import assert from 'node:assert/strict'
import { test } from 'vitest'
import { parseXml, XmlParseError } from './xml-parser'
import { serializeDocument } from './xml-serializer'
import { elementText, findChild, getAttr, makeElement, qname } from './xml-tree'

test('names are found by namespace, whatever prefix the file uses', () => {
  const { root } = parseXml(
    '<?xml version="1.0"?><!DOCTYPE r><r xmlns="urn:a" xmlns:b="urn:b" x="1" b:x="2"><b:c xmlns="">t<d/></b:c></r>',
  )
  // The file binds "urn:b" to the prefix "b"; looking it up as "other" shows that the prefix plays
  // no part.
  const child = findChild(root, qname('other', 'c', 'urn:b'))
  // Both attributes have the local name "x", so only the namespace tells them apart.
  assert.equal(getAttr(root, 'x'), '1')
  assert.equal(getAttr(root, qname('', 'x', 'urn:b')), '2')
  assert.equal(elementText(child), 't')
  assert.ok(findChild(child, qname('', 'd', '')), 'an empty default namespace undeclares the outer one')
})

test('a namespace declared on an element costs no copy of all those around it', () => {
  const times = (count: number, part: (index: number) => string) =>
    Array.from({ length: count }, (_, i) => part(i))
  // With 10,000 declarations outside and 10,000 elements that each declare one more, copying the
  // outer map for each element would mean a hundred million entries.
  const outer = times(10_000, index => `xmlns:n${index}="urn:${index}"`)
  const inner = times(10_000, index => `<n${index}:a xmlns:b="urn:b"/>`)
  const start = process.cpuUsage()
  const { root } = parseXml(`<r ${outer.join(' ')}>${inner.join('')}</r>`)
  // CPU time is in microseconds, so the limit is two seconds. User time is less affected by other
  // processes than elapsed time.
  assert.ok(process.cpuUsage(start).user < 2e6, 'copies take far longer')
  assert.ok(findChild(root, qname('', 'a', 'urn:9999')))
})

test('references and line ends become text, and only the predefined entities exist', () => {
  // Differs from the input below where reading loses the spelling: the byte order mark is gone,
  // "\r\n" is "\n", &#x41zz; is "A", and the literal tab returns as &#9;.
  const text = '<r a="&quot;A&#9;">a\nb&#13;&amp;<![CDATA[<&amp;]]></r>'
  const document = parseXml(
    '\uFEFF<?xml version="1.0"?><r a="&quot;&#x41zz;\t">a\r\nb&#13;&amp;<![CDATA[<&amp;]]></r>',
  )
  const { root } = document
  assert.equal(getAttr(root, 'a'), '"A\t')
  // The "\r" comes from &#13;, which is decoded after line ends are unified. Inside CDATA, &amp;
  // stays as it is.
  assert.equal(elementText(root), 'a\nb\r&<&amp;')
  assert.equal(serializeDocument(document), `<?xml version="1.0"?>${text}`, 'what is read is written back')
})

test('malformed text is refused with the place of the fault', () => {
  // Messages are compared by their beginning, so a case gives the position only where that is
  // under test.
  const cases: [text: string, message: string][] = [
    ['', 'expected root element at line 1:1 (offset 0)'],
    ['\n<a>\n<b></a>', 'mismatched closing tag: expected </b>, got </a> at line 3:7 (offset 11)'],
    [' <?xml version="1.0"?><a/>', 'PI target may not be "xml"'],
    ['<?xml-stylesheet href="a"?><a/>', 'XML declaration missing "version"'],
    ['<?xml version="1.0" standalone="maybe"?><a/>', 'invalid standalone value "maybe"'],
    ['<a/>text', 'unexpected content after root element'],
    ['<a b="1"c="2"/>', 'expected whitespace before next attribute'],
    ['<a b c="2"/>', 'expected "="'],
    ['<a b=1/>', 'expected attribute value'],
    ['<a b="<"/>', '"<" is not allowed inside an attribute value'],
    ['<a b="1', 'unterminated attribute value'],
    ['<p:a/>', 'unbound namespace prefix "p"'],
    ['<a xmlns:xmlns="u"/>', 'prefix "xmlns" cannot be redeclared'],
    ['<1/>', 'expected XML name'],
    ['<a><b/>', 'unterminated element <a>'],
    ['<a><!-- -- --></a>', '"--" is not allowed inside an XML comment'],
    ['<!DOCTYPE a [<!ENTITY b "c">]><a/>', 'DOCTYPE internal subset is not supported'],
    ['<a>&b;</a>', 'unknown entity reference: &b;'],
    ['<a>&AMP;</a>', 'unknown entity reference: &AMP;'],
    ['<a>&#;</a>', 'invalid decimal numeric reference: &#;'],
    ['<a>&amp</a>', 'unterminated entity reference at line 1:4'],
    ['<a>'.repeat(100_000), 'elements are nested too deeply'],
  ]
  // The case with 100,000 open tags must also end in an XmlParseError, which a stack overflow
  // would not be.
  for (const [text, message] of cases) {
    assert.throws(
      () => parseXml(text),
      (error: Error) => error instanceof XmlParseError && error.message.startsWith(message),
      message,
    )
  }
})

test('a built tree gets the namespaces it needs, and no text that XML forbids', () => {
  const name = (local: string) => qname('p', local, 'urn:p')
  const root = makeElement(name('a'), { children: [makeElement(name('b'))] })
  const document = { kind: 'document' as const, decl: null, prolog: [], root, epilog: [] }
  const declaration = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>'
  // The declaration on "a" is passed down, so "b" does not repeat it. With `decl` null the default
  // XML declaration is written.
  assert.equal(serializeDocument(document), `${declaration}<p:a xmlns:p="urn:p"><p:b/></p:a>`)
  // Changing the tree is fine here because the test built it itself and shares it with no reader.
  root.children.push({ kind: 'text', data: 'a\u0001' })
  assert.throws(
    () => serializeDocument(document),
    /XML-illegal control character U\+0001 in text; strip control characters before authoring/,
  )
})
