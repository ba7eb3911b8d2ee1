import { DOMParser, type Element, type Node } from '@xmldom/xmldom';

export type XmlElement = Element;

/** Parses XML from outside and returns its root. Throws if it is malformed or has a DOCTYPE, which can define entities. */
export function parseXml(text: string): XmlElement {
  const parser = new DOMParser({
    onError(level, message) {
      if (level !== 'warning') throw new Error(message);
    },
  });
  const document = parser.parseFromString(text.replace(/^\ufeff/, '').trimStart(), 'text/xml');
  if (document.doctype) throw new Error('XML with a DOCTYPE is refused');
  if (!document.documentElement) throw new Error('XML without a root element');
  return document.documentElement;
}

/** The child elements, or those with this local name. Prefixes are the sender's choice, so they never count. */
export function childrenOf(parent: XmlElement, name?: string): XmlElement[] {
  return Array.from(parent.childNodes)
    .filter((node): node is Element => node.nodeType === node.ELEMENT_NODE)
    .filter(({ localName }) => name === undefined || localName === name);
}

/** The elements with this local name, at any depth, in document order. The parser's own live lists are much slower. */
export function findElements(within: XmlElement, name: string, most = Infinity): XmlElement[] {
  const found: XmlElement[] = [];
  let node: Node | null = within.firstChild;
  while (node && found.length < most) {
    if (node.nodeType === node.ELEMENT_NODE && node.localName === name) found.push(node as Element);
    if (node.firstChild) node = node.firstChild;
    else {
      while (!node.nextSibling && node.parentNode !== within) node = node.parentNode as Node;
      node = node.nextSibling;
    }
  }
  return found;
}

/** The first element with this local name, at any depth. */
export const findElement = (within: XmlElement, name: string): XmlElement | undefined =>
  findElements(within, name, 1)[0];

/** The trimmed text of the first element with this local name, at any depth. */
export const findText = (within: XmlElement, name: string): string | undefined =>
  findElement(within, name)?.textContent?.trim();

/** An element as JSON would carry it: its text, or its children by local name, repeated ones as a list. */
export function toData(parent: XmlElement): unknown {
  const children = new Map<string, unknown[]>();
  for (let node = parent.firstChild; node; node = node.nextSibling) {
    if (node.nodeType !== node.ELEMENT_NODE) continue;
    const name = node.localName ?? node.nodeName;
    const data = toData(node as Element);
    const same = children.get(name);
    if (same) same.push(data);
    else children.set(name, [data]);
  }
  if (!children.size) return parent.textContent?.trim() ?? '';
  return Object.fromEntries([...children].map(([name, all]) => [name, all.length === 1 ? all[0] : all]));
}
