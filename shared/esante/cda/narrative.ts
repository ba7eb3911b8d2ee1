/*
 * Turns the narrative XML of a section into HTML by walking down its tree. Each element's
 * lower-case name picks a renderer from one table, and the renderers call back into the same walk
 * for their children. An element without a renderer becomes a box with its name, attributes and
 * text. Texts go through escapeHtml and attributes through a list of allowed names and forms, so
 * the tags in the result are those written here.
 */
import { escapeHtml } from '../../documents/html.ts';
import { childrenOf, type XmlElement } from '../../xml/read.ts';

/**
 * A namespace prefix and the case don't count: "hl7:Paragraph" is "paragraph".
 */
const nameOf = ({ localName, nodeName }: XmlElement) => (localName ?? nodeName).toLowerCase();
const textOf = (node: { textContent: string | null }) => node.textContent?.trim() ?? '';
const linesOf = (element: XmlElement) =>
  textOf(element)
    .split(/[\r\n]+/)
    .map((line) => line.trim())
    .filter(Boolean);

/** A section's text as HTML. Every text is escaped, and only known elements and attributes are written. */
export function renderNarrativeHtml(text: XmlElement | undefined): string | undefined {
  if (!text) return undefined;
  // Plain text has only its line breaks for structure, so each line that isn't blank becomes a
  // paragraph.
  const html = childrenOf(text).length
    ? renderChildren(text)
    : linesOf(text)
        .map((line) => `<p>${escapeHtml(line)}</p>`)
        .join('');
  // Undefined, not '', since buildCdaPage puts its notice in place of undefined only.
  return html.trim() ? html : undefined;
}

/**
 * Goes through all child nodes, not just elements, so that text between elements keeps its place.
 * Comments and processing instructions give nothing.
 */
const renderChildren = (parent: XmlElement): string =>
  Array.from(parent.childNodes)
    .map((node) => {
      if (node.nodeType === node.ELEMENT_NODE) return renderNarrativeElement(node as XmlElement);
      const isText = node.nodeType === node.TEXT_NODE || node.nodeType === node.CDATA_SECTION_NODE;
      return isText ? escapeHtml(node.textContent ?? '') : '';
    })
    .join('');

const contentOf = (element: XmlElement): string => {
  const children = renderChildren(element);
  // Blanks alone become '', by which the callers recognise an element without content.
  return children.trim() ? children : escapeHtml(textOf(element));
};

type Renderer = (element: XmlElement) => string;
/**
 * Makes a renderer for a fixed HTML name. An element without content is left out unless
 * isKeptEmpty is set, as for th and td: a dropped cell would shift the rest of its row.
 */
const tag =
  (name: string, isKeptEmpty = false): Renderer =>
  (element) => {
    const content = contentOf(element);
    return content || isKeptEmpty ? `<${name}${attributesOf(element, name)}>${content}</${name}>` : '';
  };
/**
 * For elements that point to something: the attribute goes before the text, and if both are empty
 * nothing is written.
 */
const labelled =
  (name: string, label: string, attribute: string): Renderer =>
  (element) => {
    const content = element.getAttribute(attribute) || textOf(element);
    return content
      ? `<${name}${attributesOf(element, name)}><b>${label}</b> ${escapeHtml(content)}</${name}>`
      : '';
  };

/**
 * The keys must be lower case, as nameOf returns them. tag and labelled are called while this
 * table is built, so they have to stand above it; renderList and renderLink are hoisted.
 */
const renderers: Record<string, Renderer> = {
  paragraph: tag('p'),
  list: renderList,
  item: tag('li'),
  ...Object.fromEntries(
    ['table', 'thead', 'tbody', 'tfoot', 'caption', 'colgroup', 'tr', 'sup', 'sub', 'div'].map((name) => [
      name,
      tag(name),
    ]),
  ),
  col: (element) => `<col${attributesOf(element, 'col')}>`,
  th: tag('th', true),
  td: tag('td', true),
  br: () => '<br>',
  linkhtml: renderLink,
  a: renderLink,
  content: tag('span'),
  span: tag('span'),
  reference: labelled('span', 'Reference:', 'value'),
  rendermultimedia: labelled('div', 'Media reference:', 'referencedObject'),
};

