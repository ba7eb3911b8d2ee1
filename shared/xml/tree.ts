import { normalizeLineEndings } from '@xmldom/xmldom';
import { SaxesParser } from 'saxes';
import { parseXml, type XmlElement } from './read.ts';

/** An element with what it holds, in document order. Comments are left out. */
export interface XmlTree {
  /** Without a prefix, which is the sender's choice. */
  name: string;
  attributes: ReadonlyMap<string, string>;
  children: (XmlTree | string)[];
}

/** Each further level makes all elements within it slower to read. */
const MOST_LEVELS = 200;

/**
 * Parses XML like `parseXml`, but in a third of the time, for whoever reads hundreds of files at once. Only a file that
 * isn't well-formed goes to the slower parser, which puts up with small faults.
 */
export function parseXmlTree(text: string): XmlTree {
  const source = normalizeLineEndings(text.replace(/^\ufeff/, '').trimStart());
  return readWellFormed(source) ?? treeOf(parseXml(source));
}

function readWellFormed(source: string): XmlTree | null {
  const document: XmlTree = { name: '', attributes: new Map(), children: [] };
  const open = [document];
  const add = (child: XmlTree | string) => open.at(-1)!.children.push(child);
  const parser = new SaxesParser({ xmlns: true, position: false });
  parser.on('opentag', ({ local, attributes }) => {
    const values = Object.values(attributes).map(({ name, value }) => [name, value] as const);
    const element: XmlTree = { name: local, attributes: new Map(values), children: [] };
    add(element);
    open.push(element);
    if (open.length > MOST_LEVELS) throw new Error('XML with too many levels is refused');
  });
  parser.on('closetag', () => open.pop());
  parser.on('text', add);
  parser.on('cdata', add);
  const fail = () => {
    throw new SyntaxError();
  };
  parser.on('doctype', fail);
  parser.on('error', fail);
  try {
    parser.write(source).close();
  } catch (error) {
    if (error instanceof SyntaxError) return null;
    throw error;
  }
  return document.children.find((child) => typeof child === 'object') ?? null;
}

function treeOf(element: XmlElement): XmlTree {
  return {
    name: element.localName ?? element.nodeName,
    attributes: new Map(Array.from(element.attributes, ({ name, value }) => [name, value])),
    children: Array.from(element.childNodes).flatMap((node) => {
      if (node.nodeType === node.ELEMENT_NODE) return treeOf(node as XmlElement);
      const isText = node.nodeType === node.TEXT_NODE || node.nodeType === node.CDATA_SECTION_NODE;
      return isText ? (node.nodeValue ?? '') : [];
    }),
  };
}

export const textOf = ({ children }: XmlTree): string =>
  children.map((child) => (typeof child === 'string' ? child : textOf(child))).join('');
