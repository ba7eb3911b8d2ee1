import { DOMParser, type Element, onErrorStopParsing } from '@xmldom/xmldom';

/* The stand-ins' own XML helpers: they share no reader or writer with the client that they check. */

export type { Element };

/** What the CNS answers instead of acting. */
export class Fault extends Error {
  constructor(
    readonly code: string,
    message = code,
  ) {
    super(message);
  }
}

export const parse = (xml: string): Element =>
  new DOMParser({ onError: onErrorStopParsing }).parseFromString(xml, 'text/xml').documentElement!;

export const all = (within: Element, name: string): Element[] => [
  ...within.getElementsByTagNameNS('*', name),
];
export const children = (parent: Element): Element[] =>
  [...parent.childNodes].filter((node) => node.nodeType === node.ELEMENT_NODE) as Element[];
export const text = (within: Element, name: string): string => all(within, name)[0]?.textContent ?? '';

/** Checks the order of an element's children, as a schema would: `sequence(line, 'code dent? suffix*')`. */
export function sequence(parent: Element | undefined, model: string): Element {
  const names = parent ? children(parent).map(({ localName }) => `${localName};`) : [];
  const pattern = model.replace(/(\w+)([?*+]?)\s*/g, '(?:$1;)$2');
  if (parent && new RegExp(`^${pattern}$`).test(names.join(''))) return parent;
  throw new Fault('XML_XSD_VALIDATION', `expected ${model}, found ${names.join(' ')}`);
}

/** Writes data as elements; a list repeats its element. */
export function toXml(data: unknown, prefix: string): string {
  if (typeof data !== 'object' || data === null) {
    return String(data ?? '').replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`);
  }
  return Object.entries(data)
    .flatMap(([name, value]) =>
      [value].flat().map((each) => `<${prefix}:${name}>${toXml(each, prefix)}</${prefix}:${name}>`),
    )
    .join('');
}