export function renderNarrativeElement(element: XmlElement): string {
  const name = nameOf(element);
  // hasOwn keeps an element named "constructor" from finding what every object inherits.
  return Object.hasOwn(renderers, name) ? renderers[name]!(element) : renderOtherElement(element, name);
}

/**
 * HTML allows only li in a list, so loose text and other elements are wrapped: a caption becomes
 * <li><caption>c</caption></li>. An item brings its own li. A list in which nothing is left isn't
 * written.
 */
function renderList(element: XmlElement): string {
  const items = Array.from(element.childNodes).map((node) => {
    if (node.nodeType === node.TEXT_NODE) {
      const text = textOf(node);
      return text && `<li>${escapeHtml(text)}</li>`;
    }
    if (node.nodeType !== node.ELEMENT_NODE) return '';
    const html = renderNarrativeElement(node as XmlElement);
    return html && (nameOf(node as XmlElement) === 'item' ? html : `<li>${html}</li>`);
  });
  const name = element.getAttribute('listType') === 'ordered' ? 'ol' : 'ul';
  return items.some(Boolean) ? `<${name}${attributesOf(element, name)}>${items.join('')}</${name}>` : '';
}

function renderLink(element: XmlElement): string {
  const raw = element.getAttribute('href') || element.getAttribute('value') || '';
  const target = safeLink(raw);
  // With a refused target the content stays, as a span without a link.
  if (!target) return tag('span')(element);
  const kept = ['id', 'title'].map((name) => attributeOf(element, name)).join('');
  return `<a${kept} href="${escapeHtml(target)}" target="_blank" rel="noreferrer noopener">${contentOf(element) || escapeHtml(raw)}</a>`;
}

/** Web and mail addresses pass; nothing that could run a script does. */
function safeLink(target: string): string | null {
  const trimmed = target.trim();
  return /^(https?:\/\/|mailto:)[^\s<>"']+$/i.test(trimmed) ? trimmed : null;
}

/** The attributes that an element may keep besides `id`, each with the form of a safe value. */
const cell = { colspan: /^\d{1,3}$/, rowspan: /^\d{1,3}$/, headers: /^[\w.-]+(\s+[\w.-]+)*$/ };
/**
 * Looked up by the name of the HTML element written, not of the one read. Elements missing here
 * keep just their id.
 */
const attributes: Record<string, Record<string, RegExp>> = { td: cell, th: cell };
const safeId = /^[A-Za-z][\w.:-]*$/;

function attributesOf(element: XmlElement, output: string): string {
  const allowed = { id: safeId, ...attributes[output] };
  // The allowed names lead, not the element's own, so an unknown attribute such as onclick is
  // never reached.
  return Object.keys(allowed)
    .map((name) => attributeOf(element, name, allowed[name as keyof typeof allowed]))
    .join('');
}

/**
 * Finds the attribute in any case, so ID="f" becomes id="f"; name itself must be lower case. A
 * value of the wrong form, such as rowspan="x", costs the attribute but not the element.
 */
function attributeOf(element: XmlElement, name: string, form: RegExp = safeId): string {
  const found = Array.from(element.attributes).find((each) => each.name.toLowerCase() === name);
  return found && form.test(found.value) ? ` ${name}="${escapeHtml(found.value)}"` : '';
}

/** Shows what no rule knows by its name, so that nothing of the document is lost. */
function renderOtherElement(element: XmlElement, name: string): string {
  const given = Array.from(element.attributes)
    .filter((each) => !each.name.startsWith('xmlns'))
    .map((each) => escapeHtml(`${each.name}="${each.value}"`));
  // Markup inside the element is flattened to its text.
  const text = textOf(element);
  return `<div><b>${escapeHtml(name)}</b>${given.length ? ` (${given.join(', ')})` : ''}${text && `: ${escapeHtml(text)}`}</div>`;
}
