/*
 * Covers the XML writer and the two readers: text must survive being written and parsed back,
 * names must lose their prefixes, and malformed or too deeply nested input must throw.
 */
import { expect, test } from 'vitest';
import { findText, parseXml, toData } from './read.ts';
import { parseXmlTree } from './tree.ts';
import { element, optional } from './write.ts';

// The NUL and the lone surrogate are dropped on writing, so `typed` alone comes back. Its CR
// survives because it is written as `&#13;`; a parser would turn a raw CR LF into LF.
test('typed text comes back as it was written, and never as markup', () => {
  const typed = `</a><b x="1">&amp; é😀\r\n'`;
  const root = parseXml(`${element('r', element('a', `${typed}\u0000\ud800`), { note: typed })}`);
  expect([findText(root, 'a'), root.getAttribute('note')]).toEqual([typed, typed]);
});

// The null inside `c` leaves `b` empty too, while 0 and false are written as text and so count as
// content.
test('only empty optional elements are dropped', () => {
  const values = [
    optional('a', ' '),
    optional('b', [optional('c', null)]),
    optional('d', 0),
    optional('e', false),
  ];
  expect(`${element('r', [values, element('f')])}`).toBe('<r><d>0</d><e>false</e><f></f></r>');
});

test('data is read by local names', () => {
  const root = parseXml('<p:r xmlns:p="urn:p"><p:a>1</p:a><p:a>2</p:a><b><c> x </c></b></p:r>');
  expect(toData(root)).toEqual({ a: ['1', '2'], b: { c: 'x' } });
});

// The raw CR LF is read as `\n`, and the CDATA text stays a child of its own instead of joining
// the text before it.
test('a tree is read by local names, also with small faults', () => {
  const xml = `<p:r xmlns:p="urn:p"><!-- x --><p:a b="1">x<c>y</c>\r\n<![CDATA[<z>]]></p:a></p:r>`;
  const a = {
    name: 'a',
    attributes: new Map([['b', '1']]),
    children: ['x', { name: 'c', attributes: new Map(), children: ['y'] }, '\n', '<z>'],
  };
  expect(parseXmlTree(xml).children).toEqual([a]);
  expect(parseXmlTree(xml.replace('"1"', '1')).children).toEqual([a]);
});

test.each(['<!DOCTYPE r [<!ENTITY e SYSTEM "file:///etc/passwd">]><r/>', '<r><a></r>', 'down', ''])(
  'refuses %j',
  (text) => {
    for (const parse of [parseXml, parseXmlTree]) expect(() => parse(text)).toThrow();
  },
);

test('a tree with very many levels is refused', () => {
  expect(() => parseXmlTree(`${'<a>'.repeat(300)}${'</a>'.repeat(300)}`)).toThrow('too many levels');
});
