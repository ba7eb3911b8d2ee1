/*
 * Checks that pages taken out of a shared pile carry their own content and no trace of the other
 * patients. `pileOfPost` builds three pages that are tied together through one list of resources,
 * links and a common group of fields. `textsIn` then reads every object of the result, so that
 * leftovers count even where no page shows them.
 */
import { decodePDFRawStream, PDFDocument, PDFName, PDFRawStream, PDFString } from '@cantoo/pdf-lib';
import { expect, test } from 'vitest';
import { takePages } from './take-pages.ts';

/** Three patients' letters in one file. Each page draws its own form, and knows those of the others. */
async function pileOfPost(filter?: string): Promise<PDFDocument> {
  const pdf = await PDFDocument.create();
  const { context } = pdf;
  // The space is escaped as #20 in the content, so the names read from there must be unescaped to
  // match the list.
  const nameOf = (index: number) => PDFName.of(`Scan ${index}`);
  const pages = ['Anna', 'Ben', 'Cléa'].map(() => pdf.addPage());
  // Registered while still empty, because the stamp refers to the same list that will contain it.
  const forms = context.obj({});
  const resources = context.register(context.obj({ XObject: forms }));
  const stamp = context.stream('(Cabinet)', { Subtype: 'Form', BBox: [0, 0, 9, 9], Resources: resources });
  forms.set(PDFName.of('Stamp'), context.register(stamp));
  const group = context.register(context.obj({}));
  const fields = pages.map((page, index) => {
    const person = ['Anna', 'Ben', 'Cléa'][index]!;
    // Without a list of its own, as old programs write it.
    const form = context.stream(`(Lettre de ${person}) /Stamp Do`, { Subtype: 'Form', BBox: [0, 0, 9, 9] });
    forms.set(nameOf(index), context.register(form));
    const content = context.stream(`q ${nameOf(index)} Do Q`, filter ? { Filter: filter } : {});
    page.node.set(PDFName.of('Contents'), context.register(content));
    page.node.set(PDFName.of('Resources'), resources);
    const field = { Subtype: 'Widget', Parent: group, V: PDFString.of(`Champ de ${person}`) };
    return context.register(context.obj(field));
  });
  // The fields needed their parent's reference before its list of children could exist, so the
  // group is filled in last.
  context.assign(group, context.obj({ Kids: fields }));
  for (const [index, { node }] of pages.entries()) {
    // Each page links to the next and the third to the first, so any page that is taken points to
    // one left behind.
    const link = context.obj({ Subtype: 'Link', Dest: [pages[(index + 1) % 3]!.ref, 'Fit'] });
    node.set(PDFName.of('Annots'), context.obj([context.register(link), fields[index]!]));
  }
  return PDFDocument.load(await pdf.save());
}

/** Everything that a file holds and can be read, whether it shows or not. */
async function textsIn(bytes: Uint8Array): Promise<string> {
  const { context } = await PDFDocument.load(bytes);
  const texts = context.enumerateIndirectObjects().map(([, object]) => {
    if (!(object instanceof PDFRawStream)) return object;
    // Streams marked "Crypt" are skipped, as they can't be decoded.
    const isReadable = object.dict.lookup(PDFName.of('Filter')) !== PDFName.of('Crypt');
    return isReadable && Buffer.from(decodePDFRawStream(object).decode()).toString('latin1');
  });
  return texts.join('\n');
}

test('a page that is taken from a pile brings along all that it draws, and nothing of the others', async () => {
  const texts = await textsIn(await takePages(await pileOfPost(), [2]));
  // "Cabinet" is reached only through Ben's form, which draws the stamp with the page's list.
  for (const own of ['Lettre de Ben', 'Champ de Ben', 'Cabinet']) expect(texts).toContain(own);
  // "Cl" stops before the accent, so the match doesn't hang on its encoding.
  expect(texts).not.toMatch(/Anna|Cl/);
});

// With its content undecodable, nobody can tell what the page draws, so its list must stay whole.
test('a page that can’t be read keeps whatever it may draw', async () => {
  const texts = await textsIn(await takePages(await pileOfPost('Crypt'), [2]));
  expect(texts).toContain('Lettre de Ben');
});
