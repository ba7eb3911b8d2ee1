import {
  decodePDFRawStream,
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFName,
  type PDFObject,
  type PDFPage,
  PDFRawStream,
  PDFRef,
} from '@cantoo/pdf-lib';

/**
 * Returns a document of the given pages, which count from 1. What belongs to other pages stays behind, also where it
 * wouldn't show: they may be another patient's. `source` can't be used any more.
 */
export async function takePages(source: PDFDocument, numbers: readonly number[]): Promise<Uint8Array> {
  const pages = source.getPages();
  const indexes = numbers.map((number) => number - 1);
  const taken = indexes.map((index) => pages[index]!);
  leaveOut(source, new Set(taken));
  // Many programs give one list of images to all pages, and to each form on them.
  for (const { node } of taken) setOwnList(node, node.Resources(), valuesOf(node.Contents(), node));
  for (const [, object] of source.context.enumerateIndirectObjects()) {
    if (object instanceof PDFRawStream) setOwnList(object.dict, get(object.dict, 'Resources'), [object]);
    else if (object instanceof PDFDict && get(object, 'Subtype') === PDFName.of('Type3'))
      setOwnList(object, get(object, 'Resources'), valuesOf(get(object, 'CharProcs'), object));
  }
  const result = await PDFDocument.create();
  for (const page of await result.copyPages(source, indexes)) result.addPage(page);
  return result.save();
}

const get = (dict: PDFDict, name: string): PDFObject | undefined => dict.lookup(PDFName.of(name));

/** The objects in a list or dictionary, or a single one. */
function valuesOf(object: PDFObject | undefined, { context }: PDFDict): (PDFObject | undefined)[] {
  const values =
    object instanceof PDFArray ? object.asArray() : object instanceof PDFDict ? object.values() : [object];
  return values.map((value) => context.lookup(value));
}

/** Deletes the other pages, so that a link or a form field that leads to one finds nothing. */
function leaveOut(source: PDFDocument, taken: ReadonlySet<PDFPage>): void {
  const annotationsOf = ({ node }: PDFPage) => {
    const list = get(node, 'Annots');
    return list instanceof PDFArray ? list.asArray() : [];
  };
  const kept = new Set([...taken].flatMap(annotationsOf));
  for (const page of source.getPages()) {
    if (taken.has(page)) continue;
    for (const annotation of annotationsOf(page))
      if (annotation instanceof PDFRef && !kept.has(annotation)) source.context.delete(annotation);
    source.context.delete(page.ref);
  }
  // A field names its group, which names all fields of the document.
  for (const annotation of kept) {
    const seen = new Set<PDFObject>();
    let field = source.context.lookup(annotation);
    while (field instanceof PDFDict && !seen.has(field)) {
      seen.add(field);
      field = get(field, 'Parent');
      if (field instanceof PDFDict) field.delete(PDFName.of('Kids'));
    }
  }
}

/** Gives a page, form or font a list of resources with only those images and forms that its contents draw. */
function setOwnList(
  owner: PDFDict,
  list: PDFObject | undefined,
  contents: readonly (PDFObject | undefined)[],
): void {
  const all = list instanceof PDFDict && get(list, 'XObject');
  if (!(all instanceof PDFDict)) return;
  const drawn = new Set<PDFName>();
  const read = (content: PDFObject | undefined) => {
    for (const name of namesIn(content)) {
      if (drawn.has(name)) continue;
      drawn.add(name);
      const form = all.lookup(name);
      if (form instanceof PDFRawStream && isWithoutList(form.dict, 'Form')) read(form);
    }
  };
  try {
    for (const content of contents) read(content);
    for (const font of valuesOf(get(list as PDFDict, 'Font'), owner))
      if (font instanceof PDFDict && isWithoutList(font, 'Type3'))
        for (const glyph of valuesOf(get(font, 'CharProcs'), owner)) read(glyph);
  } catch {
    // What can't be read keeps the whole list: a blank page would be worse.
    return;
  }
  const own = all.clone();
  for (const name of all.keys()) if (!drawn.has(name)) own.delete(name);
  const copy = (list as PDFDict).clone();
  copy.set(PDFName.of('XObject'), own);
  owner.set(PDFName.of('Resources'), copy);
}

/** It then draws with the list of whatever it stands on. */
const isWithoutList = (dict: PDFDict, subtype: string): boolean =>
  get(dict, 'Subtype') === PDFName.of(subtype) && !(get(dict, 'Resources') instanceof PDFDict);

/** Every name in a content stream. A few too many do no harm. */
function* namesIn(content: PDFObject | undefined): Generator<PDFName> {
  if (!content) return;
  if (!(content instanceof PDFRawStream)) throw new Error('not a content stream');
  // The decoder would leave such bytes as they are.
  if (/\/Predictor (?!1\b)/.test(String(get(content.dict, 'DecodeParms')))) throw new Error('predicted');
  const text = Buffer.from(decodePDFRawStream(content).decode()).toString('latin1');
  for (const [, name] of text.matchAll(/\/([^\0\t\n\f\r ()<>[\]{}/%]+)/g)) yield PDFName.of(name!);
}
