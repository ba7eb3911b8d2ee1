import JSZip from 'jszip';
import {
  isSymbolFont,
  isUnknownSymbol,
  symbolText,
  writeWordCharacters,
} from '#shared/files/word-characters.ts';
import { AUTOMATIC_COLOR } from './word-colors.ts';
import type { TabStops } from './word-tabs.ts';

interface DrawableDocx {
  docx: Uint8Array;
  /** The pieces of the letter's text. Each becomes a text node of the drawn pages. */
  texts: string[];
  /** Of the paragraphs with tabs, each of which has its place in this list as its language. */
  tabStops: TabStops[];
  /** Whether it has comments, charts, tables of other programs or the like, which aren't drawn. */
  hasMore: boolean;
}

/** Rewrites a DOCX package so that `docx-preview` draws all of its text: it skips the elements that it doesn't know. */
export async function toDrawableDocx(original: Blob | Uint8Array): Promise<DrawableDocx> {
  // By the renderer's own package, so that a file means the same to both.
  const zip = await JSZip.loadAsync(original);
  const parts = new Map<string, Document>();
  const texts: string[] = [];
  let hasMore = zip.file(/media\/[^/]*\.(wmf|emf|tiff?)$/i).length > 0;
  for (const file of zip.file(/\.xml$/)) {
    const source = await file.async('string');
    if (!source.includes('wordprocessingml')) continue;
    const part = new DOMParser().parseFromString(writeWordCharacters(source), 'application/xml');
    // The renderer says what is wrong with a damaged part.
    if (part.querySelector('parsererror')) continue;
    makeDrawable(part);
    hasMore ||= part.querySelector(neverDrawn) !== null;
    // A header can be meant for pages that the letter doesn't have.
    for (const text of part.querySelectorAll(':is(document, footnotes, endnotes) t:not(del *, moveFrom *)'))
      if (text.textContent.trim()) texts.push(text.textContent);
    parts.set(file.name, part);
  }
  const tabStops = readTabStops([...parts.values()]);
  for (const [name, part] of parts) zip.file(name, new XMLSerializer().serializeToString(part));
  return { docx: await zip.generateAsync({ type: 'uint8array' }), texts, tabStops, hasMore };
}

const neverDrawn = 'altChunk, subDoc, object, chart, relIds, commentReference, group imagedata, wgp blip';

function makeDrawable(part: Document): void {
  for (const alternatives of find(part, 'AlternateContent')) {
    const used = ['Fallback', 'Choice']
      .map((name) => childOf(alternatives, name))
      .find((one) => one?.children.length);
    alternatives.replaceWith(...(used?.children ?? []));
  }
  for (const wrapper of find(part, ...wrappers))
    wrapper.replaceWith(...(childOf(wrapper, 'sdtContent') ?? wrapper).children);
  // A run with a field's mark isn't drawn, though it may have text as well.
  for (const mark of find(part, 'fldChar', 'instrText')) mark.remove();
  for (const textBox of find(part, 'txbxContent').reverse())
    if (!isDrawn(textBox)) textBox.closest('p')?.after(...textBox.children);
  keepBreaks(part);
  // The renderer raises these by itself, and counts a raised one twice.
  for (const note of find(part, 'footnoteReference', 'endnoteReference'))
    for (const raised of note.parentElement!.querySelectorAll('vertAlign')) raised.remove();
  for (const properties of find(part, 'rPr')) keepStrike(properties);
  for (const fonts of find(part, 'rFonts')) dropSymbolFont(fonts);
  // The renderer takes it for black.
  for (const color of find(part, 'color'))
    for (const attribute of color.attributes)
      if (attribute.value === 'auto') attribute.value = AUTOMATIC_COLOR;
}

/** What a field, a form, a tracked insertion and the like are put around. */
const wrappers = ['sdt', 'fldSimple', 'smartTag', 'customXml', 'ins', 'moveTo', 'bdo', 'dir'];

const find = (part: Document, ...names: string[]) => [...part.querySelectorAll(names.join())];

const childOf = (parent: Element, name: string) =>
  [...parent.children].find(({ localName }) => localName === name);

/** The attribute without regard to its prefix. */
const attributeOf = (element: Element | undefined, name = 'val') =>
  [...(element?.attributes ?? [])].find(({ localName }) => localName === name)?.value;

