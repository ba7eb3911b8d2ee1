/** Well-formed XML. Only `element` and `verbatim` make it, so a typed text can never become markup. */
export class Xml {
  constructor(private readonly markup: string) {}

  toString(): string {
    return this.markup;
  }
}

/** Texts are escaped and booleans written as words. Null and undefined write nothing; a list writes its items. */
export type Content = Xml | string | number | boolean | null | undefined | readonly Content[];
export type Attributes = Readonly<Record<string, string | undefined>>;

/** An element that is written even when it is empty. */
export const element = (name: string, content?: Content, attributes?: Attributes): Xml =>
  new Xml(`<${name}${attributes ? written(attributes) : ''}>${markupOf(content)}</${name}>`);

const written = (attributes: Attributes): string =>
  Object.entries(attributes)
    .flatMap(([key, value]) => (value === undefined ? [] : ` ${key}="${escapeXml(value, /[&<>"\t\n\r]/g)}"`))
    .join('');

/** An element that is left out when it has no content. */
export function optional(name: string, content: Content, attributes?: Attributes): Xml | null {
  return markupOf(content).trim() ? element(name, content, attributes) : null;
}

/** For markup that must be passed on byte for byte, such as a signed token. */
export const verbatim = (markup: string): Xml => new Xml(markup);

export const withDeclaration = (root: Xml): string => `<?xml version="1.0" encoding="UTF-8"?>${root}`;

function markupOf(content: Content): string {
  if (content instanceof Xml) return content.toString();
  if (Array.isArray(content)) return content.map(markupOf).join('');
  return content === null || content === undefined ? '' : escapeXml(String(content), /[&<>\r]/g);
}

/** Characters that XML 1.0 can't carry, not even escaped. They come in with pasted text. */
const forbidden = /[^\t\n\r\x20-\ud7ff\ue000-\ufffd\u{10000}-\u{10ffff}]/gu;
const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

const escapeXml = (text: string, signs: RegExp) =>
  text.replace(forbidden, '').replace(signs, (sign) => entities[sign] ?? `&#${sign.charCodeAt(0)};`);