/** Text boxes are drawn in a plain shape, but neither in a group nor in a rectangle. */
const isDrawn = (textBox: Element) => textBox.matches('pict > shape:not(:has(> imagedata)) > textbox > *');

/** Only the first page break of a paragraph begins a page, and none in a table. The others would join two words. */
function keepBreaks(part: Document): void {
  const broken = new Set<Element | null>();
  for (const lineBreak of find(part, 'br')) {
    const paragraph = lineBreak.parentElement!.parentElement;
    const beginsPage =
      attributeOf(lineBreak, 'type') === 'page' && paragraph?.matches('body > p') && !broken.has(paragraph);
    if (beginsPage) broken.add(paragraph);
    else for (const { name } of [...lineBreak.attributes]) lineBreak.removeAttribute(name);
  }
}

/** Text has one line at most: a double one becomes a single one, and counts more than one below the text. */
function keepStrike(properties: Element): void {
  const strikes = [...properties.children].filter(({ localName }) => /^d?strike$/.test(localName));
  const strike = strikes.find((one) => !['0', 'false', 'off'].includes(attributeOf(one) ?? ''));
  if (!strike) return;
  for (const line of [...strikes, childOf(properties, 'u')]) line?.remove();
  properties.append(properties.ownerDocument.createElementNS(properties.namespaceURI, 'strike'));
}

/** Symbols have become ordinary characters, for which such a font has others. Bullets stand in an attribute. */
function dropSymbolFont(fonts: Element): void {
  const font = attributeOf(fonts, 'ascii');
  const owner = fonts.parentElement!.parentElement!;
  if (!isSymbolFont(font)) return;
  const bullet = childOf(owner, 'lvlText')?.attributes[0];
  if (bullet) bullet.value = bullet.value.replace(/^.$/, (character) => symbolText(font, character));
  if (!isUnknownSymbol(bullet?.value ?? owner.textContent)) fonts.remove();
}

/** No paragraph of Word has more. */
const MOST_STOPS = 64;
const MOST_STYLES = 20;
/** In pixels. All lengths of a letter are in twentieths of a point. */
const LENGTH = 96 / 72 / 20;
const USUAL_DISTANCE = 720;

/** The renderer passes on a paragraph's language, but not its tab stops. */
function readTabStops(parts: Document[]): TabStops[] {
  const all = (name: string) => parts.flatMap((part) => find(part, name));
  const styles = new Map(all('style').map((style) => [attributeOf(style, 'styleId'), style]));
  const usual = all('style[*|type=paragraph][*|default="1"]')[0];
  const distance = Number(attributeOf(all('defaultTabStop')[0])) || USUAL_DISTANCE;
  const paragraphs = new Set(all('r > tab').flatMap((tab) => tab.closest('p') ?? []));
  return [...paragraphs].map((paragraph, index) => {
    const create = (name: string) => paragraph.ownerDocument.createElementNS(paragraph.namespaceURI, name);
    const properties = childOf(paragraph, 'pPr') ?? create('pPr');
    const owners = [properties];
    let style = styles.get(attributeOf(childOf(properties, 'pStyle'))) ?? usual;
    for (; style && owners.length < MOST_STYLES; style = styles.get(attributeOf(childOf(style, 'basedOn'))))
      owners.push(childOf(style, 'pPr') ?? style);
    const language = create('lang');
    language.setAttribute('val', String(index));
    properties.append(language);
    paragraph.prepend(properties);
    return { own: ownStops(owners), distance: Math.abs(distance) * LENGTH };
  });
}

/** The first that names a place decides, also if it clears a stop there. */
function ownStops(owners: Element[]): TabStops['own'] {
  const kinds = new Map<number, string>();
  for (const stop of owners.flatMap((owner) => [...(childOf(owner, 'tabs')?.children ?? [])])) {
    const place = Number(attributeOf(stop, 'pos')) * LENGTH;
    if (!kinds.has(place) && kinds.size < MOST_STOPS) kinds.set(place, attributeOf(stop) ?? 'left');
  }
  return [...kinds]
    .filter(([, kind]) => kind !== 'clear' && kind !== 'bar')
    .map(([place, kind]) => ({ place, kind }));
}
